import { Component, Input } from '@angular/core';

import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';

import type {
  AddonModLessonAnswerCell,
  AddonModLessonAnswerPage,
  AddonModLessonAnswerRow,
} from '../../providers/helper';
import type { AddonModLessonRecord } from '../../server';

/** One page of an attempt, with what its user has answered. Nothing on it can be changed. */
@Component({
  selector: 'addon-mod-lesson-answer-page',
  imports: [CoreDirectivesModule, CorePipesModule],
  templateUrl: 'answer-page.html',
  styleUrl: '../../lesson.scss',
})
export class AddonModLessonAnswerPageComponent {
  @Input({ required: true }) page!: AddonModLessonAnswerPage;
  @Input({ required: true }) lesson!: AddonModLessonRecord;
  @Input({ required: true }) component!: string;
  @Input({ required: true }) courseId!: number;

  protected cellOf([answer]: AddonModLessonAnswerRow): AddonModLessonAnswerCell {
    return typeof answer === 'string' ? {} : answer;
  }

  protected textOf([answer]: AddonModLessonAnswerRow): string {
    return typeof answer === 'string' ? answer : (answer.content ?? '');
  }
}
