import { Directive, ElementRef, EventEmitter, type OnDestroy, type OnInit, Output, inject } from '@angular/core';

const DURATION = 500;
/** A finger never lies quite still. */
const TOLERANCE = 10;

/** Tells when an element is pressed and held. */
@Directive({ selector: '[longPress]' })
export class CoreLongPressDirective implements OnInit, OnDestroy {
  @Output() readonly longPress = new EventEmitter<PointerEvent>();

  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private timer?: ReturnType<typeof setTimeout>;
  private start?: PointerEvent;
  private fired = false;

  ngOnInit(): void {
    const cancel = (): void => this.cancel();
    this.element.addEventListener('pointerdown', (event) => {
      this.cancel();
      this.fired = false;
      if (event.isPrimary && event.button === 0) {
        this.start = event;
        this.timer = setTimeout(() => {
          this.fired = true;
          this.longPress.emit(event);
        }, DURATION);
      }
    });
    this.element.addEventListener('pointermove', ({ clientX, clientY }) => {
      if (this.start && Math.hypot(clientX - this.start.clientX, clientY - this.start.clientY) > TOLERANCE) {
        this.cancel();
      }
    });
    ['pointerup', 'pointercancel', 'pointerleave'].forEach((name) => this.element.addEventListener(name, cancel));
    // Letting go is no tap, and the system's own menu would cover what the press opened.
    this.element.addEventListener('click', (event) => this.swallow(event), true);
    this.element.addEventListener('contextmenu', (event) => this.swallow(event));
  }

  ngOnDestroy(): void {
    this.cancel();
  }

  private cancel(): void {
    clearTimeout(this.timer);
    this.start = undefined;
  }

  private swallow(event: Event): void {
    if (this.fired) {
      this.fired = event.type !== 'click';
      event.preventDefault();
      event.stopPropagation();
    }
  }
}
