import { Component, Input } from '@angular/core';

import { CoreIconComponent } from '@components/icon/icon';
import { CoreTranslatePipe } from '@pipes/translate';

import type { CoreQuestionInput } from '../../classes/question-input';

/** A box for an answer of one line, and whether the answer was right. */
@Component({
  selector: 'core-question-input',
  imports: [CoreIconComponent, CoreTranslatePipe],
  templateUrl: 'input.html',
})
export class CoreQuestionInputComponent {
  @Input({ required: true }) input!: CoreQuestionInput;
}
