import { Component } from '@angular/core';

import { CoreBlockCoursesRowComponent } from '@core/block/components/courses-row/courses-row';
import { CoreBlockCoursesBaseComponent, newPrefetchData } from '@core/block/classes/courses-base-component';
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
    [courses]="courses"
    [showDownload]="downloadCourseEnabled && downloadEnabled"
    [prefetchCoursesData]="downloadCoursesEnabled && downloadEnabled ? prefetchCoursesData : undefined"
    (download)="prefetchCourses()"
  />`,
})
export class AddonBlockRecentlyAccessedCoursesComponent extends CoreBlockCoursesBaseComponent {
  courses: CoreCourseRecord[] = [];
  readonly prefetchCoursesData = newPrefetchData();

  prefetchCourses(): void {
    void this.prefetch(this.courses, this.prefetchCoursesData);
  }

  protected override async fetchContent(): Promise<void> {
    this.courses = (await this.coursesHelper.getUserCourses('all', 'lastaccess')).filter(({ lastaccess }) => lastaccess).slice(0, MOST_COURSES);
  }
}
