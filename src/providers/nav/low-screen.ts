/** Text at 400 %, or a phone on its side with its keyboard: the bars would take the room of what is read. */
const LOW = '(max-height: 320px)';
/** In pixels. A finger that rests moves a little. */
const STEP = 8;
/** In milliseconds: so long lists and their places move by themselves after the bars have. */
const SETTLING = 200;
const AWAY = 'core-bars-away';
/** Every scrolling begins with one of them. */
const BEGINNINGS = ['pointerdown', 'touchstart', 'wheel', 'keydown'];

/** On a very low screen the bars go with what is scrolled, and come back on the way up. */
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
        // Without the bars more fits on the screen, and its end moves by itself.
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
