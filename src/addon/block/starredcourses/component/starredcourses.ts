import { Component } from '@angular/core';

import { CoreBlockCoursesRowComponent } from '@core/block/components/courses-row/courses-row';
import { CoreBlockCoursesBaseComponent } from '@core/block/classes/courses-base-component';
import { newPrefetchData } from '@core/courses/providers/helper';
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
    [error]="error"
    [courses]="courses"
    [showDownload]="downloadCourseEnabled && downloadEnabled"
    [prefetchCoursesData]="downloadCoursesEnabled && downloadEnabled ? prefetchCoursesData : undefined"
    (download)="prefetchCourses()"
    (retry)="load()"
  />`,
})
export class AddonBlockStarredCoursesComponent extends CoreBlockCoursesBaseComponent {
  courses: CoreCourseRecord[] = [];
  readonly prefetchCoursesData = newPrefetchData();

  prefetchCourses(): void {
    void this.coursesHelper.prefetchCourses(this.courses, this.prefetchCoursesData);
  }

  protected override showCourses(): void {
    this.courses = this.coursesHelper.sortCourses(this.coursesHelper.filterByGroup(this.userCourses, 'favourite'), 'fullname');
  }
}
