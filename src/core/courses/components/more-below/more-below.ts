import { Component, ElementRef, EventEmitter, type OnDestroy, type OnInit, Output, inject } from '@angular/core';

/**
 * Stands at the end of the part of a long list that is shown, and asks for more before the user gets there. A list of
 * thousands opens as fast as one of twenty.
 */
@Component({
  selector: 'core-courses-more-below',
  template: '<div></div>',
  styles: `
    :host {
      display: block;
      position: relative;
    }
    div {
      position: absolute;
      inset-inline: 0;
      bottom: 0;
      height: 1600px;
      pointer-events: none;
      visibility: hidden;
    }
  `,
  host: { 'aria-hidden': 'true' },
})
export class CoreCoursesMoreBelowComponent implements OnInit, OnDestroy {
  @Output() readonly reached = new EventEmitter<void>();

  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly observer = new IntersectionObserver((entries) => {
    if (entries.some(({ isIntersecting }) => isIntersecting)) {
      this.reached.emit();
      // It tells of changes only, and what was added may have been too little to push this out of view.
      this.observe();
    }
  });

  ngOnInit(): void {
    this.observe();
  }

  ngOnDestroy(): void {
    this.observer.disconnect();
  }

  private observe(): void {
    this.observer.disconnect();
    this.observer.observe(this.element.firstElementChild!);
  }
}
