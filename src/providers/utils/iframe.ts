import { Injectable, inject } from '@angular/core';

import type { CoreSite } from '@classes/site';

import { CoreAppProvider } from '../app';
import type { CoreNavController } from '../nav/nav-controller';
import { type CoreMediaOwner, CoreSiteMedia } from '../site-media';
import { CoreSitesProvider } from '../sites';
import { CoreTranslateProvider } from '../translate';
import { CoreLinkOpener } from './link-opener';
import { CoreUrlUtilsProvider } from './url';

/** Everything that players of films and exercises need, but not taking the place of the application. */
const REMOTE =
  'allow-scripts allow-same-origin allow-forms allow-popups allow-popups-to-escape-sandbox allow-presentation';
/** What a whole page may do besides. */
const REMOTE_PAGE = `${REMOTE} allow-modals allow-downloads`;
/** A page that comes from the application's own address would otherwise be a part of it, with all that it may do. */
const OWN = 'allow-scripts allow-forms allow-popups';
/** Types of a site's files in which no script runs. */
const HARMLESS = /\.(pdf|png|jpe?g|gif|webp|mp4|webm|mp3|m4a|ogg)$/i;
const ALLOWED = 'autoplay; encrypted-media; fullscreen; picture-in-picture';

/** Treats the frames that the application shows inside its screens. */
@Injectable({ providedIn: 'root' })
export class CoreIframeUtilsProvider {
  private readonly app = inject(CoreAppProvider);
  private readonly media = inject(CoreSiteMedia);
  private readonly opener = inject(CoreLinkOpener);
  private readonly sites = inject(CoreSitesProvider);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly urlUtils = inject(CoreUrlUtilsProvider);

  /**
   * Shows a page in a frame of a text that others have written. It can't touch the application, and offline the text
   * says what is missing.
   */
  async showInText(frame: HTMLIFrameElement, address: string, owner: CoreMediaOwner): Promise<void> {
    frame.setAttribute('allow', ALLOWED);
    // Players of films refuse to work for somebody they know nothing of.
    frame.setAttribute('referrerpolicy', 'strict-origin-when-cross-origin');

    const known = await this.sites.getSite(owner.siteId ?? undefined).catch(() => undefined);
    const site = known?.containsUrl(address) ? known : undefined;

    if (!site && !isRemote(address)) {
      // The application has no place in its own texts.
      frame.remove();
    } else if (!site && /\.pdf$/i.test(pathOf(address))) {
      // Its viewer refuses to work in a sandbox, and without one this could be a page that takes the application's place.
      frame.replaceWith(createLink(address, frame.title));
    } else if (site && this.urlUtils.isPluginFileUrl(address)) {
      await this.showFile(frame, address, owner, site);
    } else if (!this.app.isOnline()) {
      this.waitForConnection(frame, () => this.showInText(frame, address, owner));
    } else {
      this.load(frame, site ? await site.getAutoLoginUrl(address, false) : address);
    }
  }

  /** Before a frame of a screen loads a page: one of another origin can't put itself in the application's place. */
  prepareFrame(frame: HTMLIFrameElement, address: string): void {
    if (address && isRemote(address) && !HARMLESS.test(pathOf(address))) {
      frame.setAttribute('sandbox', REMOTE_PAGE);
    } else {
      frame.removeAttribute('sandbox');
    }
  }

  /**
   * Lets the links of a page that the application shows as its own, such as a stored package, open like other links.
   * Pages of other origins keep theirs to themselves.
   */
  treatFrame(frame: HTMLIFrameElement, nav?: CoreNavController): void {
    const open = (url: string): void => void this.opener.open(url, { capture: true, nav }).catch(() => undefined);
    const treated = new WeakSet<Document>();
    const treat = (): void => {
      const page = frame.contentDocument;
      if (!page || treated.has(page)) {
        return;
      }
      treated.add(page);
      page.addEventListener('click', (event) => {
        const link = (event.target as Element).closest?.('a[href]') as HTMLAnchorElement | null;
        if (
          link &&
          !event.defaultPrevented &&
          (link.origin !== page.location.origin || /^_(blank|top|parent)$/.test(link.target))
        ) {
          event.preventDefault();
          open(link.href);
        }
      });
    };
    frame.addEventListener('load', treat);
    treat();
  }

  private async showFile(
    frame: HTMLIFrameElement,
    address: string,
    owner: CoreMediaOwner,
    site: CoreSite,
  ): Promise<void> {
    const source = await this.media.getSource(address, owner);

    if (isRemote(source) && !this.app.isOnline()) {
      this.waitForConnection(frame, () => this.showInText(frame, address, owner));
    } else if (HARMLESS.test(pathOf(source))) {
      // The web view's own viewer for documents refuses to work in a sandbox, and runs nothing of theirs.
      frame.src = source;
    } else if (this.app.isOnline()) {
      // At its own address a page finds everything that belongs to it.
      this.load(frame, site.getFileUrl(address));
    } else {
      frame.setAttribute('sandbox', OWN);
      frame.srcdoc = await (await fetch(source)).text();
    }
  }

  private load(frame: HTMLIFrameElement, url: string): void {
    frame.setAttribute('sandbox', isRemote(url) ? REMOTE : OWN);
    frame.src = url;
  }

  private waitForConnection(frame: HTMLIFrameElement, retry: () => Promise<void>): void {
    const note = document.createElement('div');
    note.className = 'core-frame-offline';
    note.textContent = this.translate.instant('core.frameoffline');
    frame.hidden = true;
    frame.after(note);
    addEventListener(
      'online',
      () => {
        note.remove();
        frame.hidden = false;
        if (frame.isConnected) {
          void retry();
        }
      },
      { once: true },
    );
  }
}

function createLink(address: string, title: string): HTMLAnchorElement {
  const link = document.createElement('a');
  link.href = address;
  link.textContent = title || address;

  return link;
}

function pathOf(url: string): string {
  return new URL(url, location.href).pathname;
}

/** Whether the address is that of a web page elsewhere. */
export function isRemote(address: string): boolean {
  try {
    const { protocol, origin } = new URL(address, location.href);

    return /^https?:$/.test(protocol) && origin !== location.origin;
  } catch {
    return false;
  }
}
