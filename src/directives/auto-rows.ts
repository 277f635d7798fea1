import { Directive, ElementRef, EventEmitter, type OnDestroy, Output, inject } from '@angular/core';

/** Makes a text area as high as its text. */
@Directive({ selector: '[core-auto-rows]', host: { '(input)': 'resize()', '(change)': 'resize()' } })
export class CoreAutoRowsDirective implements OnDestroy {
  @Output() readonly onResize = new EventEmitter<void>();

  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  /**
   * The width decides how many lines a text takes. There is none before the page is drawn, nor while others cover it, and
   * the letters may have another size when it comes back.
   */
  private readonly widths = new ResizeObserver(([{ contentRect }]) => {
    if (contentRect.width !== this.width) {
      this.width = contentRect.width;
      requestAnimationFrame(() => this.resize());
    }
  });
  private width = 0;

  constructor() {
    this.widths.observe(this.element);
  }

  ngOnDestroy(): void {
    this.widths.disconnect();
  }

  resize(): void {
    const area = this.element.matches('textarea') ? this.element : this.element.querySelector('textarea');
    if (!area?.offsetWidth) {
      return;
    }
    const before = area.style.height;
    const border = area.offsetHeight - area.clientHeight;
    area.style.height = 'auto';
    area.style.height = `${area.scrollHeight + border}px`;

    if (area.style.height !== before) {
      this.onResize.emit();
    }
  }
}
