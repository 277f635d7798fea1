import {
  Component,
  type ElementRef,
  EventEmitter,
  Input,
  type OnChanges,
  type OnDestroy,
  Output,
  type SimpleChanges,
  ViewChild,
  inject,
} from '@angular/core';

import { type Flag, flag } from '@classes/flag';
import { CoreConstants } from '@core/constants';
import { CoreAutoFocusDirective } from '@directives/auto-focus';
import { CoreAutoRowsDirective } from '@directives/auto-rows';
import { CoreTranslatePipe } from '@pipes/translate';
import { CoreAppProvider } from '@providers/app';
import { CoreConfigProvider } from '@providers/config';
import { CoreEventsProvider } from '@providers/events';
import { CoreSitesProvider } from '@providers/sites';
import { CoreUtilsProvider } from '@providers/utils/utils';

import { CoreIconComponent } from '../icon/icon';

/** Where the user writes a message, at the foot of a conversation. */
@Component({
  selector: 'core-send-message-form',
  imports: [CoreAutoFocusDirective, CoreAutoRowsDirective, CoreIconComponent, CoreTranslatePipe],
  templateUrl: 'send-message-form.html',
  styleUrl: 'send-message-form.scss',
})
export class CoreSendMessageFormComponent implements OnChanges, OnDestroy {
  @Input() message?: string | null = '';
  /** Ready text. */
  @Input() placeholder?: string | null = '';
  @Input({ transform: flag }) showKeyboard: Flag = false;
  @Input({ transform: flag }) sendDisabled: Flag = false;
  @Output() readonly onSubmit = new EventEmitter<string>();
  /**
   * Emits the text in the field. A screen that binds it in both directions can put a text back that could not be sent.
   */
  @Output() readonly messageChange = new EventEmitter<string>();
  /** The field has another height. */
  @Output() readonly onResize = new EventEmitter<void>();

  @ViewChild(CoreAutoRowsDirective) rows?: CoreAutoRowsDirective;
  @ViewChild('field', { static: true }) field!: ElementRef<HTMLTextAreaElement>;

  text = '';
  sendOnEnter: boolean;

  private readonly app = inject(CoreAppProvider);
  private readonly utils = inject(CoreUtilsProvider);
  private readonly observer = inject(CoreEventsProvider).on(
    CoreEventsProvider.SEND_ON_ENTER_CHANGED,
    ({ sendOnEnter }) => (this.sendOnEnter = !!sendOnEnter),
    inject(CoreSitesProvider).getCurrentSiteId(),
  );

  constructor() {
    this.sendOnEnter = !this.app.hasScreenKeyboard();
    inject(CoreConfigProvider)
      .get(CoreConstants.SETTINGS_SEND_ON_ENTER, this.sendOnEnter)
      .then((value) => (this.sendOnEnter = this.utils.isTrueOrOne(value)))
      .catch(() => undefined);
  }

  get canSend(): boolean {
    return !this.sendDisabled && !!this.text.trim();
  }

  ngOnChanges({ message }: SimpleChanges): void {
    if (message) {
      this.setText(this.message ?? '');
    }
  }

  ngOnDestroy(): void {
    this.observer.off();
  }

  typed(text: string): void {
    this.text = text;
    this.messageChange.emit(text);
  }

  submitForm(event: Event): void {
    event.preventDefault();
    event.stopPropagation();

    if (this.canSend) {
      const { text } = this;
      if ((event as SubmitEvent).submitter === document.activeElement) {
        // Until there is another text the button is disabled, and who has pressed it with a key would type into nothing.
        this.field.nativeElement.focus();
      }
      this.setText('');
      this.messageChange.emit('');
      this.onSubmit.emit(text);
    }
  }

  /** @param modifier The key that was held with the enter key. */
  enterClicked(event: Event, modifier?: 'control' | 'meta'): void {
    const sends = modifier ? !this.app.isMobile() : this.sendOnEnter;
    const { isComposing, keyCode } = event as KeyboardEvent;

    // The enter key also ends the choice of a character in several languages. Safari says that by the code only.
    if (sends && !isComposing && keyCode !== 229) {
      this.submitForm(event);
    }
  }

  private setText(text: string): void {
    this.text = text;
    this.field.nativeElement.value = text;
    this.rows?.resize();
  }
}
