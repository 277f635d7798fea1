import { Component, EventEmitter, Input, Output } from '@angular/core';

import { CoreComponentsModule } from '.@components/components.module';
import { type Flag, flag } from '@classes/flag';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';

import { CoreUserAvatarComponent, type CoreUserAvatarRecord } from '../user-avatar/user-avatar';

/**
 * One row of a `core-talk`: what somebody has written or, with a `notice`, what has happened. Its buttons stand beside the
 * bubble and the rest below, but for what has `core-talk-above`.
 */
@Component({
  selector: 'core-talk-message',
  imports: [CoreComponentsModule, CoreDirectivesModule, CorePipesModule, CoreUserAvatarComponent],
  templateUrl: 'talk-message.html',
  host: {
    role: 'listitem',
    '[class.core-talk-mine]': 'isMine',
    '[class.core-talk-tail]': 'showTail',
    '[class.core-talk-waits]': 'state === "waits"',
    '[class.core-talk-refused]': 'state === "refused"',
    '[class.core-talk-found]': 'state === "found"',
  },
})
export class CoreTalkMessageComponent {
  /** In milliseconds. */
  @Input({ required: true }) time!: number;
  /** Shows the day above the message, for the first message of each day. */
  @Input({ transform: flag }) showDate: Flag = false;
  /** The user who wrote the message. */
  @Input() user?: CoreUserAvatarRecord | null;
  @Input() name?: string;
  /** Shows picture and name, where it isn't clear who has written. Otherwise only screen readers get the name. */
  @Input({ transform: flag }) showUserData: Flag = false;
  @Input({ transform: flag }) isMine: Flag = false;
  /** It is the writer's last message before somebody else's. */
  @Input({ transform: flag }) showTail: Flag = false;
  @Input({ transform: flag }) isSending: Flag = false;
  @Input() state?: 'waits' | 'refused' | 'found';
  /** Text of a site. */
  @Input() text?: string;
  @Input() contextLevel = 'system';
  @Input() contextInstanceId = 0;
  @Input() courseId?: number;

  /** Ready text, in place of a bubble: somebody has come, or calls. `text` follows it. */
  @Input() notice?: string;
  @Input() noticeIcon = '';
  /** The notice calls the user. */
  @Input({ transform: flag }) isForUser: Flag = false;

  /** A finger has rested on the bubble. */
  @Output() readonly pressed = new EventEmitter<void>();
}
