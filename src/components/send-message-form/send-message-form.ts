import { Component, EventEmitter, Input, Output } from '@angular/core';

import { type Flag, flag } from '@classes/flag';
import { CoreTranslatePipe } from '@pipes/translate';

import { CoreIconComponent } from '../icon/icon';

/** Where the user writes a message, at the foot of a conversation. */
@Component({
  selector: 'core-send-message-form',
  imports: [CoreIconComponent, CoreTranslatePipe],
  templateUrl: 'send-message-form.html',
  styleUrl: 'send-message-form.scss',
})
export class CoreSendMessageFormComponent {
  @Input() message?: string | null = '';
  /** Ready text. */
  @Input() placeholder?: string | null = '';
  @Input({ transform: flag }) showKeyboard: Flag = false;
  @Input({ transform: flag }) sendDisabled: Flag = false;
  @Output() readonly onSubmit = new EventEmitter<string>();
  /** The field has another height. */
  @Output() readonly onResize = new EventEmitter<void>();

  submitForm(event: Event): void {
    event.preventDefault();
    const text = this.message ?? '';

    if (text.trim() && !this.sendDisabled) {
      this.onSubmit.emit(text);
      this.message = '';
    }
  }
}
