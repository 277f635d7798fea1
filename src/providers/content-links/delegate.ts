import { Injectable } from '@angular/core';

import type { CoreNavController } from '../nav/nav-controller';
import { CoreDelegate, type CoreDelegateHandler } from '../delegate';

/** One thing that the application can do with an address of a site. */
export interface CoreContentLinksAction {
  /** A translation key. */
  message: string;
  icon: string;
  /** Without a stack it acts on the one of the open tab. */
  action(siteId: string, navCtrl?: CoreNavController): void | Promise<void>;
}

/** An address of the current site, taken apart for the handlers. */
export interface CoreContentLink {
  url: string;
  /** What follows the address of the site, without parameters: "/mod/page/view.php". */
  path: string;
  params: Record<string, string>;
  /** The course in which the link was met, when known. */
  courseId?: number;
  /** Extra data of the link's origin: a notification passes its own. */
  data?: any;
}

export interface CoreContentLinksHandler extends CoreDelegateHandler {
  /** Higher stands further in front; the first action is the one that a tap on a link runs. */
  priority?: number;
  /** Tells the handler's addresses by their path, as in /^\/mod\/page\/view\.php$/. */
  pattern: RegExp;
  /** `CoreContentLinksHelperProvider.pageAction` makes the action that opens a page. */
  getActions(link: CoreContentLink): CoreContentLinksAction[] | Promise<CoreContentLinksAction[]>;
}

declare module '@providers/features' {
  interface CoreDelegateHandlers {
    CoreContentLinksDelegate: CoreContentLinksHandler;
  }
}

/** Through it features say which addresses of a site they open themselves. */
@Injectable({ providedIn: 'root' })
export class CoreContentLinksDelegate extends CoreDelegate<CoreContentLinksHandler> {
  constructor() {
    super('CoreContentLinksDelegate');
  }

  /** What the application can do with an address; nothing when it is not one of the current site. */
  async getActionsFor(
    url: string,
    courseId?: number,
    _username?: string,
    data?: any,
  ): Promise<CoreContentLinksAction[]> {
    const link = this.takeApart(url);
    if (!link) {
      return [];
    }
    await this.handlersLoaded();

    const handlers = Object.values(this.getEnabledHandlers())
      .filter(({ pattern }) => pattern.test(link.path))
      .sort((a, b) => (b.priority ?? 0) - (a.priority ?? 0));
    const actions = await Promise.all(
      handlers.map(async (handler) => {
        try {
          return await handler.getActions({ ...link, courseId, data });
        } catch (error) {
          this.logger.warn(`Handler "${handler.name}" failed for a link`, error);

          return [];
        }
      }),
    );

    return actions.flat();
  }

  /** Whether a feature may open such an address of another site. What that account can do shows once it is open. */
  mayKnow(url: string, siteUrl: string): boolean {
    const path = pathOn(siteUrl, url);

    return this.getRegisteredHandlers().some(({ pattern }) => pattern.test(path));
  }

  private takeApart(url: string): CoreContentLink | undefined {
    const site = this.sites.getCurrentSite();
    if (!site?.containsUrl(url)) {
      return undefined;
    }

    return { url, path: pathOn(site.getURL(), url), params: Object.fromEntries(new URL(url).searchParams) };
  }
}

function pathOn(siteUrl: string, url: string): string {
  return new URL(url).pathname.slice(new URL(`${siteUrl}/`).pathname.length - 1);
}
