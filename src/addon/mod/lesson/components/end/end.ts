import { Component, Input } from '@angular/core';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';

import type { AddonModLessonEolData } from '../../providers/helper';
import type { AddonModLessonRecord } from '../../server';

/** What is to be said when an attempt is over, in this order. */
const LINES = [
  'closed',
  'notenoughtimespent',
  'numberofpagesviewed',
  'youshouldview',
  'numberofcorrectanswers',
  'displayscorewithessays',
  'displayscorewithoutessays',
  'yourcurrentgradeisoutof',
  'eolstudentoutoftimenoanswers',
  'welldone',
] as const;

/** Says how an attempt has ended. */
@Component({
  selector: 'addon-mod-lesson-end',
  imports: [CoreComponentsModule, CoreDirectivesModule, CorePipesModule],
  templateUrl: 'end.html',
  styleUrl: '../../lesson.scss',
})
export class AddonModLessonEndComponent {
  @Input({ required: true }) eolData!: AddonModLessonEolData;
  @Input({ required: true }) lesson!: AddonModLessonRecord;

  protected get lines(): { name: string; message: string }[] {
    return LINES.filter(
      (name) => this.eolData[name] && !(name === 'displayscorewithoutessays' && this.eolData.displayscorewithessays),
    ).map((name) => ({ name, message: this.eolData[name]!.message ?? '' }));
  }
}
