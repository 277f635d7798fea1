import { Injectable, inject } from '@angular/core';

import type { CoreSite } from '@classes/site';
import { decodePath } from '@platform/files/addresses';
import { storageAddress } from '@platform/files/entries';

import { CoreAppProvider } from '../app';
import type { CoreNavController } from '../nav/nav-controller';
import type { CorePackageFrameOptions, CorePackageFrames, CorePackageOptions } from '../packages/frames';
import { CorePackagesProvider } from '../packages/packages';
import { type CoreMediaOwner, CoreSiteMedia } from '../site-media';
import { CoreSitesProvider } from '../sites';
import { CoreTranslateProvider } from '../translate';
import { CoreDomUtilsProvider } from './dom';
import { CoreLinkOpener } from './link-opener';
import { untilNobodyTypes } from './typing';
import { CoreUrlUtilsProvider } from './url';

/** Everything that players of films and exercises need, but not taking the place of the application. */
const REMOTE =
  'allow-scripts allow-same-origin allow-forms allow-popups allow-popups-to-escape-sandbox allow-presentation';
/** What a whole page may do besides. */
const REMOTE_PAGE = `${REMOTE} allow-modals allow-downloads`;
/** A page that is no other site's would otherwise be a part of the application, with all that it may do. */
const APART = 'allow-scripts allow-forms allow-popups';
/** Pictures and styles of a stored page are only served to the application's own address; so no script may run there. */
const STORED = 'allow-same-origin';
/** Types of stored files in which no script runs. What a site calls so may be anything. */
const HARMLESS = /\.(pdf|png|jpe?g|gif|webp|mp4|webm|mp3|m4a|ogg)$/i;
const DOCUMENT = /\.pdf$/i;
const ALLOWED = 'autoplay; encrypted-media; fullscreen; picture-in-picture';

export interface CorePageOptions extends CorePackageOptions {
  site?: CoreSite;
  /** Opens the links of the page. */
  nav?: CoreNavController;
  /** A page of a package is there: the one that was asked for, or one that a link in it has led to. */
  shown?(address: string): void;
}

