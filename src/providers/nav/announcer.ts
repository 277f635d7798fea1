import { Injectable, NgZone, inject } from '@angular/core';

import { CoreTranslateProvider } from '../translate';
import { findTopOverlay, isCovered } from './screen-lock';
import { nextFrame } from './transitions';

/**
 * How long to wait before a text is added, in milliseconds. By then a closing dialog is gone, and the screen reader has
 * begun to read what has the focus.
 */
const DELAY = 350;
/**
 * How long a text stays in the document, in milliseconds. Later a screen reader would find it among the texts of the
 * screen.
 */
const LIFETIME = 10_000;
/**
 * For how many frames to look for an element that is missing or covered by a loading dialog. A slow site may take most of a
 * minute to say what comes there.
 */
const FRAMES = 3600;

/**
 * Helps people who don't see that a screen has changed: has a text read out, and moves the focus to where the user goes
 * on. Toasts (`CoreDomUtilsProvider.showToast`) are read out by themselves, and `keepFocus` moves the focus when the
 * element that has it is removed.
 */
@Injectable({ providedIn: 'root' })
export class CoreAnnouncer {
  private readonly translate = inject(CoreTranslateProvider);
  private readonly zone = inject(NgZone);
  private readonly waiting = new Set<string>();
  private lastMove = 0;
  /** The last move that a screen has asked for, while its target isn't there yet. */
  private askedMove = 0;
  /** The user has scrolled on since then, and isn't taken back. */
  private hasScrolled = false;

  constructor() {
    const goOn = (): void => void this.lastMove++;
    const press = ({ key, target }: KeyboardEvent): void => {
      // Letters that nothing takes are meant for the field that is about to get the focus.
      if (key?.length !== 1 || target !== document.body) {
        goOn();
      }
    };
    // Under a loading dialog the wheel moves nothing.
    const scroll = (): void => void (this.hasScrolled ||= !document.querySelector('ion-loading'));
    this.zone.runOutsideAngular(() => {
      addEventListener('pointerdown', goOn, true);
      addEventListener('keydown', press, true);
      addEventListener('wheel', scroll, { capture: true, passive: true });
    });
  }

  /** Has a screen reader read the text once it has finished what it is reading. */
  say(text: string, translate = false): void {
    const message = translate ? this.translate.instant(text) : text;
    // Several parts of a screen may report the same.
    if (message && !this.waiting.has(message)) {
      this.waiting.add(message);
      void this.zone.runOutsideAngular(() => this.write(message));
    }
  }

  /**
   * Moves the focus to the heading, entry or field where the user goes on after a screen has changed in place, as soon
   * as that can take the focus. It gives up when the user does something else meanwhile, or when it is called again.
   * Whoever has turned the wheel only gets the focus there, and the screen stays.
   *
   * @param find Called again and again until it gives an element.
   * @param block Where on the screen the element comes. By default the screen moves no further than it has to.
   */
  async moveFocusTo(
    find: () => HTMLElement | null | undefined,
    block: ScrollLogicalPosition = 'nearest',
  ): Promise<void> {
    const move = ++this.lastMove;
    this.askedMove = move;
    this.hasScrolled = false;
    await this.move(find, move, block);
    this.askedMove = this.askedMove === move ? 0 : this.askedMove;
  }

  /**
   * Does the same after the element with the focus was removed. If something else has the focus by now, it stays there,
   * and the screen isn't scrolled.
   */
  rescueFocus(find: () => HTMLElement | null | undefined): Promise<void> {
    return this.move(find, this.lastMove);
  }

  /** @param block Missing for a rescue. */
  private async move(
    find: () => HTMLElement | null | undefined,
    move: number,
    block?: ScrollLogicalPosition,
  ): Promise<void> {
    await this.zone.runOutsideAngular(async () => {
      for (let frame = 0; frame < FRAMES; frame++) {
        await nextFrame();
        if (move !== this.lastMove || (!block && hasFocus())) {
          return;
        }
        if (!block && this.askedMove === move) {
          // The screen has asked for a move itself, which counts more than going back to where the focus was.
          continue;
        }
        const target = find();
        // A closing dialog first gives the focus back to the element that had it before.
        const isReady = target && canTakeFocus(target) && !isCovered(target) && !document.querySelector('ion-loading');
        if (isReady && focusOn(target, this.hasScrolled ? undefined : block)) {
          return;
        }
      }
    });
  }

  private async write(message: string): Promise<void> {
    let region: Element;
    do {
      // Screen readers only read what is added to a region that was there before.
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
function focusOn(target: HTMLElement, block?: ScrollLogicalPosition): boolean {
  if (!takesFocus(target)) {
    if (target.hasAttribute('tabindex')) {
      return false;
    }
    // The tab key skips headings and rows, so they can't take the focus without this.
    target.tabIndex = -1;
    if (!takesFocus(target)) {
      target.removeAttribute('tabindex');

      return false;
    }
    target.addEventListener('blur', () => target.removeAttribute('tabindex'), { once: true });
  }
  if (block) {
    target.scrollIntoView({ block });
  }

  return true;
}

function takesFocus(element: HTMLElement): boolean {
  element.focus({ preventScroll: true });

  return element.contains((element.getRootNode() as Document | ShadowRoot).activeElement);
}

/** Finds or makes the region for texts. Screen readers ignore what is outside of an open dialog. */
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
