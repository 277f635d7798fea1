import { Component } from '@angular/core';

import { CoreBlockCoursesRowComponent } from '@core/block/components/courses-row/courses-row';
import { CoreBlockCoursesBaseComponent, newPrefetchData } from '@core/block/classes/courses-base-component';
import type { CoreCourseRecord } from '@core/courses/server';

/** The courses that the user has starred. */
@Component({
  selector: 'addon-block-starredcourses',
  imports: [CoreBlockCoursesRowComponent],
  template: `<core-block-courses-row
    title="addon.block_starredcourses.pluginname"
    emptyMessage="addon.block_starredcourses.nocourses"
    cardClass="core-block_starredcourses"
    [loaded]="loaded"
    [courses]="courses"
    [showDownload]="downloadCourseEnabled && downloadEnabled"
    [prefetchCoursesData]="downloadCoursesEnabled && downloadEnabled ? prefetchCoursesData : undefined"
    (download)="prefetchCourses()"
  />`,
})
export class AddonBlockStarredCoursesComponent extends CoreBlockCoursesBaseComponent {
  courses: CoreCourseRecord[] = [];
  readonly prefetchCoursesData = newPrefetchData();

  prefetchCourses(): void {
    void this.prefetch(this.courses, this.prefetchCoursesData);
  }

  protected override async fetchContent(): Promise<void> {
    this.courses = await this.coursesHelper.getUserCourses('favourite');
  }
}
