const OVERLAYS = ['Modal', 'Popover', 'Alert', 'ActionSheet', 'Loading'];
const OPEN = 'ion-modal, ion-popover, ion-alert, ion-action-sheet, ion-loading';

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
