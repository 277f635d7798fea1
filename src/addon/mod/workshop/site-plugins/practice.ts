import { addPlugin } from '@core/siteplugins/practice/plugins';
import { inLanguages } from '@core/siteplugins/practice/texts';
import { definePractice } from '@site/practice';

import { addWorkshop } from '../practice/courses';
import { STRATEGIES } from '../practice/strategies';

const FACES = `@for (criterion of assessment.form.fields; track $index; let place = $index) {
  <div class="core-card">
    <fieldset class="core-choices">
      <legend class="core-label">{{ criterion.dimtitle }}</legend>
      @for (face of ['sad', 'fine', 'happy']; track face; let grade = $index) {
        <label class="core-choice">
          <input
            type="radio"
            [attr.name]="'face_' + place"
            [disabled]="!edit"
            [checked]="+(selectedValues[place]?.face ?? -1) === grade"
            (change)="selectedValues[place].face = grade"
          />
          {{ 'plugin.faces.' + face | translate }}
        </label>
      }
    </fieldset>
  </div>
}`;

/** Reviewers choose a face for each criterion. */
export default definePractice({
  content(world) {
    STRATEGIES.set('faces', {
      describe: () => ({}),
      judge: (answers, index) => [0, 0.5, 1][Number(answers[`face_${index}`] ?? -1)],
    });
    const course = world.addCourse({ fullname: 'Drawings' });
    addWorkshop(
      course,
      world,
      'A face for each drawing',
      { phase: 3, strategy: 'faces', criteria: [{ title: 'Light' }, { title: 'Lines' }], feedback: 'no' },
      { works: { omar: { title: 'A cat', content: '<p>Asleep.</p>' } }, reviews: [['mina', 'omar']] },
    );

    addPlugin(world, {
      component: 'workshopform_faces',
      addon: 'faces',
      version: 1,
      lang: inLanguages({
        fine: ['Fine', 'Ganz gut', 'جيد'],
        happy: ['Wonderful', 'Wunderbar', 'رائع'],
        sad: ['Not yet', 'Noch nicht', 'ليس بعد'],
      }),
      handlers: { strategy: { delegate: 'AddonWorkshopAssessmentStrategyDelegate', init: 'strategy' } },
      methods: { strategy: () => ({ templates: [{ html: FACES }] }) },
    });
  },
});
