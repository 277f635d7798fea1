/**
 * On such low screens, as with text at 400 % or a phone on its side with its keyboard, the bars would take up the room
 * for the content.
 */
const LOW = '(max-height: 320px)';
/** Smaller movements don't count as scrolling, because a resting finger moves a little. In pixels. */
const STEP = 8;
/** How long to ignore scrolling after the bars have moved, because lists then move by themselves. In milliseconds. */
const SETTLING = 200;
const AWAY = 'core-bars-away';
/** Events with which the user begins to scroll. */
const BEGINNINGS = ['pointerdown', 'touchstart', 'wheel', 'keydown'];

/** On a very low screen, hides the bars while the user scrolls down, and shows them again on the way up. */
export function clearLowScreens(): void {
  const low = matchMedia(LOW);
  const known = new WeakSet<Element>();
  let changedAt = 0;
  const setAway = (isAway: boolean): void => {
    const { classList } = document.documentElement;
    if (classList.contains(AWAY) !== isAway) {
      classList.toggle(AWAY, isAway);
      changedAt = performance.now();
    }
  };

  const follow = async (content: HTMLIonContentElement): Promise<void> => {
    known.add(content);
    const scroller = await content.getScrollElement();
    let last = scroller.scrollTop;
    scroller.addEventListener(
      'scroll',
      () => {
        const moved = scroller.scrollTop - last;
        const isSettling = performance.now() - changedAt < SETTLING;
        if (Math.abs(moved) < STEP && !isSettling) {
          return;
        }
        last += moved;
        // Without the bars the content has more room, so that its end moves by itself.
        const isAtEnd = last + scroller.clientHeight >= scroller.scrollHeight - 1;
        if (low.matches && !isSettling && (moved > 0 || !isAtEnd)) {
          setAway(moved > 0);
        }
      },
      { passive: true },
    );
  };
  const begin = ({ target }: Event): void => {
    if (low.matches && target instanceof Element) {
      const contents = target.closest('.ion-page')?.querySelectorAll('ion-content') ?? [];
      [...contents].filter((content) => !known.has(content)).forEach((content) => void follow(content));
    }
  };
  BEGINNINGS.forEach((name) => document.addEventListener(name, begin, { capture: true, passive: true }));

  document.addEventListener('focusin', ({ target }) => {
    if ((target as Element).closest('ion-header, ion-footer, core-main-tabs > nav')) {
      setAway(false);
    }
  });
  low.addEventListener('change', () => setAway(false));
}
