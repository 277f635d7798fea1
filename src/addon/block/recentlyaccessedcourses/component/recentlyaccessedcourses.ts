import { Component } from '@angular/core';

import { CoreBlockCoursesRowComponent } from '@core/block/components/courses-row/courses-row';
import { CoreBlockCoursesBaseComponent } from '@core/block/classes/courses-base-component';
import { newPrefetchData } from '@core/courses/providers/helper';
import type { CoreCourseRecord } from '@core/courses/server';

const MOST_COURSES = 10;

/** The courses that the user has visited last. */
@Component({
  selector: 'addon-block-recentlyaccessedcourses',
  imports: [CoreBlockCoursesRowComponent],
  template: `<core-block-courses-row
    title="addon.block_recentlyaccessedcourses.pluginname"
    emptyMessage="addon.block_recentlyaccessedcourses.nocourses"
    cardClass="core-recentlyaccessedcourses"
    [loaded]="loaded"
    [error]="error"
    [courses]="courses"
    [showDownload]="downloadCourseEnabled && downloadEnabled"
    [prefetchCoursesData]="downloadCoursesEnabled && downloadEnabled ? prefetchCoursesData : undefined"
    (download)="prefetchCourses()"
    (retry)="load()"
  />`,
})
export class AddonBlockRecentlyAccessedCoursesComponent extends CoreBlockCoursesBaseComponent {
  courses: CoreCourseRecord[] = [];
  readonly prefetchCoursesData = newPrefetchData();

  prefetchCourses(): void {
    void this.coursesHelper.prefetchCourses(this.courses, this.prefetchCoursesData);
  }

  protected override showCourses(): void {
    this.courses = this.coursesHelper
      .sortCourses(this.coursesHelper.filterByGroup(this.userCourses, 'all'), 'lastaccess')
      .filter(({ lastaccess }) => lastaccess)
      .slice(0, MOST_COURSES);
  }
}
