import { Component, Input } from '@angular/core';

import type { CoreCourseModuleRecord } from '@core/course/server';
import { CoreUserComponentsModule } from '.@core/user/components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';

import type { AddonModWorkshopPerson } from '../../server';

/** What a teacher has said to an author or a reviewer. */
@Component({
  selector: 'addon-mod-workshop-feedback',
  imports: [CoreDirectivesModule, CorePipesModule, CoreUserComponentsModule],
  template: `<div class="core-card addon-mod_workshop-person">
    @if (by?.userid) {
      <span core-user-avatar [user]="by" [courseId]="courseId"></span>
    }
    <div>
      @if (by?.userfullname; as name) {
        <h2>{{ 'addon.mod_workshop.feedbackby' | translate: { $a: name } }}</h2>
      }
      <core-format-text contextLevel="module" [text]="text" [contextInstanceId]="module.id" [courseId]="courseId" />
    </div>
  </div>`,
  styleUrl: '../../workshop.scss',
})
export class AddonModWorkshopFeedbackComponent {
  @Input({ required: true }) text!: string;
  @Input() by?: AddonModWorkshopPerson;
  @Input({ required: true }) module!: CoreCourseModuleRecord;
  @Input({ required: true }) courseId!: number;
}
