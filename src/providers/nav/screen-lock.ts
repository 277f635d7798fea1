const OVERLAYS = ['Modal', 'Popover', 'Alert', 'ActionSheet', 'Loading'];
const OPEN = 'ion-modal, ion-popover, ion-alert, ion-action-sheet, ion-loading';

const ANSWERED = 'ion-modal, ion-popover, ion-alert, ion-action-sheet';

/**
 * Whether something lies over an element that wants an answer first. An element that takes the focus behind it would send
 * the focus to a button there, and the next press of the enter key with it.
 */
export function isCovered(element: HTMLElement): boolean {
  return [...document.querySelectorAll(ANSWERED)].some(
    (overlay) => !overlay.classList.contains('overlay-hidden') && !overlay.contains(element),
  );
}

/**
 * The screen framework hides the pages from readers of the screen while something lies over them. When two overlays
 * close at once, each leaves it to the other to show the pages again.
 */
export function unlockScreenBehindOverlays(): void {
  const unlock = ({ target }: Event): void => {
    const open = [...document.querySelectorAll(OPEN)].some(
      (overlay) => overlay !== target && !overlay.classList.contains('overlay-hidden'),
    );
    if (!open) {
      document.querySelector('#ion-view-container-root')?.removeAttribute('aria-hidden');
      document.body.classList.remove('backdrop-no-scroll');
    }
  };

  OVERLAYS.forEach((name) => document.addEventListener(`ion${name}DidDismiss`, unlock));
}
