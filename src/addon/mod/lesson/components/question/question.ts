import { Component, Input } from '@angular/core';
import { FormsModule } from '@angular/forms';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';

import type { AddonModLessonValues } from '../../classes/fields';
import type { AddonModLessonQuestion } from '../../providers/helper';
import type { AddonModLessonRecord } from '../../server';

/** The fields in which a question is answered. */
@Component({
  selector: 'addon-mod-lesson-question',
  imports: [CoreComponentsModule, CoreDirectivesModule, CorePipesModule, FormsModule],
  templateUrl: 'question.html',
  styleUrl: 'question.scss',
})
export class AddonModLessonQuestionComponent {
  @Input({ required: true }) question!: AddonModLessonQuestion;
  /** By the names of the fields. They change in place. */
  @Input({ required: true }) values!: AddonModLessonValues;
  @Input({ required: true }) lesson!: AddonModLessonRecord;
  @Input({ required: true }) component!: string;
  @Input({ required: true }) courseId!: number;
  /** What was answered is only shown. */
  @Input() isLocked = false;
}
