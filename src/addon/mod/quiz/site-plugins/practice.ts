import { addQuestionType, attributes } from '@core/question/practice/questions';
import { addPlugin } from '@core/siteplugins/practice/plugins';
import { inLanguages } from '@core/siteplugins/practice/texts';
import { PracticeError, definePractice } from '@site/practice';

import { addQuiz } from '../practice/quizzes';

const SLIDER = `<core-format-text contextLevel="module" [text]="question.text" [contextInstanceId]="contextInstanceId" [courseId]="courseId" />
<p>
  <input
    type="range"
    min="0"
    max="100"
    step="5"
    [attr.name]="field.value ? field.name : null"
    [attr.aria-label]="'plugin.slider.value' | translate"
    [value]="field.value || 50"
    [disabled]="field.isDisabled"
    (input)="field.value = $any($event.target).value"
  />
  <output>{{ field.value || '–' }}</output>
</p>`;

/**
 * The site draws every question as a form; the script finds the field that its answer belongs to. A slider always stands
 * somewhere: without a name that is no answer yet.
 */
const SLIDER_SCRIPT = `
  const input = this.CoreDomUtilsProvider.convertToElement(this.question.html).querySelector('.answer input');
  this.field = { name: input.name, value: input.getAttribute('value'), isDisabled: input.hasAttribute('readonly') };
`;

const PLEDGE = `<h2 class="core-heading">{{ 'plugin.pledge.pluginname' | translate }}</h2>
<div [formGroup]="form">
  <label class="core-choice">
    <input type="checkbox" formControlName="pledge" /> {{ 'plugin.pledge.text' | translate }}
  </label>
</div>`;

const HELP = `<details class="core-padding">
  <summary>{{ 'plugin.helped.help' | translate }}</summary>
  <p>{{ 'plugin.helped.text' | translate: { $a: question.maxmark } }}</p>
</details>`;

/** A type of question, a behaviour and a rule that only this site has. */
export default definePractice({
  content(world) {
    addQuestionType('slider', {
      controls: ({ unit }, view) => {
        const input = attributes({
          name: view.name('answer'),
          value: view.response['answer'] ?? '',
          readonly: view.readOnly,
        });

        return `<div class="answer"><input ${input}> ${unit}</div>`;
      },
      grade: ({ right }, { answer }) => (Math.abs(Number(answer) - right) <= 5 ? 1 : 0),
    });
    const { id } = world.addCourse({ fullname: 'How much is it?' });
    addQuiz(world, id, 1, 'Estimates', {
      rules: ['quizaccess_pledge'],
      checkPreflight: ({ pledge }) => {
        if (!pledge || pledge === 'false') {
          throw new PracticeError('nopledge', 'Promise first that nobody helps you.');
        }
      },
      pages: [[{ type: 'slider', text: '<p>How much of a cell is water?</p>', right: 70, unit: '%' }]],
    });
    addQuiz(world, id, 1, 'Estimates with help', {
      preferredbehaviour: 'helped',
      pages: [[{ type: 'slider', text: '<p>How much of the earth is under water?</p>', right: 70, unit: '%' }]],
    });

    addPlugin(world, {
      component: 'qbehaviour_helped',
      addon: 'helped',
      version: 1,
      lang: inLanguages({
        help: ['Help', 'Hilfe', 'مساعدة'],
        text: [
          'Whoever is off by five still gets {{$a}}.',
          'Auch wer um fünf danebenliegt, bekommt {{$a}}.',
          'من أخطأ بخمسة يحصل أيضًا على {{$a}}.',
        ],
      }),
      handlers: { behaviour: { delegate: 'CoreQuestionBehaviourDelegate', init: 'behaviour' } },
      methods: { behaviour: () => ({ templates: [{ html: HELP }] }) },
    });
    addPlugin(world, {
      component: 'qtype_slider',
      addon: 'slider',
      version: 1,
      lang: inLanguages({ value: ['Your estimate', 'Ihre Schätzung', 'تقديرك'] }),
      handlers: { question: { delegate: 'CoreQuestionDelegate', init: 'question' } },
      methods: { question: () => ({ templates: [{ html: SLIDER }], javascript: SLIDER_SCRIPT }) },
    });
    addPlugin(world, {
      component: 'quizaccess_pledge',
      addon: 'pledge',
      version: 1,
      lang: inLanguages({
        pluginname: ['Your promise', 'Ihr Versprechen', 'وعدك'],
        text: ['Nobody helps me.', 'Niemand hilft mir.', 'لا أحد يساعدني.'],
      }),
      handlers: { rule: { delegate: 'AddonModQuizAccessRuleDelegate', init: 'rule' } },
      methods: {
        rule: () => ({
          templates: [{ html: PLEDGE }],
          javascript:
            "this.form.addControl('pledge', new this.FormControl(false, { nonNullable: true, validators: this.Validators.requiredTrue }));",
        }),
      },
    });
  },
});