/** Prepares the frames in which the application shows pages of others. */
@Injectable({ providedIn: 'root' })
export class CoreIframeUtilsProvider {
  private readonly app = inject(CoreAppProvider);
  private readonly dom = inject(CoreDomUtilsProvider);
  private readonly media = inject(CoreSiteMedia);
  private readonly opener = inject(CoreLinkOpener);
  private readonly packages = inject(CorePackagesProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly urlUtils = inject(CoreUrlUtilsProvider);
  /** Comes with the first package. */
  private packageFrames?: CorePackageFrames;
  private readonly waiting = new Map<HTMLIFrameElement, string>();
  private readonly documents = new Map<HTMLIFrameElement, string>();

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
    } else if (this.isForeignDocument(address, site)) {
      frame.replaceWith(createLink(address, frame.title));
    } else if (site && this.urlUtils.isPluginFileUrl(address)) {
      await this.showFile(frame, address, owner, site);
    } else if (!this.app.isOnline()) {
      this.waitForConnection(frame, () => this.showInText(frame, address, owner));
    } else {
      this.load(frame, site ? await site.getAutoLoginUrl(address, false) : address);
    }
  }

  /** Shows a page in a frame of a screen, or nothing when the address is empty. */
  showPage(frame: HTMLIFrameElement, address: string, options: CorePageOptions): void {
    if (!address && this.hasPackage(frame)) {
      void this.packageFrames!.clear(frame);
    } else if (this.isOfPackage(address, options.site)) {
      const failed = (start?: () => void): void => {
        if (isRemote(address)) {
          void this.showWithoutScripts(frame, address, options.site!).catch(() => undefined);
        } else {
          this.showPlainly(frame, address, options.site);
        }
        this.offerStart(frame, start);
      };
      void this.run(frame, address, { ...options, failed });
    } else {
      this.leavePackage(frame);
      this.showPlainly(frame, address, options.site);
    }
  }

  hasPackage(frame: HTMLIFrameElement): boolean {
    return !!this.packageFrames?.has(frame);
  }

  /** Whether its page is still to come. An empty frame reports that it has loaded, too. */
  isWaiting(frame: HTMLIFrameElement): boolean {
    return this.waiting.has(frame);
  }

  async leavePage(frame: HTMLIFrameElement): Promise<void> {
    await this.packageFrames?.clear(frame);
  }

  async callPackage(frame: HTMLIFrameElement, name: string, ...args: unknown[]): Promise<unknown> {
    return this.packageFrames?.call(frame, name, ...args);
  }

  /** Called when the frame is removed. */
  leavePackage(frame: HTMLIFrameElement): void {
    this.waiting.delete(frame);
    this.packageFrames?.close(frame);
  }

  /** Prepares a frame of a screen for a page that must neither reach into the application nor replace it. */
  prepareFrame(frame: HTMLIFrameElement, address: string): void {
    const isStored = address.startsWith(storageAddress());

    if (!address || (isStored && HARMLESS.test(pathOf(address)))) {
      // The web view's own viewer for documents refuses to work in a sandbox, and runs nothing of theirs.
      frame.removeAttribute('sandbox');
    } else {
      frame.setAttribute('sandbox', isStored ? STORED : isRemote(address) ? REMOTE_PAGE : APART);
    }
  }

  /**
   * Whether a frame can't show it: the viewer for documents refuses to work in a sandbox, and without one this could be a
   * page that takes the application's place.
   */
  isForeignDocument(address: string, site: CoreSite | undefined): boolean {
    return isRemote(address) && DOCUMENT.test(pathOf(address)) && !site?.containsUrl(address);
  }

  /** Whether the frame shows a page whose scripts may not run. */
  lacksScripts(frame: HTMLIFrameElement): boolean {
    const flags = frame.getAttribute('sandbox');

    return flags !== null && !flags.includes('allow-scripts') && !!frame.contentDocument?.querySelector('script');
  }

  /**
   * Lets the links of a page that the application shows as its own, such as a stored package, open like other links.
   * Pages of other origins keep theirs to themselves.
   */
  treatFrame(frame: HTMLIFrameElement, nav?: CoreNavController): void {
    // A page of others must not be the way into the user's account.
    const open = (url: string): void =>
      void this.opener.open(url, { capture: true, nav, autoLogin: 'no' }).catch(() => undefined);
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
      this.showPlainly(frame, source, site);
    } else {
      const failed = async (start?: () => void): Promise<void> => {
        if (!/<script\b/i.test(await this.showWithoutScripts(frame, source, site))) {
          return;
        }
        if (start) {
          this.offerStart(frame, start);
        } else {
          this.addNote(frame, 'core.pagewithoutscripts');
        }
      };
      const options = { site, owner, isInText: true };
      await this.run(frame, address, { ...options, failed: (start) => void failed(start).catch(() => undefined) });
    }
  }

  /** A page on the site, which the frame itself has no key for. */
  private async showWithoutScripts(frame: HTMLIFrameElement, source: string, site: CoreSite): Promise<string> {
    const page = await (await site.fetch(source)).text();
    frame.setAttribute('sandbox', STORED);
    changePage(frame, 'srcdoc', page);

    return page;
  }

  private showPlainly(frame: HTMLIFrameElement, address: string, site: CoreSite | undefined): void {
    if (isRemote(address) && DOCUMENT.test(pathOf(address)) && site?.containsUrl(address)) {
      void this.showDocument(frame, address, site);
    } else {
      this.prepareFrame(frame, address);
      changePage(frame, 'src', address);
    }
  }

  /**
   * The viewer for documents refuses to work in a sandbox, and without one a page could take the application's place. So
   * what comes from the site is shown as a document, whatever it is.
   */
  private async showDocument(frame: HTMLIFrameElement, address: string, site: CoreSite): Promise<void> {
    this.waiting.set(frame, address);
    const answer = await site.fetch(address).catch(() => undefined);
    const content = answer?.ok ? await answer.blob() : undefined;
    if (this.waiting.get(frame) !== address) {
      return;
    }
    this.waiting.delete(frame);
    if (content) {
      const source = URL.createObjectURL(new Blob([content], { type: 'application/pdf' }));
      // The viewer reads it again when the user saves it.
      for (const [known, old] of this.documents) {
        if (known === frame || !known.isConnected) {
          URL.revokeObjectURL(old);
          this.documents.delete(known);
        }
      }
      this.documents.set(frame, source);
      frame.removeAttribute('sandbox');
      changePage(frame, 'src', source);
    } else {
      this.prepareFrame(frame, address);
      changePage(frame, 'src', address);
    }
  }

  /** Whether others have written the page, so that it runs on an origin of its own. */
  private isOfPackage(address: string, site: CoreSite | undefined): boolean {
    return (
      !HARMLESS.test(pathOf(address)) &&
      (address.startsWith(storageAddress()) || (!!site?.containsUrl(address) && this.urlUtils.isPluginFileUrl(address)))
    );
  }

  /** Lets the page run where it can't reach the application. */
  private async run(
    frame: HTMLIFrameElement,
    address: string,
    {
      nav,
      ...options
    }: Omit<CorePackageFrameOptions, 'openLink' | 'diskFull' | 'originTaken'> & Pick<CorePageOptions, 'nav'>,
  ): Promise<void> {
    this.waiting.set(frame, address);
    if (this.packages.origins.length) {
      this.packageFrames ??= await this.packages.getFrames().catch(() => undefined);
    }
    if (this.waiting.get(frame) === address) {
      this.waiting.delete(frame);
      if (this.packageFrames) {
        const openLink = async (url: string, isTapped: boolean): Promise<void> => {
          try {
            if (!isTapped) {
              await untilNobodyTypes(frame);
              if (!frame.isConnected) {
                return;
              }
              const question = this.translate.instant('core.pageopens', { $a: placeOf(url) });
              await this.dom.showConfirm(question, undefined, undefined, undefined, true);
            }
            await this.opener.open(url, { capture: true, nav, autoLogin: 'no' });
          } catch {
            // The user stays.
          }
        };
        const diskFull = (): void => this.dom.showErrorModal('core.errordiskfull', true);
        const originTaken = (): void => this.dom.showErrorModal('core.pageelsewhere', true);
        this.packageFrames.show(frame, address, { ...options, openLink, diskFull, originTaken });
      } else {
        options.failed();
      }
    }
  }

  private load(frame: HTMLIFrameElement, url: string): void {
    frame.setAttribute('sandbox', REMOTE);
    frame.src = url;
  }

  private waitForConnection(frame: HTMLIFrameElement, retry: () => Promise<void>): void {
    const note = this.addNote(frame, 'core.frameoffline');
    frame.hidden = true;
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

  /** Where pages have only one origin, the one that the user starts takes the place of the one before. */
  private offerStart(frame: HTMLIFrameElement, start?: () => void): void {
    if (start) {
      const note = this.addNote(frame, '');
      const button = document.createElement('button');
      button.type = 'button';
      button.className = 'core-button';
      button.textContent = this.translate.instant('core.startpage');
      button.addEventListener('click', () => {
        note.remove();
        start();
      });
      note.append(button);
    }
  }

  private addNote(frame: HTMLIFrameElement, text: string): HTMLElement {
    const note = document.createElement('div');
    note.className = 'core-frame-note';
    // The text around it may have another direction than the application.
    note.dir = 'auto';
    note.textContent = text && this.translate.instant(text);
    frame.after(note);

    return note;
  }
}

/**
 * The way back leads out of the screen, never to the page that the frame had before: so the frame begins anew in its place.
 */
function changePage(frame: HTMLIFrameElement, name: 'src' | 'srcdoc', value: string): void {
  const hasPage = frame.hasAttribute('src') || frame.hasAttribute('srcdoc');
  if (!hasPage && !value) {
    return;
  }
  const place = document.createComment('');
  if (hasPage) {
    frame.replaceWith(place);
  }
  frame.removeAttribute('srcdoc');
  frame.setAttribute(name, value);
  place.replaceWith(frame);
}

function createLink(address: string, title: string): HTMLAnchorElement {
  const link = document.createElement('a');
  link.href = address;
  link.textContent = title || address;

  return link;
}

/** Where a link leads, in the user's eyes: a stored file lies nowhere that they know. */
function placeOf(url: string): string {
  const { protocol, host, pathname } = new URL(url);

  return url.startsWith(storageAddress()) ? decodePath(pathname.split('/').pop()!) : host || protocol + pathname;
}

function pathOf(url: string): string {
  return URL.canParse(url, location.href) ? new URL(url, location.href).pathname : '';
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
