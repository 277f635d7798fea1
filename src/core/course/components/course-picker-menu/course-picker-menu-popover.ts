/*
 * Draws one radio button for each course it was opened with and closes itself as soon as one is
 * picked, handing the whole course record to the code that opened it.
 */
import { Component, inject } from '@angular/core';

import { CoreDirectivesModule } from '.@directives/directives.module';
import type { CoreCourseRecord } from '@core/courses/server';
import { CoreModalRef } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';

/** Lets the user choose one of several courses. It gives back the course. */
@Component({
  selector: 'core-course-picker-menu-popover',
  imports: [CoreDirectivesModule],
  template: `<div role="radiogroup">
    @for (course of courses; track course.id) {
      <label>
        <input
          type="radio"
          name="course"
          [value]="course.id"
          [checked]="courseId === '' + course.id"
          (change)="coursePicked($event, course)"
        />
        <core-format-text
          contextLevel="course"
          [text]="course.fullname"
          [contextInstanceId]="course.id"
          [courseId]="course.id"
        />
      </label>
    }
  </div>`,
  styles: `
    label {
      display: flex;
      align-items: center;
      gap: var(--space-3);
      min-height: 48px;
      padding: var(--space-2) var(--space-4);
      cursor: pointer;
    }
    input {
      flex: none;
      width: 20px;
      height: 20px;
      accent-color: var(--brand);
    }
  `,
})
export class CoreCoursePickerMenuPopoverComponent {
  private readonly params = inject(CoreNavParams);
  private readonly viewCtrl = inject(CoreModalRef);

  readonly courses: CoreCourseRecord[] = this.params.get('courses') ?? [];
  /**
   * Kept as text because the template compares it with the course id turned into text, so 5 and
   * '5' both match. Without the parameter it is an empty string, and no button starts out checked.
   */
  courseId = String(this.params.get('courseId') ?? '');

  coursePicked(_event: Event, course: CoreCourseRecord): void {
    // Set before closing, so that the checked button and this field agree while the popover is
    // still on the screen.
    this.courseId = String(course.id);
    void this.viewCtrl.dismiss(course);
  }
}
