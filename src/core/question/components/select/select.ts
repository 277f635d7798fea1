import { Component, Input } from '@angular/core';

import { CoreIconComponent } from '@components/icon/icon';
import { CoreTranslatePipe } from '@pipes/translate';

import type { CoreQuestionSelect } from '../../classes/question-select';

/** Lets the user choose an answer from a list, and shows whether it was right. */
@Component({
  selector: 'core-question-select',
  imports: [CoreIconComponent, CoreTranslatePipe],
  templateUrl: 'select.html',
})
export class CoreQuestionSelectComponent {
  @Input({ required: true }) select!: CoreQuestionSelect;
  /** Id of the element that names it, unless it has a label of its own. */
  @Input() labelledBy?: string;
  /** The site wants an answer here too. */
  @Input() isMissing = false;
}
