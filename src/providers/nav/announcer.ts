import { Injectable, NgZone, inject } from '@angular/core';

import { CoreTranslateProvider } from '../translate';
import { findTopOverlay, isCovered } from './screen-lock';
import { nextFrame } from './transitions';

/** A closing dialog is gone by then, and what the focus has moved to is being read. In milliseconds, like the next one. */
const DELAY = 350;
/** Old texts would be found among those of the screen. */
const LIFETIME = 10_000;
/** How long the place may be missing, or covered by a wait. */
const FRAMES = 600;

/**
 * For those who don't see a screen change: says what has happened, and moves the focus to where the user goes on. A toast
 * (`CoreDomUtilsProvider.showToast`) is heard by itself, and `keepFocus` cares for what has the focus and goes.
 */
@Injectable({ providedIn: 'root' })
export class CoreAnnouncer {
  private readonly translate = inject(CoreTranslateProvider);
  private readonly zone = inject(NgZone);
  private readonly waiting = new Set<string>();
  private lastMove = 0;
  /** The move that a screen has asked for, while it waits for its place. */
  private askedMove = 0;

  constructor() {
    const goOn = (): void => void this.lastMove++;
    this.zone.runOutsideAngular(() => ['pointerdown', 'keydown'].forEach((name) => addEventListener(name, goOn, true)));
  }

  /**
   * Readers of the screen hear the text once they have finished what they are saying.
   *
   * @param translate The text is a translation key.
   */
  say(text: string, translate = false): void {
    const message = translate ? this.translate.instant(text) : text;
    // Several parts of a screen may report the same.
    if (message && !this.waiting.has(message)) {
      this.waiting.add(message);
      void this.zone.runOutsideAngular(() => this.write(message));
    }
  }

  /**
   * For a screen that changes in place: the focus goes to the heading, entry or field where the user goes on, as soon as
   * that can take it. Whatever the user does meanwhile counts more, and so does a later call.
   *
   * @param find Asked again until the screen has drawn it.
   * @param isRescue The focus is lost. Where it has been found again meanwhile, it stays, and so does the screen.
   */
  async moveFocusTo(find: () => HTMLElement | null | undefined, isRescue = false): Promise<void> {
    const move = isRescue ? this.lastMove : ++this.lastMove;
    if (isRescue) {
      await this.move(find, move, true);
    } else {
      this.askedMove = move;
      await this.move(find, move, false);
      this.askedMove = this.askedMove === move ? 0 : this.askedMove;
    }
  }

  private async move(find: () => HTMLElement | null | undefined, move: number, isRescue: boolean): Promise<void> {
    await this.zone.runOutsideAngular(async () => {
      for (let frame = 0; frame < FRAMES; frame++) {
        await nextFrame();
        if (move !== this.lastMove || (isRescue && hasFocus())) {
          return;
        }
        if (isRescue && this.askedMove === move) {
          // Where the user goes on counts more than where they were.
          continue;
        }
        const target = find();
        // A dialog that closes gives the focus back to where it was.
        const isReady = target && canTakeFocus(target) && !isCovered(target) && !document.querySelector('ion-loading');
        if (isReady && focusOn(target, !isRescue)) {
          return;
        }
      }
    });
  }

  private async write(message: string): Promise<void> {
    let region: Element;
    do {
      // Only what enters a region that was there before is read.
      region = findRegion();
      await new Promise((resolve) => setTimeout(resolve, DELAY));
    } while (region !== findRegion());

    const line = document.createElement('p');
    line.dir = 'auto';
    line.textContent = message;
    region.append(line);
    this.waiting.delete(message);
    setTimeout(() => line.remove(), LIFETIME);
  }
}

function hasFocus(): boolean {
  const focused = document.activeElement;

  return !!focused && focused !== document.body && !focused.closest(':disabled, [inert]');
}

function canTakeFocus(element: HTMLElement): boolean {
  return element.getClientRects().length > 0 && !element.closest(':disabled, [inert]');
}

/** @returns False while it can't be reached, such as before its page has come into sight. */
function focusOn(target: HTMLElement, scrolls: boolean): boolean {
  if (!takesFocus(target)) {
    if (target.hasAttribute('tabindex')) {
      return false;
    }
    // The tab key passes by a heading or a row.
    target.tabIndex = -1;
    if (!takesFocus(target)) {
      target.removeAttribute('tabindex');

      return false;
    }
    target.addEventListener('blur', () => target.removeAttribute('tabindex'), { once: true });
  }
  if (scrolls) {
    target.scrollIntoView({ block: 'nearest' });
  }

  return true;
}

function takesFocus(element: HTMLElement): boolean {
  element.focus({ preventScroll: true });

  return element.contains((element.getRootNode() as Document | ShadowRoot).activeElement);
}

/** What lies outside of an open dialog is hidden from readers of the screen. */
function findRegion(): Element {
  const host = findTopOverlay()?.querySelector('.ion-page') ?? document.querySelector('ion-app') ?? document.body;
  let region = host.querySelector(':scope > .core-announcer');
  if (!region) {
    region = document.createElement('div');
    region.className = 'core-announcer core-sr-only';
    region.setAttribute('role', 'status');
    region.setAttribute('aria-atomic', 'false');
    host.append(region);
  }

  return region;
}
