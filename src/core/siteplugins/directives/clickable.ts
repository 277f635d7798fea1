const CLICKABLE = 'a[href], button, input, select, textarea, summary, ion-button, ion-item[button], [role="button"]';

/** Lets the keyboard do what a tap on an element does, whatever element a template has chosen. */
export function makeClickable(element: HTMLElement): void {
  if (!(element as HTMLButtonElement).form) {
    // The browser looks for an id and not for a name. Now the button belongs to the form around it, and Enter taps it.
    element.removeAttribute('form');
  }
  if (element.matches(CLICKABLE)) {
    return;
  }
  element.setAttribute('role', 'button');
  element.tabIndex = 0;
  element.addEventListener('keydown', (event) => {
    if (event.target === element && ['Enter', ' '].includes(event.key)) {
      event.preventDefault();
      element.click();
    }
  });
}
