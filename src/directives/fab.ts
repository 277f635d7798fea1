import { Directive, ElementRef, type OnDestroy, type OnInit, inject } from '@angular/core';

/** Keeps room at the end of a page's content, so that its floating button never covers the last lines. */
@Directive({ selector: '[core-fab]' })
export class CoreFabDirective implements OnInit, OnDestroy {
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private content?: Element | null;

  ngOnInit(): void {
    this.content = this.element.closest('ion-content');
    this.content?.classList.add('core-has-fab');
  }

  ngOnDestroy(): void {
    this.content?.classList.remove('core-has-fab');
  }
}
