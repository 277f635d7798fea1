import { Directive, inject } from '@angular/core';

import { CoreNavParams } from '@providers/nav/page-view';

import type { CoreCourseModuleRecord } from '../server';

/** The page around an activity's index component, which tells it the activity's name. */
@Directive()
export abstract class CoreCourseIndexPage {
  protected readonly navParams = inject(CoreNavParams);

  readonly module: CoreCourseModuleRecord = this.navParams.get('module') ?? ({} as CoreCourseModuleRecord);
  readonly courseId: number = this.navParams.get('courseId');
  title = this.module.name;

  updateData(instance: { name?: string }): void {
    this.title = instance?.name || this.title;
  }
}
