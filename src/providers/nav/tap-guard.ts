const EVENTS = ['click', 'keydown', 'submit'];

/**
 * What opens over the screen needs a moment to appear. Until it is there, a second tap would reach the button under it
 * once more, or a button of its own before anybody has read it. Nothing gets through until the returned operation is
 * called.
 *
 * @param opening Gives what takes taps already.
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
