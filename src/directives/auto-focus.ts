import { Directive, ElementRef, Input, type OnDestroy, type OnInit, inject } from '@angular/core';

import { type Flag, flagOn } from '@classes/flag';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CorePageVisibility } from '@providers/nav/page-view';
import { isCovered } from '@providers/nav/screen-lock';

/** How long to wait for the page to arrive, in milliseconds. */
const ARRIVAL = 450;
const NEXT_TRY = 50;
const FIELDS = 'input:not([type="hidden"]), textarea, select, [contenteditable="true"]';

/** Moves the focus to a field, which also opens the keyboard, once the page has arrived. */
@Directive({ selector: '[core-auto-focus]' })
export class CoreAutoFocusDirective implements OnInit, OnDestroy {
  @Input({ alias: 'core-auto-focus', transform: flagOn }) coreAutoFocus: Flag = true;

  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  /** Emits when a page has arrived. A field that comes later, or in a modal page, hears nothing. */
  private readonly arrival = inject(CoreNavController, { optional: true })?.changes.subscribe(() => this.focus());
  private readonly page = inject(CorePageVisibility, { optional: true });
  private timer?: ReturnType<typeof setTimeout>;

  ngOnInit(): void {
    if (this.coreAutoFocus) {
      // What is typed before that would get lost.
      this.timer = setTimeout(() => this.focus(), this.page?.hasArrived ? 0 : ARRIVAL);
    } else {
      this.arrival?.unsubscribe();
    }
  }

  ngOnDestroy(): void {
    this.stop();
  }

  private focus(): void {
    this.stop();
    if (isCovered(this.element)) {
      return;
    }
    const focused = document.activeElement;
    // The user may have chosen another field already.
    if (!focused?.matches(FIELDS) || !this.element.closest('.ion-page')?.contains(focused)) {
      const field = this.element.matches(FIELDS) ? this.element : this.element.querySelector<HTMLElement>(FIELDS);
      // A list to choose from has its button inside, once it has built itself.
      const target = field ?? this.element.shadowRoot?.querySelector('button');
      // A form shows its fields once it knows what was written before, and a slow device a modal page after a while.
      if (target && getComputedStyle(target).visibility !== 'hidden' && !target.closest('.overlay-hidden')) {
        target.focus();
      } else {
        this.timer = setTimeout(() => this.focus(), NEXT_TRY);
      }
    }
  }

  private stop(): void {
    clearTimeout(this.timer);
    this.arrival?.unsubscribe();
  }
}
