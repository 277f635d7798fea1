import { type AfterViewInit, Directive, ElementRef, EventEmitter, Output, inject } from '@angular/core';

/** Makes a text area as high as its text. */
@Directive({ selector: '[core-auto-rows]', host: { '(input)': 'resize()', '(change)': 'resize()' } })
export class CoreAutoRowsDirective implements AfterViewInit {
  @Output() readonly onResize = new EventEmitter<void>();

  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  ngAfterViewInit(): void {
    // The text of a form control arrives after the view.
    setTimeout(() => this.resize());
  }

  resize(): void {
    const area = this.element.matches('textarea') ? this.element : this.element.querySelector('textarea');
    if (!area?.isConnected) {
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
