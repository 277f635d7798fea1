/** What the page of a content and the window around it say to each other. */
interface HeightMessage {
  context: 'h5p';
  action: 'hello' | 'prepareResize' | 'resizePrepared' | 'resize';
  scrollHeight?: number;
  clientHeight?: number;
}

/** In pixels. No content may push the rest of the text out of reach. */
const LOWEST = 48;
const HIGHEST = 10000;
/** In milliseconds. A page may send thousands of messages in a moment. */
const PAUSE = 50;

/** Makes a frame as high as the content in it says. Nothing else that comes from there has any effect. */
export class FrameHeight {
  private readonly end = new AbortController();
  private width = 0;
  private height = 0;
  private change?: ReturnType<typeof setTimeout>;
  private readonly sizes = new ResizeObserver(([{ contentRect }]) => {
    if (contentRect.width !== this.width) {
      this.width = contentRect.width;
      this.ask();
    }
  });

  /**
   * Call it outside of Angular's zone: most messages change nothing.
   *
   * @param element Holds the frame.
   */
  constructor(
    private readonly element: HTMLElement,
    private readonly set: (height: number) => void,
  ) {
    addEventListener('message', (event) => this.hear(event), { signal: this.end.signal });
    this.sizes.observe(element);
  }

  destroy(): void {
    this.end.abort();
    clearTimeout(this.change);
    this.sizes.disconnect();
  }

  /** In another width the content has another height. */
  ask(): void {
    this.tell('resize');
  }

  private get frame(): HTMLIFrameElement | null {
    return this.element.querySelector('iframe');
  }

  private hear({ source, data }: MessageEvent<HeightMessage | undefined>): void {
    if (!source || source !== this.frame?.contentWindow || data?.context !== 'h5p') {
      return;
    }
    if (data.action === 'hello') {
      this.tell('hello');
    } else if (data.action === 'prepareResize' && data.scrollHeight !== this.frame.clientHeight) {
      this.tell('resizePrepared');
    } else if (data.action === 'resize' && Number.isFinite(data.scrollHeight)) {
      this.grow(Math.min(Math.max(data.scrollHeight!, LOWEST), HIGHEST));
    }
  }

  private grow(height: number): void {
    if (height !== this.height) {
      this.height = height;
      this.change ??= setTimeout(() => {
        this.change = undefined;
        this.set(this.height);
      }, PAUSE);
    }
  }

  private tell(action: HeightMessage['action']): void {
    // It holds no secret, and pages in a sandbox have no origin to name.
    this.frame?.contentWindow?.postMessage({ context: 'h5p', action } satisfies HeightMessage, '*');
  }
}
