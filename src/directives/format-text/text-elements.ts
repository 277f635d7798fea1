import { Injectable, NgZone, inject } from '@angular/core';

import { CoreAppProvider } from '@providers/app';
import type { CoreNavController } from '@providers/nav/nav-controller';
import { CoreEventsProvider } from '@providers/events';
import { CoreNavigatorProvider } from '@providers/nav/navigator';
import { CorePagesProvider } from '@providers/nav/pages';
import { type CoreMediaOwner, CoreSiteMedia } from '@providers/site-media';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { SITE_ADDRESS, forgetFileKeys } from '@providers/utils/file-names';
import { CoreIframeUtilsProvider } from '@providers/utils/iframe';
import { CoreLinkOpener } from '@providers/utils/link-opener';
import { CoreTextUtilsProvider } from '@providers/utils/text';
import { CoreUrlUtilsProvider } from '@providers/utils/url';

import type { TextPlayers } from './players';

interface TextOptions extends CoreMediaOwner {
  adaptImg: boolean;
  players: TextPlayers;
}

/** Elements that words alone are made of. A text of nothing else may stand in the middle of a line. */
const WORDS =
  'a, abbr, b, bdi, bdo, br, cite, code, em, i, kbd, mark, q, s, small, span, strong, sub, sup, time, u, var, wbr';
