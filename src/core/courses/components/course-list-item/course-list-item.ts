/*
 * Shows one course as a row and leads a tap either into the course or to its preview page. Each
 * change of the input asks whether the user is enrolled, and the answer goes onto the course
 * record itself, together with marks for the ways to enrol. A tap asks again and overwrites the
 * first answer, so the record that travels on carries the newer one.
 */
import { Component, Input, type OnChanges, inject } from '@angular/core';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreCourseFormatDelegate } from '@core/course/providers/format-delegate';
import { CoreCoursesProvider } from '@providers/courses';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavigatorProvider } from '@providers/nav/navigator';

import type { CoreCourseEnrolmentMark, CoreCourseRecord } from '../../server';

/**
 * A method that has no entry here gets no mark.
 */
const MARKS: Record<string, CoreCourseEnrolmentMark> = {
  self: { name: 'core.courses.selfenrolment', icon: 'fa-sign-in' },
  guest: { name: 'core.courses.allowguests', icon: 'fa-unlock' },
  paypal: { name: 'core.courses.paypalaccepted', icon: 'card' },
};

/** One row of a list of courses that are not necessarily the user's own. */
@Component({
  selector: 'core-courses-course-list-item',
  imports: [CoreComponentsModule, CoreDirectivesModule, CorePipesModule, IonItem, IonLabel],
  templateUrl: 'course-list-item.html',
  styleUrl: 'course-list-item.scss',
})
export class CoreCoursesCourseListItemComponent implements OnChanges {
  @Input({ required: true }) course!: CoreCourseRecord;

  private readonly courses = inject(CoreCoursesProvider);
  private readonly formats = inject(CoreCourseFormatDelegate);
  /**
   * Null where no nav controller is around the row; openCourse then takes the inner stack of the
   * root.
   */
  private readonly nav = inject(CoreNavController, { optional: true });
  private readonly navigator = inject(CoreNavigatorProvider);
  private opening = false;

  async ngOnChanges(): Promise<void> {
    const { course } = this;
    // Without an answer the row leads to the preview, which finds out for itself.
    course.isEnrolled = await this.courses.isUserEnrolled(course.id).catch(() => false);
    // The methods `manual` and `self` give `[undefined, MARKS.self]`, and the filter leaves the
    // one mark.
    course.enrollment = course.isEnrolled
      ? []
      : (course.enrolmentmethods ?? []).map((type) => MARKS[type]).filter((mark) => mark);
  }

  async openCourse(course: CoreCourseRecord): Promise<void> {
    // Without this a double tap could push two pages, since the answer about the enrolment takes
    // time.
    if (this.opening) {
      return;
    }
    this.opening = true;
    const nav = this.nav ?? this.navigator.getRoot().getInnerStack();
    try {
      // The user may have enrolled since the row was made.
      course.isEnrolled = await this.courses.isUserEnrolled(course.id).catch(() => course.isEnrolled);
      await (course.isEnrolled
        ? this.formats.openCourse(nav, course)
        : nav.push('CoreCoursesCoursePreviewPage', { course }));
    } finally {
      this.opening = false;
    }
  }
}
