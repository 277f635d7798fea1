/*
 * Adds a course with its own format and five small plugins to a practice world: an activity, the
 * course format, two blocks and a profile field. Their templates get data in two ways: from the
 * otherdata of a method, or from members the surrounding component must offer, such as sections or
 * field. The activity also brings a script whose members its template calls.
 */
import { enterCourse, enterModule } from '@site/practice';
import type { PracticeWorld } from '@site/world';

import { inLanguages } from './texts';
import { addPlugin } from './plugins';

/**
 * done, isDone and toggle come from the script below, the rest from the sheet method. A step is
 * tracked and ticked by its text, so two equal texts in one sheet would be ticked together. The
 * picture appears with the first tick.
 */
const SHEET = `<div class="core-readable core-padding">
  <core-format-text [text]="otherData.task" contextLevel="module" [contextInstanceId]="args.cmid" [courseId]="args.courseid" />
  <ul style="margin: 0; padding: 0; list-style: none">
    @for (step of otherData.steps; track step) {
      <li><label class="core-choice"><input type="checkbox" [checked]="isDone(step)" (change)="toggle(step)" /> {{ step }}</label></li>
    }
  </ul>
  <p role="status">{{ 'plugin.labsheet.done' | translate: { $a: done.length } }}</p>
  @if (done.length) {
    <img core-external-content [src]="otherData.picture" [alt]="'plugin.labsheet.leaf' | translate" width="96" height="96" />
  }
</div>`;

const LEAF = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 24 24" width="96" height="96">
  <path fill="#5a9e6f" d="M4 20C2 8 10 2 21 3c1 11-5 19-17 17z" />
  <path fill="none" stroke="#fff" d="M2 22 15 9M8 16V9M11 13h6" />
</svg>`;

/** What the learner has ticked is there for as long as the sheet is open. */
const SHEET_SCRIPT = `
  this.done = [];
  this.isDone = (step) => this.done.includes(step);
  this.toggle = (step) => {
    this.done = this.isDone(step) ? this.done.filter((other) => other !== step) : [...this.done, step];
  };
  this.displaySize = false;
  this.ionViewCanLeave = async () =>
    !this.done.length || this.done.length === this.otherData.steps.length ||
    this.CoreDomUtilsProvider.showConfirm(this.CoreTranslateProvider.instant('plugin.labsheet.leave'));
`;

/**
 * sections, course, downloadEnabled and completionChanged must come from the component that shows
 * the template, as the method sends no data. The stop number is the position in the whole list,
 * skipped entries included: the section at position 2 is stop 2 even if the one at 0 isn't shown.
 */
const PATH = `<div class="core-readable path-course">
  @for (section of sections; track section.id) {
    @if (section.id > 0) {
      <p class="path-stop"><span class="core-chip">{{ 'plugin.path.stop' | translate: { $a: $index } }}</span></p>
      <core-course-section
        [showName]="true"
        [section]="section"
        [courseId]="course.id"
        [downloadEnabled]="!!downloadEnabled"
        (completionChanged)="completionChanged($event)"
      />
    }
  }
</div>`;

const WEATHER = `<div class="core-card core-padding">
  <h2 class="core-heading">{{ 'plugin.weather.pluginname' | translate }}</h2>
  <p>{{ 'plugin.weather.degrees' | translate: { $a: otherData.degrees } }}</p>
</div>`;

/**
 * field also comes from the surrounding component; the plugin sends nothing but the template.
 */
const HOUSE = `<ion-item>
  <ion-label><h2>{{ field.name }}</h2><p><span class="core-chip">{{ 'plugin.house.house' | translate: { $a: field.value } }}</span></p></ion-label>
