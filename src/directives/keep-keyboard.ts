import { Directive, ElementRef, Input, type OnDestroy, type OnInit, inject } from '@angular/core';

import { type Flag, flag } from '@classes/flag';

/** A tap on the button that follows this soon is what took the focus from the field. */
const CAUSED = 500;

/** Keeps the keyboard open when a button is tapped while a field has the focus. New screens use `onClick` instead. */
@Directive({ selector: '[core-keep-keyboard]' })
export class CoreKeepKeyboardDirective implements OnInit, OnDestroy {
  /** Finds the other one of the pair: the button of a field, or the field of a button. */
  @Input('core-keep-keyboard') selector = '';
  @Input({ transform: flag }) inButton: Flag = false;

  /** When the field last lost the focus, in milliseconds. */
  lastFocusOut = -Infinity;

  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly onFocusOut = (event: Event): void => {
    if (this.field?.contains(event.target as Node)) {
      this.lastFocusOut = performance.now();
    }
  };
  private readonly onClick = (event: Event): void => {
    if (this.button?.contains(event.target as Node) && performance.now() - this.lastFocusOut < CAUSED) {
      const field = this.field;
      (field?.matches('input, textarea') ? field : field?.querySelector<HTMLElement>('input, textarea'))?.focus();
    }
  };

  ngOnInit(): void {
    // The other one may come and go, so both are watched from above.
    document.addEventListener('focusout', this.onFocusOut);
    document.addEventListener('click', this.onClick);
  }

  ngOnDestroy(): void {
    document.removeEventListener('focusout', this.onFocusOut);
    document.removeEventListener('click', this.onClick);
  }

  private get field(): HTMLElement | null {
    return this.inButton ? this.other : this.element;
  }

  private get button(): HTMLElement | null {
    return this.inButton ? this.element : this.other;
  }

  private get other(): HTMLElement | null {
    return this.selector ? (this.element.closest('.ion-page') ?? document).querySelector(this.selector) : null;
  }
}
