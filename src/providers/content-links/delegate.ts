import { Injectable } from '@angular/core';

import type { CoreNavController } from '../nav/nav-controller';
import { CoreDelegate, type CoreDelegateHandler } from '../delegate';

/** Something that the application can do with an address of a site. */
export interface CoreContentLinksAction {
  /** A translation key. */
  message: string;
  icon: string;
  /** Without a stack it uses the one of the open tab. */
  action(siteId: string, navCtrl?: CoreNavController): void | Promise<void>;
}

/** An address of the current site in its parts, as handlers get it. */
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

/** Lets features open addresses of a site themselves. */
@Injectable({ providedIn: 'root' })
export class CoreContentLinksDelegate extends CoreDelegate<CoreContentLinksHandler> {
  constructor() {
    super('CoreContentLinksDelegate');
  }

  /** Gives what the application can do with an address; nothing when it doesn't belong to the current site. */
  async getActionsFor(
    url: string,
    courseId?: number,
    _username?: string,
    data?: any,
  ): Promise<CoreContentLinksAction[]> {
    const link = this.parseLink(url);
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

  /**
   * Whether some feature opens addresses like this one on another site. What the account there allows is only known
   * once it is open.
   */
  knowsAddress(url: string, siteUrl: string): boolean {
    const path = pathOn(siteUrl, url);

    return this.getRegisteredHandlers().some(({ pattern }) => pattern.test(path));
  }

  private parseLink(url: string): CoreContentLink | undefined {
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
