import { Component, ViewChild, inject } from '@angular/core';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreCourseActivityIndexBaseComponent } from '@core/course/classes/activity-index';
import { CoreCourseComponentsModule } from '.@core/course/components/components.module';
import { CoreLoader } from '@providers/loader/loader';

import { AddonModAssignProvider } from '../../providers/assign';
import { AddonModAssignSyncProvider } from '../../providers/sync';
import type { AddonModAssignAssignRecord } from '../../server';
import { AddonModAssignSubmissionComponent } from '../submission/submission';

/** An assignment: what is to be done, and the user's own submission. */
@Component({
  selector: 'addon-mod-assign-index',
  imports: [AddonModAssignSubmissionComponent, CoreComponentsModule, CoreCourseComponentsModule],
  templateUrl: 'index.html',
})
export class AddonModAssignIndexComponent extends CoreCourseActivityIndexBaseComponent<AddonModAssignAssignRecord> {
  @ViewChild(AddonModAssignSubmissionComponent) private submission?: AddonModAssignSubmissionComponent;

  readonly component = AddonModAssignProvider.COMPONENT;
  assign?: AddonModAssignAssignRecord;

  protected override readonly sync = inject(AddonModAssignSyncProvider);
  private readonly assignments = inject(AddonModAssignProvider);

  readonly content = new CoreLoader<AddonModAssignAssignRecord>({
    fetch: ({ siteId, preSets }) => this.assignments.getAssignment(this.courseId, this.module.id, siteId, preSets),
    invalidate: (siteId) => this.assignments.invalidateAssignments(this.courseId, siteId),
    show: (assign) => {
      this.assign = assign;
      this.description = assign.intro || this.description;
      this.dataRetrieved.emit(assign);
    },
    errorMessage: 'core.course.erroropenmodule',
  });

  get canViewAllSubmissions(): boolean {
    return !!this.assign?.canviewallsubmissions;
  }

  get canViewOwnSubmission(): boolean {
    return !!this.assign?.canviewownsubmission;
  }

  /** The text viewer lists the attachments, too. */
  override get showsExpandDescription(): boolean {
    return !!this.assign && (!!this.description || !!this.assign.introattachments?.length);
  }

  override expandDescription(): void {
    this.textUtils.expandText(
      this.translate.instant('core.description'),
      this.description,
      this.component,
      this.module.id,
      this.assign?.introattachments,
      true,
      'module',
      this.module.id,
      this.courseId,
    );
  }

  protected override async refresh(sync: boolean): Promise<void> {
    await Promise.all([super.refresh(sync), this.submission?.content.refresh()]);
  }

  protected override getSyncId(): number {
    return this.assign?.id ?? this.module.instance!;
  }
}
