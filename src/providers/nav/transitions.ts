export interface CoreTransitionOptions {
  direction?: 'forward' | 'back';
  duration?: number;
  easing?: string;
}

export interface CoreTransitionPages {
  entering?: HTMLElement;
  leaving?: HTMLElement;
  /** Whether the entering page has a page to go back to. */
  canGoBack: boolean;
}

type Frames = Record<string, string | number>[];

const EASING = 'cubic-bezier(0.36,0.66,0.04,1)';
const PAGE_DURATION = 500;
const MODAL_DURATION = 300;
const BEHIND_OPACITY = 0.8;

function isRtl(): boolean {
  return document.documentElement.dir === 'rtl';
}

export function motionIsReduced(): boolean {
  return matchMedia('(prefers-reduced-motion: reduce)').matches;
}

/** Whether an animation can run. In a hidden window it would never end. */
export function canAnimate(element: HTMLElement): boolean {
  return !motionIsReduced() && !document.hidden && element.getClientRects().length > 0;
}

export function nextFrame(): Promise<unknown> {
  return atMost(100, new Promise((resolve) => requestAnimationFrame(resolve)));
}

/** Waits for an animation, but not for ever, because it stops when the window is hidden. */
function atMost(ms: number, work: Promise<unknown>): Promise<unknown> {
  return Promise.race([work, new Promise((resolve) => setTimeout(resolve, ms))]);
}

/** A position that is mirrored where the text runs from right to left. */
function at(position: number, unit: '%' | 'px'): string {
  return `translateX(${position && isRtl() ? -position : position}${unit})`;
}

function move(from: [number, number], to: [number, number]): Frames {
  return [
    { transform: at(from[0], '%'), opacity: from[1] },
    { transform: at(to[0], '%'), opacity: to[1] },
  ];
}

/**
 * Animates whole pages as one piece, so that tabs and split views in them don't move separately. Only the back button
 * moves on its own.
 */
export class CorePageTransition {
  static readonly NAME = 'core-page-transition';

  constructor(
    private readonly pages: CoreTransitionPages,
    private readonly options: CoreTransitionOptions = {},
  ) {}

  async play(): Promise<void> {
    const { entering, leaving, canGoBack } = this.pages;
    const back = this.options.direction === 'back';
    const running: (Animation | undefined)[] = [];

    if (entering) {
      running.push(this.animate(entering, back ? move([-33, BEHIND_OPACITY], [0, 1]) : move([99.5, 1], [0, 1])));
      const button = this.backButton(entering);
      if (button && canGoBack) {
        running.push(this.animate(button, [{ opacity: 0.01 }, { opacity: 1 }]));
        if (!back) {
          running.push(this.animate(this.backText(button), [{ transform: at(100, 'px') }, { transform: at(0, 'px') }]));
        }
      }
    }

    if (leaving) {
      running.push(this.animate(leaving, back ? move([0, 1], [100, 1]) : move([0, 1], [-33, BEHIND_OPACITY])));
      const button = this.backButton(leaving);
      if (button) {
        running.push(this.animate(button, [{ opacity: 0.99 }, { opacity: 0 }]));
        if (back) {
          running.push(this.animate(this.backText(button), [{ transform: at(0, 'px') }, { transform: at(300, 'px') }]));
        }
      }
    }

    await atMost(
      (this.options.duration ?? PAGE_DURATION) + 200,
      Promise.all(running.map((animation) => animation?.finished.catch(() => undefined))),
    );
    running.forEach((animation) => animation?.cancel());
  }

  private animate(element: HTMLElement | null | undefined, frames: Frames): Animation | undefined {
    return element?.animate?.(frames, {
      duration: this.options.duration ?? PAGE_DURATION,
      easing: this.options.easing ?? EASING,
      // The last frame is kept until both pages have arrived, so that neither jumps.
      fill: 'both',
    });
  }

  private backButton(page: HTMLElement): HTMLElement | null {
    return page.querySelector<HTMLElement>(':scope > ion-header .core-back-button');
  }

  private backText(button: HTMLElement): HTMLElement | null {
    return button.querySelector('.core-back-button-text');
  }
}

/** Slides a modal's panel in from the end side of the screen. */
export class CoreModalLateralTransition {
  static readonly NAME = 'core-modal-lateral-transition';

  static frames(leaving: boolean): { wrapper: Frames; backdrop: Frames; content: Frames } {
    const wrapper = move([100, BEHIND_OPACITY], [0, 1]);

    return leaving
      ? {
          wrapper: wrapper.reverse(),
          backdrop: [{ opacity: 0.4 }, { opacity: 0 }],
          content: [{ opacity: 1 }, { opacity: 0 }],
        }
      : { wrapper, backdrop: [{ opacity: 0.01 }, { opacity: 0.4 }], content: [{ opacity: 1 }, { opacity: 1 }] };
  }

  static readonly duration = MODAL_DURATION;
  static readonly easing = EASING;
}
