import { Component, Input } from '@angular/core';

import type { CoreCourseRecord } from '../../server';

/** One row of a list of courses that are not necessarily the user's own. */
@Component({
  selector: 'core-courses-course-list-item',
  template: `{{ course.displayname || course.fullname }}`,
})
export class CoreCoursesCourseListItemComponent {
  @Input({ required: true }) course!: CoreCourseRecord;
}
