/** Browsers forget a tap by then. */
const MEMORY_MS = 5000;

/**
 * For browsers that don't say whether the user has tapped in a frame. The application's own `navigator.userActivation` is
 * that of all frames: it also counts the taps in the application, such as the answer to a question.
 *
 * @returns Whether the user may have tapped in a frame. While that is uncertain, only the first to ask gets a yes: otherwise a
 * page could have a question shown after each tap in the application.
 */
export function watchTaps(signal: AbortSignal): () => boolean {
  // The user has just opened the page.
  let lastOwn = performance.now();
  let hasGuessed = false;
  const hear = ({ target }: Event): void => {
    // Some taps in frames are heard here as well.
    if (!(target instanceof HTMLIFrameElement)) {
      lastOwn = performance.now();
    }
  };
  ['pointerdown', 'pointerup', 'keydown'].forEach((name) => addEventListener(name, hear, { capture: true, signal }));

  return () => {
    if (navigator.userActivation?.isActive === false) {
      return false;
    }
    const isCertain = performance.now() - lastOwn > MEMORY_MS;
    const isPossible = isCertain || !hasGuessed;
    hasGuessed ||= !isCertain;

    return isPossible;
  };
}
