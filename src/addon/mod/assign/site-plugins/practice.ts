/*
 * Sets up a practice course with one assignment whose submission part and feedback part come from
 * site plugins. The two templates below are what the app receives from the plugin methods, and
 * they work with the record that the components hand over, such as edit, plugin and unsent. Field
 * names have to begin with the plugin type, or the app would not collect them.
 */
import { addPlugin } from '@core/siteplugins/practice/plugins';
import { inLanguages } from '@core/siteplugins/practice/texts';
import { definePractice } from '@site/practice';

import { addAssignment } from '../practice/assignments';

/**
 * An unsent address wins even when it is '', so a field that was emptied offline doesn't show the
 * site's address again. When reading, a part without an address draws nothing.
 */
const ADDRESS = `@if (edit) {
  <label class="core-label" for="weblink">{{ plugin.name }}</label>
  <input id="weblink" class="core-input" type="url" name="weblink_text" [value]="unsent.weblink_text ?? plugin.texts?.[0]?.text ?? ''" />
} @else if (plugin.texts?.[0]?.text; as address) {
  <div class="core-card">
    <h3 class="core-label" style="margin-top: 0">{{ plugin.name }}</h3>
    <a core-link [href]="address">{{ address }}</a>
  </div>
}`;

/**
 * Values of the fields are texts, so the plus sign turns '2' into 2 before it is compared with the
 * numbers of the loop. When reading, an unsent '0' still counts as given, being a text that isn't
 * empty. The hint with the site's value appears just when there is an unsent one beside it.
 */
const STARS = `@if (edit) {
  <label class="core-label" for="stars">{{ plugin.name }}</label>
  <select id="stars" class="core-input" name="stars_text">
    @for (count of [0, 1, 2, 3]; track count) {
      <option [value]="count" [selected]="count === +(unsent.stars_text ?? plugin.texts?.[0]?.text ?? 0)">{{ count }}</option>
    }
  </select>
} @else {
  <div class="core-card">
    <h3 class="core-label" style="margin-top: 0">{{ plugin.name }}</h3>
    <p>{{ 'plugin.stars.given' | translate: { $a: unsent.stars_text || plugin.texts?.[0]?.text || 0 } }}</p>
    @if (unsent.stars_text && plugin.texts?.[0]?.text; as onSite) {
      <p class="core-hint">{{ 'plugin.stars.onsite' | translate: { $a: onSite } }}</p>
    }
    @if (canEdit) {
      <button type="button" class="core-text-button" (click)="editFeedback()">{{ 'plugin.stars.give' | translate }}</button>
    }
  </div>
}`;

/** Something to hand in and something to give back that only this site has. */
export default definePractice({
  content(world) {
    const { id } = world.addCourse({ fullname: 'Pages on the web' });
    // The names here have to match the types of the plugins added below: weblink as a submission
    // part, stars as a feedback part next to the app's own comments.
    addAssignment(world, id, 1, 'Your own page', {
      plugins: { weblink: {} },
      feedback: ['comments', 'stars'],
    });

    addPlugin(world, {
      component: 'assignsubmission_weblink',
      addon: 'weblink',
      version: 1,
      lang: {},
      handlers: { submission: { delegate: 'AddonModAssignSubmissionDelegate', init: 'submission' } },
      methods: { submission: () => ({ templates: [{ html: ADDRESS }] }) },
    });
    // The template asks for these texts as plugin.stars.give and so on, so the addon name and the
    // keys must change together with it. They are given in English, German and Arabic.
    addPlugin(world, {
      component: 'assignfeedback_stars',
      addon: 'stars',
      version: 1,
      lang: inLanguages({
        give: ['Give stars', 'Sterne geben', 'امنح نجومًا'],
        given: ['Stars: {{$a}}', 'Sterne: {{$a}}', 'النجوم: {{$a}}'],
        onsite: ['On the site: {{$a}}', 'Auf der Lernplattform: {{$a}}', 'على الموقع: {{$a}}'],
      }),
      handlers: { feedback: { delegate: 'AddonModAssignFeedbackDelegate', init: 'feedback' } },
      methods: { feedback: () => ({ templates: [{ html: STARS }] }) },
    });
  },
});
