import { Component, Input } from '@angular/core';

import { type Flag, flag } from '@classes/flag';
import { CoreDirectivesModule } from '.@directives/directives.module';

/** The description of an activity at the top of its screen, cut short until it is tapped. */
@Component({
  selector: 'core-course-module-description',
  imports: [CoreDirectivesModule],
  template: `@if (description) {
    <div class="core-card">
      <core-format-text
        fullOnClick="true"
        [text]="description"
        [component]="component"
        [componentId]="componentId"
        [maxHeight]="showFull ? 0 : 120"
        [contextLevel]="contextLevel"
        [contextInstanceId]="contextInstanceId"
        [courseId]="courseId"
      />
      @if (note) {
        <p class="core-card-note">{{ note }}</p>
      }
    </div>
  }`,
  styles: `
    /* What follows brings its own distance, since many activities have no description. */
    .core-card {
      margin-bottom: 0;
    }

    .core-card-note {
      margin: var(--space-2) 0 0;
      color: var(--ink-2);
      font-size: var(--text-s);
      text-align: end;
    }
  `,
})
export class CoreCourseModuleDescriptionComponent {
  @Input() description?: string;
  /** Ready text. */
  @Input() note?: string;
  @Input() component?: string;
  @Input() componentId?: number | string;
  @Input({ transform: flag }) showFull: Flag = false;
  @Input() contextLevel?: string;
  @Input() contextInstanceId?: number | string;
  @Input() courseId?: number | string;
}
