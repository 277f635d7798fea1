import { Directive, inject } from '@angular/core';

import { CoreNavParams } from '@providers/nav/page-view';

import type { CoreCourseModuleRecord } from '../server';

/** What the page of an activity is opened with. */
export interface CoreCourseIndexPageParams {
  module: CoreCourseModuleRecord;
  courseId: number;
}

/** The page around an activity's index component, which tells it the activity's name. */
@Directive()
export abstract class CoreCourseIndexPage {
  protected readonly navParams = inject(CoreNavParams).data as CoreCourseIndexPageParams;

  readonly module: CoreCourseModuleRecord = this.navParams.module ?? ({} as CoreCourseModuleRecord);
  readonly courseId: number = this.navParams.courseId;
  title = this.module.name;

  updateData(instance: { name?: string }): void {
    this.title = instance?.name || this.title;
  }
}