</ion-item>`;

/** An activity, a course format, blocks and a profile field of the school's own. */
export function addPlaces(world: PracticeWorld): void {
  // The format path belongs to the plugin format_path below, whose method draws the course.
  const { id } = world.addCourse({
    fullname: 'A path through the forest',
    format: 'path',
    sections: ['General', 'The edge', 'The clearing'],
  });
  // The sheet method copies data into its otherdata, so task and steps are the names the template
  // reads. The script compares the number of steps with the number of ticks: with these two steps,
  // leaving asks for confirmation after one tick, but not after none or both.
  world.addModule(id, 1, {
    modname: 'labsheet',
    name: 'Which tree is it?',
    description: '<p>Take the sheet with you.</p>',
    data: { task: '<p>Find a tree that you <b>don’t</b> know.</p>', steps: ['Look at the bark', 'Draw a leaf'] },
  });
  // Not marked as public, unlike the stylesheet of the lab. The template loads it through
  // core-external-content.
  world.addFile('mod_labsheet/leaf.svg', LEAF, 'image/svg+xml');

  addPlugin(world, {
    component: 'mod_labsheet',
    addon: 'labsheet',
    version: 1,
    lang: inLanguages({
      pluginname: ['Lab sheet', 'Laborblatt', 'ورقة المختبر'],
      leaf: ['A leaf', 'Ein Blatt', 'ورقة شجر'],
      done: ['Steps done: {{$a}}', 'Erledigte Schritte: {{$a}}', 'الخطوات المنجزة: {{$a}}'],
      leave: ['Leave before you are through?', 'Vor dem Ende verlassen?', 'هل تريد المغادرة قبل أن تنتهي؟'],
    }),
    handlers: {
      sheet: {
        delegate: 'CoreCourseModuleDelegate',
        method: 'sheet',
        displaydata: { icon: 'leaf' },
        offlinefunctions: { sheet: {} },
      },
    },
    methods: {
      // The picture is added after the module's data and would replace a field of the same name
      // there.
      sheet: ({ cmid }, context) => ({
        templates: [{ html: SHEET }],
        javascript: SHEET_SCRIPT,
        otherdata: {
          ...enterModule(cmid, context).module.data,
          picture: context.site.fileUrl('mod_labsheet/leaf.svg'),
        },
      }),
    },
  });

  addPlugin(world, {
    component: 'format_path',
    addon: 'path',
    version: 1,
    lang: inLanguages({ stop: ['Stop {{$a}}', 'Station {{$a}}', 'المحطة {{$a}}'] }),
    handlers: { format: { delegate: 'CoreCourseFormatDelegate', method: 'course', displaysectionselector: false } },
    methods: {
      course: ({ courseid }, context) => {
        // The result isn't used. The call stands here so that an error from entering the course
        // ends the method before the template is returned.
        enterCourse(courseid, context);

        return { templates: [{ html: PATH }] };
      },
    },
  });

  // There is no init, so the helper provider loads this handler without a question to the site.
  // The degrees are fixed, and the English text becomes "17 °C".
  addPlugin(world, {
    component: 'block_weather',
    addon: 'weather',
    version: 1,
    lang: inLanguages({
      pluginname: ['Weather at school', 'Wetter an der Schule', 'الطقس في المدرسة'],
      degrees: ['{{$a}} °C', '{{$a}} °C', '{{$a}} °م'],
    }),
    handlers: { block: { delegate: 'CoreBlockDelegate', method: 'today' } },
    methods: { today: () => ({ templates: [{ html: WEATHER }], otherdata: { degrees: 17 } }) },
  });

  // The site draws it, and the application only has to know of it.
  addPlugin(world, {
    component: 'block_notice',
    addon: 'notice',
    version: 1,
    lang: inLanguages({ pluginname: ['Notice', 'Aushang', 'إعلان'] }),
    handlers: { block: { delegate: 'CoreBlockDelegate', displaydata: { type: 'prerendered' } } },
    methods: {},
  });

  // The template travels in the answer to init, and the handler names no method. The helper
  // provider thus fetches it while loading the handler and keeps it with the results of the
  // account.
  addPlugin(world, {
    component: 'local_house',
    addon: 'house',
    version: 1,
    lang: inLanguages({ house: ['House of {{$a}}', 'Haus {{$a}}', 'بيت {{$a}}'] }),
    handlers: {
      // The application has fields of this kind, too.
      field: { delegate: 'CoreUserProfileFieldDelegate', init: 'field', tarnelcomponent: 'profilefield_menu' },
    },
    methods: { field: () => ({ templates: [{ html: HOUSE }] }) },
  });
}
