const OVERLAYS = ['Modal', 'Popover', 'Alert', 'ActionSheet', 'Loading'];
/** Overlays that the user has to answer or close. */
const ANSWERED = 'ion-modal, ion-popover, ion-alert, ion-action-sheet';
const ALL = `${ANSWERED}, ion-loading`;

/**
 * Whether an overlay covers the element. Taking the focus behind an overlay would send it to a button there, which the
 * next press of the enter key would tap.
 */
export function isCovered(element: HTMLElement): boolean {
  return findOpen(ANSWERED).some((overlay) => !overlay.contains(element));
}

/** Gives the topmost overlay, if there is one. */
export function findTopOverlay(): Element | undefined {
  return findOpen(ANSWERED).at(-1);
}

/**
 * Shows the pages to screen readers again after the last overlay has closed. Ionic hides them meanwhile. But when two
 * overlays close at once, each relies on the other to show them again.
 */
export function unlockScreenBehindOverlays(): void {
  const unlock = ({ target }: Event): void => {
    if (findOpen(ALL).every((overlay) => overlay === target)) {
      document.querySelector('#ion-view-container-root')?.removeAttribute('aria-hidden');
      document.body.classList.remove('backdrop-no-scroll');
    }
  };

  OVERLAYS.forEach((name) => document.addEventListener(`ion${name}DidDismiss`, unlock));
}

function findOpen(overlays: string): Element[] {
  return [...document.querySelectorAll(overlays)].filter(({ classList }) => !classList.contains('overlay-hidden'));
}
