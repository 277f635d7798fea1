import { Component, Input } from '@angular/core';

import type { CoreCourseRecord } from '../../server';

/** The card of one of the user's courses. What stands inside its element is shown inside the card. */
@Component({
  selector: 'core-courses-course-progress',
  template: `<h3>{{ course.displayname || course.fullname }}</h3>
    <ng-content />`,
})
export class CoreCoursesCourseProgressComponent {
  @Input({ required: true }) course!: CoreCourseRecord;
  /** Asks for the full card; the text "true" means set. */
  @Input() showAll?: boolean | string;
  /** The screen wants download controls on its cards. */
  @Input() showDownload?: boolean;
}
