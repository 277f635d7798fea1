import { Directive, ElementRef, type OnDestroy, type OnInit, inject } from '@angular/core';

/**
 * Keeps room at the end of a page's content, so that its floating button never covers the last lines. A part of the page
 * may bring the button: it floats all the same.
 */
@Directive({ selector: '[core-fab]' })
export class CoreFabDirective implements OnInit, OnDestroy {
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private content?: Element | null;

  ngOnInit(): void {
    this.content = this.element.closest('ion-content');
    this.content?.classList.add('core-has-fab');
    if (this.content !== this.element.parentElement) {
      // Further inside it would scroll away.
      this.content?.append(this.element);
    }
  }

  ngOnDestroy(): void {
    this.content?.classList.remove('core-has-fab');
    this.element.remove();
  }
}