const NO_COLOUR = /^(inherit|initial|revert|unset|transparent|currentcolor|var\()/i;
/** Comes along with what is copied from a page or a document, and means no colour. */
const WHITE = /^(white|#fff(fff)?|rgb\(25\d, 25\d, 25\d\))$/i;
const CONTROLS =
  'a, button, input, select, textarea, label, summary, audio, video, [contenteditable], [role="button"]:not(img)';
/** Elements around a picture that do something themselves when they are tapped. */
const TAPPED_ITSELF = 'a, button, label, ion-item[button]';
/** Smileys and icons are meant to be small. */
const MIN_ENLARGED = 200;
const TOOLTIP = '[data-toggle="tooltip"], [data-toggle="popover"]';
const TOOLTIP_PAGE = 'CoreBSTooltipComponent';
const IMAGE_PAGE = 'CoreViewerImagePage';
const H5P_PLAYER = 'CoreH5PPlayerComponent';
/** What the browser copies along with a part of it, which would be no row, item or heading without it. */
const COPIED_ALONG = 'table, thead, tbody, tfoot, tr, ul, ol, dl, h1, h2, h3, h4, h5, h6, pre, a, b, strong, i, em, u';

/** Gives the elements of a text what they need in the application: their files, their links, their players. */
@Injectable({ providedIn: 'root' })
export class CoreTextElements {
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly iframeUtils = inject(CoreIframeUtilsProvider);
  private readonly media = inject(CoreSiteMedia);
  private readonly navigator = inject(CoreNavigatorProvider);
  private readonly opener = inject(CoreLinkOpener);
  /** Players of other features are found like pages, by name. */
  private readonly pages = inject(CorePagesProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly textUtils = inject(CoreTextUtilsProvider);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly urlUtils = inject(CoreUrlUtilsProvider);
  private readonly zone = inject(NgZone);
  /** Addresses on the site of the pictures that are shown. */
  private readonly pictures = new WeakMap<Element, string>();
  private readonly owners = new WeakMap<Element, CoreMediaOwner>();
  /** Elements that scroll sideways must be reachable by keyboard. */
  private readonly wideElements = new ResizeObserver((entries) =>
    entries.forEach(
      ({ target }) => ((target as HTMLElement).tabIndex = target.scrollWidth > target.clientWidth ? 0 : -1),
    ),
  );
  private readonly shownPictures = new ResizeObserver((entries) =>
    entries.forEach(({ target }) => this.offerToEnlarge(target as HTMLImageElement)),
  );

  constructor() {
    (['copy', 'cut'] as const).forEach((name) => document.addEventListener(name, copyWithoutKeys));
    document.addEventListener('dragstart', dragWithoutKeys);
    inject(CoreAppProvider).onlineChanges.subscribe((isOnline) => isOnline && loadMissing());
    inject(CoreEventsProvider).on(CoreEventsProvider.REFRESHED, () => {
      loadMissing();
      this.renewPictures();
    });
    this.pages.register({
      [TOOLTIP_PAGE]: () => import('@components/bs-tooltip/bs-tooltip').then((m) => m.CoreBSTooltipComponent),
    });
  }

  /** Whether the text needs a block of its own on the screen. */
  isRich(content: HTMLElement): boolean {
    return !!content.querySelector(`:not(${WORDS}), [class], [style]`);
  }

  /**
   * Call it before the text comes to the screen, and what it returns right after. That resolves when its players are there.
   */
  prepare(content: HTMLElement, options: TextOptions): () => Promise<unknown> {
    const loads: (() => Promise<void>)[] = [];
    const players: (() => Promise<void>)[] = [];

    for (const element of Array.from(content.querySelectorAll<HTMLElement>('img, video, audio, source, track'))) {
      element.removeAttribute('srcset');
      for (const name of ['src', 'poster']) {
        const address = takeAway(element, name);
        if (address) {
          loads.push(() => this.load(element, name, this.absolute(address), options));
        }
      }
      if (element.matches('img')) {
        element.setAttribute('loading', 'lazy');
        element.setAttribute('decoding', 'async');
        // Without one, screen readers read the address.
        element.setAttribute('alt', element.getAttribute('alt') ?? '');
      }
      if (options.adaptImg && element.matches('img, video')) {
        element.classList.add('core-media-adapt-width');
      }
    }

    for (const frame of Array.from(content.querySelectorAll('iframe'))) {
      const source = takeAway(frame, 'src')?.trim();
      // Without one it would show the site's first page.
      const address = source ? this.absolute(source) : '';
      if (!/^https?:/i.test(address)) {
        frame.remove();
      } else if (this.isH5P(address)) {
        players.push(() => this.showPlayer(frame, address, options));
      } else {
        loads.push(() => this.iframeUtils.showInText(frame, address, options));
      }
      fitFrame(frame);
    }

    adaptColours(content);
    content.querySelectorAll<HTMLElement>(TOOLTIP).forEach(openWithKeys);
    for (const table of Array.from(content.querySelectorAll('table:not(table table)'))) {
      const wrapper = table.ownerDocument.createElement('div');
      wrapper.className = 'core-wide-content';
      table.replaceWith(wrapper);
      wrapper.append(table);
    }
    for (const wide of Array.from(content.querySelectorAll<HTMLElement>('.core-wide-content, pre'))) {
      this.wideElements.observe(wide);
    }
    // A browser that translates would change what has to be typed as it stands.
    content.querySelectorAll<HTMLElement>('code, kbd, pre, samp').forEach((code) => (code.translate = false));

    // If an element fails to load, the text around it stays as it is.
    const run = (load: () => Promise<void>): Promise<void> => load().catch(() => undefined);

    return () => {
      loads.forEach((load) => void run(load));

      return Promise.all(players.map(run));
    };
  }

  /** Treats a tap on a link or another element with a behaviour of its own. Returns whether there was one. */
  tapped(event: Event, text: HTMLElement, options: CoreMediaOwner & { nav?: CoreNavController }): boolean {
    // Of a mouse only the left button and the middle one open something.
    if ((event as MouseEvent).button > 1) {
      return false;
    }
    const target = event.target as Element;
    const link = target.closest('a, area');
    const address = link?.getAttribute('href') ?? link?.getAttribute('xlink:href');
    const isAnchor = !!address?.startsWith('#');
    const tooltip = address && !isAnchor ? null : target.closest<HTMLElement>(TOOLTIP);

    if (tooltip && text.contains(tooltip)) {
      event.preventDefault();
      event.stopPropagation();
      this.zone.run(() => this.openTooltip(event, tooltip));

      return true;
    }
    if (link && address && text.contains(link)) {
      event.preventDefault();
      event.stopPropagation();
      if (isAnchor) {
        scrollTo(text, [address.slice(1), this.textUtils.decodeURI(address.slice(1))]);
      } else {
        this.zone.run(() => {
          this.opener
            .open(address, { capture: true, ...options })
            .catch((error) => this.domUtils.showErrorModal(error));
        });
      }

      return true;
    }
    const control = target.closest(CONTROLS);

    return !!control && text.contains(control) && control !== text;
  }

  /** Shows a picture at its full size when the text had to make it smaller. Returns whether it was one. */
  enlarge(event: Event, { component, componentId }: CoreMediaOwner): boolean {
    const picture = event.target as HTMLImageElement;
    if (!this.canEnlarge(picture)) {
      return false;
    }
    event.stopPropagation();
    const params = { title: picture.alt, image: this.pictures.get(picture), component, componentId };
    this.zone.run(() => void this.navigator.openModal(IMAGE_PAGE, params, { cssClass: 'core-modal-whole' }));

    return true;
  }

  private canEnlarge(picture: HTMLImageElement): boolean {
    return (
      this.pictures.has(picture) &&
      picture.naturalWidth >= Math.max(MIN_ENLARGED, picture.clientWidth * 1.25) &&
      !picture.closest(TAPPED_ITSELF)
    );
  }

  /** The keyboard reaches what a tap enlarges. */
  private offerToEnlarge(picture: HTMLImageElement): void {
    if (this.canEnlarge(picture)) {
      picture.tabIndex = 0;
      picture.setAttribute('role', 'button');
      picture.setAttribute('aria-label', picture.alt || this.translate.instant('core.imageviewer'));
    } else {
      ['tabindex', 'role', 'aria-label'].forEach((name) => picture.removeAttribute(name));
    }
  }

  private async load(element: HTMLElement, name: string, address: string, owner: CoreMediaOwner): Promise<void> {
    if (element.matches('img')) {
      this.pictures.set(element, address);
      this.owners.set(element, owner);
      element.setAttribute(SITE_ADDRESS, address);
      element.addEventListener('load', () => this.shownPictures.observe(element), { once: true });
      clickWithKeys(element);
    }
    element.setAttribute(name, await this.media.getSource(address, owner));
    if (element.matches('source')) {
      // A player looks at its sources only once by itself.
      (element.parentElement as HTMLMediaElement | null)?.load?.();
    }
  }

  /** A text may be the same, and a picture in it another one. */
  private renewPictures(): void {
    const shown = [...document.images].filter((image) => this.pictures.has(image) && image.getClientRects().length);
    for (const image of shown) {
      const address = this.pictures.get(image)!;
      this.media.fetchNewer(address, this.owners.get(image)!).then(
        (newer) => newer && (image.src = newer),
        // It stays as it is.
        () => undefined,
      );
    }
  }

  private openTooltip(event: Event, element: HTMLElement): void {
    const content = element.dataset['content'] || element.dataset['originalTitle'] || element.title;
    if (content) {
      void this.navigator.openPopover(TOOLTIP_PAGE, { content, html: element.dataset['html'] === 'true' }, event);
    }
  }

  /** An embedded package names its file in its address. */
  private isH5P(address: string): boolean {
    return (
      /\.h5p\b/i.test(this.urlUtils.extractUrlParams(address)['url'] ?? '') &&
      !!this.sites.getCurrentSite()?.containsUrl(address) &&
      this.pages.has(H5P_PLAYER)
    );
  }

  private async showPlayer(
    frame: HTMLElement,
    src: string,
    { players, component, componentId }: TextOptions,
  ): Promise<void> {
    const type = await this.pages.load(H5P_PLAYER);
    if (frame.isConnected) {
      this.zone.run(() => players.show(type, frame, { src, component, componentId }));
    }
  }

  /** Texts of a site may speak of its files without its address. */
  private absolute(address: string): string {
    const site = this.sites.getCurrentSite()?.getURL();
    try {
      return site && !/^(data|blob):/i.test(address) ? new URL(address, `${site}/`).href : address;
    } catch {
      return '';
    }
  }
}

/**
 * What is copied goes to other programs, too. With the key of a picture or a film, their readers could open all files of
 * the user.
 */
function copyWithoutKeys(event: ClipboardEvent): void {
  const selection = getSelection();
  // Nothing in it loads or plays.
  const copy = document.createElement('template');
  if (selection?.rangeCount) {
    const range = selection.getRangeAt(0);
    copy.content.append(range.cloneContents());
    let around: Node | null = range.commonAncestorContainer;
    while (around instanceof Element && around.matches(COPIED_ALONG)) {
      const whole = around.cloneNode() as Element;
      whole.append(copy.content);
      copy.content.append(whole);
      around = around.parentElement;
    }
  }
  if (copy.innerHTML.includes('filekey=')) {
    event.preventDefault();
    event.clipboardData!.setData('text/html', forgetFileKeys(copy.innerHTML));
    event.clipboardData!.setData('text/plain', `${selection}`);
    if (event.type === 'cut') {
      document.execCommand('delete');
    }
  }
}

function dragWithoutKeys({ dataTransfer, target }: DragEvent): void {
  const element = target instanceof HTMLElement ? target : (target as Node).parentElement;
  // Within an editor the browser moves a picture as it is shown there.
  for (const type of element?.isContentEditable ? [] : (dataTransfer?.types ?? [])) {
    const data = dataTransfer!.getData(type);
    if (data.includes('filekey=')) {
      dataTransfer!.setData(type, forgetFileKeys(data));
    }
  }
}

/** A text that is still the same isn't drawn again for what could not be loaded, such as without a connection. */
function loadMissing(): void {
  for (const image of document.querySelectorAll<HTMLImageElement>('core-format-text img[src]')) {
    if (image.complete && !image.naturalWidth) {
      image.setAttribute('src', image.src);
    }
  }
  for (const media of document.querySelectorAll<HTMLMediaElement>('core-format-text :is(audio, video)')) {
    if (media.networkState === media.NETWORK_NO_SOURCE) {
      media.load();
    }
  }
}

/** The web view would start to load it at the site's address. */
function takeAway(element: Element, name: string): string | null {
  const value = element.getAttribute(name);
  element.removeAttribute(name);

  return value;
}

/** Makes an element work with the keyboard that could only be opened with a mouse on the site's own pages. */
function openWithKeys(element: HTMLElement): void {
  if (!element.matches('a[href], button')) {
    element.tabIndex = 0;
    element.setAttribute('role', 'button');
    clickWithKeys(element);
  }
}

function clickWithKeys(element: HTMLElement): void {
  element.addEventListener('keydown', (event) => {
    if (event.key === 'Enter' || event.key === ' ') {
      event.preventDefault();
      element.click();
    }
  });
}

/** Marks the colours of authors, so that their words can be read on a dark page too. */
function adaptColours(content: HTMLElement): void {
  for (const element of Array.from(content.querySelectorAll<HTMLElement>('[style], [bgcolor], font[color]'))) {
    const { style } = element;
    const colour = style.color || (element.matches('font') && element.getAttribute('color'));
    const paper = style.backgroundColor || element.getAttribute('bgcolor') || '';

    if (colour && !NO_COLOUR.test(colour)) {
      element.classList.add('core-coloured');
      element.style.setProperty('--core-colour', colour);
      style.removeProperty('color');
    }
    if (WHITE.test(paper)) {
      style.removeProperty('background-color');
      element.removeAttribute('bgcolor');
    } else if (paper && !NO_COLOUR.test(paper)) {
      element.classList.add('core-paper');
    }
  }
}

/** Keeps the proportions that the text gives a frame, on a screen that is narrower. */
function fitFrame(frame: HTMLIFrameElement): void {
  const width = Number(frame.getAttribute('width'));
  const height = Number(frame.getAttribute('height'));
  if (width && height && !frame.style.width && !frame.style.height) {
    frame.style.width = `${width}px`;
    frame.style.height = 'auto';
    frame.style.aspectRatio = `${width} / ${height}`;
  }
}

function scrollTo(text: HTMLElement, names: string[]): void {
  const page = text.closest('.ion-page') ?? document.body;
  Array.from(page.querySelectorAll<HTMLElement>('[id], a[name]'))
    .find((element) => names.includes(element.id) || names.includes(element.getAttribute('name') ?? ''))
    ?.scrollIntoView();
}
