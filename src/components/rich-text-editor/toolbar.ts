import {
  type AfterViewInit,
  Component,
  type ElementRef,
  EventEmitter,
  Input,
  NgZone,
  type OnDestroy,
  Output,
  ViewChild,
  inject,
} from '@angular/core';

import { CoreTranslatePipe } from '@pipes/translate';

import { CoreIconComponent } from '../icon/icon';
import { FORMATS, type CoreTextFormat, type CoreTextStyles } from './formats';

/**
 * The buttons of the rich text editor. They are one stop of the tab key, within which the arrow keys lead from button to
 * button.
 */
@Component({
  selector: 'core-rich-text-toolbar',
  imports: [CoreIconComponent, CoreTranslatePipe],
  templateUrl: 'toolbar.html',
  styleUrl: 'toolbar.scss',
  host: {
    role: 'toolbar',
    '(keydown)': 'moveFocus($event)',
    '(mousedown)': 'stopBubble($event)',
  },
})
export class CoreRichTextToolbarComponent implements AfterViewInit, OnDestroy {
  /** Without it only the source is there, which has no formats. */
  @Input() rteEnabled = false;
  /** What applies where the cursor is. */
  @Input() toolbarStyles!: CoreTextStyles;
  @Input() isPhone = false;
  @Output() readonly applyFormat = new EventEmitter<CoreTextFormat>();
  @Output() readonly toggleEditor = new EventEmitter<void>();
  @Output() readonly hideToolbar = new EventEmitter<void>();

  @ViewChild('strip', { static: true }) strip!: ElementRef<HTMLElement>;

  toolbarArrows = false;
  toolbarPrevHidden = true;
  toolbarNextHidden = true;
  numToolbarButtons = 6;
  reachableButton = 0;

  readonly formats = FORMATS;

  private readonly zone = inject(NgZone);
  private readonly resizeObserver = new ResizeObserver(() => this.zone.run(() => this.measure()));

  ngAfterViewInit(): void {
    this.resizeObserver.observe(this.strip.nativeElement);
  }

  ngOnDestroy(): void {
    this.resizeObserver.disconnect();
  }

  toolbarPrev(): void {
    this.scroll(-1);
  }

  toolbarNext(): void {
    this.scroll(1);
  }

  updateArrows(): void {
    const { scrollLeft, scrollWidth, clientWidth } = this.strip.nativeElement;
    // Counted from the start of the line, which lies on the right in some languages.
    const position = Math.abs(scrollLeft);
    this.toolbarPrevHidden = position < 2;
    this.toolbarNextHidden = position > scrollWidth - clientWidth - 2;
  }

  /** Pressing a button must take neither the focus nor the selection from the text. */
  stopBubble(event: Event): void {
    event.preventDefault();
    event.stopPropagation();
  }

  moveFocus(event: KeyboardEvent): void {
    const buttons = Array.from(this.strip.nativeElement.querySelectorAll('button'));
    const enabled = buttons.filter(({ disabled }) => !disabled);
    const position = enabled.indexOf(event.target as HTMLButtonElement);
    const forward = this.isRtl() ? 'ArrowLeft' : 'ArrowRight';
    const targets: Record<string, number> = {
      ArrowLeft: position - 1,
      ArrowRight: position - 1,
      [forward]: position + 1,
      Home: 0,
      End: enabled.length - 1,
    };

    if (event.key in targets) {
      const button = enabled[(targets[event.key] + enabled.length) % enabled.length];
      event.preventDefault();
      this.reachableButton = buttons.indexOf(button);
      button.focus();
    }
  }

  /** Buttons grow with the user's text. */
  private get buttonWidth(): number {
    return (this.strip.nativeElement.firstElementChild as HTMLElement).offsetWidth;
  }

  private measure(): void {
    const { clientWidth, children } = this.strip.nativeElement;
    if (clientWidth) {
      this.numToolbarButtons = Math.floor(clientWidth / this.buttonWidth);
      this.toolbarArrows = this.numToolbarButtons < children.length;
      this.updateArrows();
    }
  }

  private scroll(direction: number): void {
    const left = (this.isRtl() ? -direction : direction) * Math.max(1, this.numToolbarButtons - 2) * this.buttonWidth;
    this.strip.nativeElement.scrollBy({ left, behavior: 'smooth' });
  }

  private isRtl(): boolean {
    return getComputedStyle(this.strip.nativeElement).direction === 'rtl';
  }
}
