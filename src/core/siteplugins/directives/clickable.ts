const CLICKABLE = 'a[href], button, input, select, textarea, summary, ion-button, ion-item[button], [role="button"]';

/** Lets the keyboard do what a tap on an element does, whatever element a template has chosen. */
export function makeClickable(element: HTMLElement): void {
  // The name of a form is no id: a button would no longer belong to the form around it, whose fields react to Enter.
  element.removeAttribute('form');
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
