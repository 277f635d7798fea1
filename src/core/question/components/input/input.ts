import { Component, Input } from '@angular/core';

import { CoreIconComponent } from '@components/icon/icon';
import { CoreTranslatePipe } from '@pipes/translate';

import type { CoreQuestionInput } from '../../classes/question-input';
import { CoreQuestionTextComponent, type CoreQuestionTextOwner } from '../text/text';

/**
 * A box for an answer of one line, whether the answer was right, and what the site says to it. A box that stands in the
 * question's text isn't drawn again: a second field of its name would take its place.
 */
@Component({
  selector: 'core-question-input',
  imports: [CoreIconComponent, CoreQuestionTextComponent, CoreTranslatePipe],
  templateUrl: 'input.html',
})
export class CoreQuestionInputComponent {
  @Input({ required: true }) input!: CoreQuestionInput;
  @Input({ required: true }) of!: CoreQuestionTextOwner;
}
