import { Component, Input, type OnChanges } from '@angular/core';
import { IonList } from '@ionic/angular/ion-list';

import type { CoreCourseRecord } from '../../server';
import { CoreCoursesCourseListItemComponent } from '../course-list-item/course-list-item';
import { CoreCoursesMoreBelowComponent } from '../more-below/more-below';

/** Rows made at a time: more than the largest screen shows. */
const STEP = 40;

/** Any number of courses as rows, which are made as the user gets to them. */
@Component({
  selector: 'core-courses-course-list',
  imports: [CoreCoursesCourseListItemComponent, CoreCoursesMoreBelowComponent, IonList],
  template: `<ion-list>
      @for (course of shownCourses; track course.id) {
        <core-courses-course-list-item [course]="course" />
      }
    </ion-list>
    @if (shownCourses.length < courses.length) {
      <core-courses-more-below (reached)="showMore()" />
    }`,
})
export class CoreCoursesCourseListComponent implements OnChanges {
  @Input({ required: true }) courses!: CoreCourseRecord[];

  protected shownCourses: CoreCourseRecord[] = [];
  private limit = STEP;

  ngOnChanges(): void {
    this.shownCourses = this.courses.slice(0, this.limit);
  }

  protected showMore(): void {
    this.limit += STEP;
    this.shownCourses = this.courses.slice(0, this.limit);
  }
}
