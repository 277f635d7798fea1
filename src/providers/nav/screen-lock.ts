const OVERLAYS = ['Modal', 'Popover', 'Alert', 'ActionSheet', 'Loading'];
/** They want an answer of the user. */
const ANSWERED = 'ion-modal, ion-popover, ion-alert, ion-action-sheet';
const ALL = `${ANSWERED}, ion-loading`;

/**
 * Whether something lies over an element that wants an answer first. An element that takes the focus behind it would send
 * the focus to a button there, and the next press of the enter key with it.
 */
export function isCovered(element: HTMLElement): boolean {
  return findOpen(ANSWERED).some((overlay) => !overlay.contains(element));
}

/** The dialog that lies over everything else, if one does. */
export function findTopOverlay(): Element | undefined {
  return findOpen(ANSWERED).at(-1);
}

/**
 * The screen framework hides the pages from readers of the screen while something lies over them. When two overlays
 * close at once, each leaves it to the other to show the pages again.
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
