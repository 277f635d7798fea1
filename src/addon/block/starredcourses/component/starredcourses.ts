import { Component } from '@angular/core';

import {
  CoreBlockCoursesRowBaseComponent,
  CoreBlockCoursesRowComponent,
} from '@core/block/components/courses-row/courses-row';

/** The courses that the user has starred. */
@Component({
  selector: 'addon-block-starredcourses',
  imports: [CoreBlockCoursesRowComponent],
  template: `<core-block-courses-row
    title="addon.block_starredcourses.pluginname"
    emptyMessage="addon.block_starredcourses.nocourses"
    cardClass="core-block_starredcourses"
    [block]="this"
  />`,
})
export class AddonBlockStarredCoursesComponent extends CoreBlockCoursesRowBaseComponent {
  protected override showCourses(): void {
    this.courses = this.coursesHelper.sortCourses(
      this.coursesHelper.filterByGroup(this.userCourses, 'favourite'),
      'fullname',
    );
  }
}
