export interface CollapseOptions {
  /** In pixels, for letters of the normal size. */
  maxHeight: number;
  moreText: string;
  lessText: string;
  /** Shows the whole text elsewhere, in place of here. */
  openText?(): void;
}

/** Shows the beginning of a text that is too high, with a button for the rest. A text that fits shows as it is. */
export class CollapsibleText {
  readonly content = document.createElement('div');

  private readonly button = document.createElement('button');
  /** Pictures arrive late, and turning the device changes every height. */
  private readonly observer = new ResizeObserver(() => this.update());
  private expanded = false;

  constructor(
    private readonly host: HTMLElement,
    private readonly options: CollapseOptions,
  ) {
    this.content.className = 'core-text-content';
    this.button.type = 'button';
    this.button.className = 'core-text-more';
    this.button.hidden = true;
    this.button.addEventListener('click', (event) => {
      event.stopPropagation();
      if (options.openText) {
        options.openText();
      } else {
        this.expanded = !this.expanded;
        this.update();
      }
    });
    // The keyboard has reached what was hidden.
    this.content.addEventListener('focusin', ({ target }) => {
      const bottom = this.content.getBoundingClientRect().bottom;
      if (!this.expanded && (target as Element).getBoundingClientRect().bottom > bottom) {
        this.expanded = true;
        this.update();
      }
    });

    host.replaceChildren(this.content, this.button);
    this.observer.observe(this.content);
  }

  update(): void {
    const scale = parseFloat(getComputedStyle(document.documentElement).fontSize) / 16 || 1;
    const room = this.options.maxHeight * scale;
    const isHigh = this.content.scrollHeight > room;
    if (isHigh) {
      this.content.style.setProperty('--core-text-height', `${this.findLastLine(room) || room}px`);
    }
    this.host.classList.toggle('core-collapsed', isHigh && !this.expanded);
    this.button.hidden = !isHigh;
    this.button.textContent = this.expanded ? this.options.lessText : this.options.moreText;
    if (!this.options.openText) {
      this.button.setAttribute('aria-expanded', String(this.expanded));
    }
  }

  /** Where the last line ends that fits, so that none is cut through. */
  private findLastLine(room: number): number {
    const { top } = this.content.getBoundingClientRect();
    const texts = document.createTreeWalker(this.content, NodeFilter.SHOW_TEXT);
    const range = document.createRange();
    let end = 0;
    while (texts.nextNode()) {
      range.selectNodeContents(texts.currentNode);
      for (const line of range.getClientRects()) {
        if (line.bottom - top > room) {
          return end;
        }
        end = Math.max(end, line.bottom - top);
      }
    }

    return end;
  }

  destroy(): void {
    this.observer.disconnect();
    this.host.classList.remove('core-collapsed');
  }
}
