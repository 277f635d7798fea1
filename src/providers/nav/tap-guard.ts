const EVENTS = ['click', 'keydown', 'submit'];

/**
 * Keeps taps from the screen while something is opening over it. Otherwise a second tap would reach the same button
 * again, or a button of the overlay before anybody has read it. Taps get through again when the returned function is
 * called.
 *
 * @param opening Gives the element that may be tapped already.
 */
export function holdTaps(opening: () => HTMLElement | undefined = () => undefined): () => void {
  const stop = (event: Event): void => {
    const isKey = event instanceof KeyboardEvent && event.key !== 'Enter';
    if (!isKey && !opening()?.contains(event.target as Node)) {
      event.preventDefault();
      event.stopImmediatePropagation();
    }
  };
  EVENTS.forEach((name) => addEventListener(name, stop, true));

  return () => EVENTS.forEach((name) => removeEventListener(name, stop, true));
}
