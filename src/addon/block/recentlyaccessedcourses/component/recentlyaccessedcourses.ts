/*
 * Hands itself to the row component as `block`, and fills `courses` with up to ten of the user's
 * courses, the latest visit first.
 */
import { Component } from '@angular/core';

import {
  CoreBlockCoursesRowBaseComponent,
  CoreBlockCoursesRowComponent,
} from '@core/block/components/courses-row/courses-row';

const MOST_COURSES = 10;

/** The courses that the user has visited last. */
@Component({
  selector: 'addon-block-recentlyaccessedcourses',
  imports: [CoreBlockCoursesRowComponent],
  template: `<core-block-courses-row
    title="addon.block_recentlyaccessedcourses.pluginname"
    emptyMessage="addon.block_recentlyaccessedcourses.nocourses"
    cardClass="core-recentlyaccessedcourses"
    [block]="this"
  />`,
})
export class AddonBlockRecentlyAccessedCoursesComponent extends CoreBlockCoursesRowBaseComponent {
  protected override showCourses(): void {
    // Courses without a last access are dropped before the cut: of twelve courses with three
    // visited, three are shown.
    this.courses = this.coursesHelper
      .sortCourses(this.coursesHelper.filterByGroup(this.userCourses, 'all'), 'lastaccess')
      .filter(({ lastaccess }) => lastaccess)
      .slice(0, MOST_COURSES);
  }
}
