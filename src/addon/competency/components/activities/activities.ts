/*
 * Lists the activities it is given as links, each with its icon when there is one and its name run
 * through the text formatter. It loads nothing itself, so whoever uses it has to fetch the modules
 * first. An empty list gives a translated sentence instead of a blank space.
 */
import { Component, Input } from '@angular/core';

import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';

import type { AddonCompetencyModuleRecord } from '../../server';

/** The activities in which a competency is learned. */
@Component({
  selector: 'addon-competency-activities',
  imports: [CoreDirectivesModule, CorePipesModule],
  template: `@for (module of modules; track module.id) {
      <a
        core-link
        capture="true"
        class="core-course-module-handler"
        [href]="module.url"
        [title]="module.name | corePlain"
      >
        @if (module.iconurl) {
          <img core-external-content alt="" [src]="module.iconurl" />
        }
        <core-format-text
          contextLevel="module"
          [text]="module.name"
          [contextInstanceId]="module.id"
          [courseId]="courseId"
        />
      </a>
    } @empty {
      {{ 'addon.competency.noactivities' | translate }}
    }`,
  styles: `
    a {
      display: flex !important;
      align-items: center;
      gap: var(--space-3);
      min-height: 44px;
    }
    core-format-text {
      text-align: -webkit-match-parent;
      text-align: match-parent;
    }
    img {
      flex: none;
      width: 24px;
      height: 24px;
      object-fit: contain;
    }
  `,
})
export class AddonCompetencyActivitiesComponent {
  /**
   * The rows are tracked by module id, so no id may come twice in one list.
   */
  @Input({ required: true }) modules!: AddonCompetencyModuleRecord[];
  /**
   * Only handed on to the text formatter, and the rows are built without it too.
   */
  @Input() courseId?: number;
}
