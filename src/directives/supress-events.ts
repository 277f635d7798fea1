import { Directive, ElementRef, EventEmitter, type OnInit, Output, inject } from '@angular/core';

/**
 * A tap that nothing around the element notices, and that leaves the keyboard open. The row of a file has an output of
 * the same name, which says more than that it was tapped.
 */
@Directive({ selector: '[onClick]:not(core-local-file)' })
export class CoreSupressEventsDirective implements OnInit {
  @Output() readonly onClick = new EventEmitter<Event>();

  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  ngOnInit(): void {
    // Pressing a button would take the focus, and with it the keyboard, from the field that is being edited.
    ['mousedown', 'pointerdown', 'touchstart'].forEach((name) =>
      this.element.addEventListener(name, (event) => {
        event.stopPropagation();
        if (name === 'mousedown') {
          event.preventDefault();
        }
      }),
    );
    this.element.addEventListener('click', (event) => {
      event.preventDefault();
      event.stopPropagation();
      this.onClick.emit(event);
    });
  }
}
