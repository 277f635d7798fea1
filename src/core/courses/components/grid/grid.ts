import { NgTemplateOutlet } from '@angular/common';
import { Component, ContentChild, Input, type OnChanges, TemplateRef } from '@angular/core';

import type { CoreCourseRecord } from '../../server';
import { CoreCoursesCourseProgressComponent } from '../course-progress/course-progress';
import { CoreCoursesMoreBelowComponent } from '../more-below/more-below';

/** Cards made at first, which are about what a screen shows, and those that follow at a time. */
const FIRST = 9;
const STEP = 24;

/**
 * Any number of course cards, side by side where there is room. Cards are made as the user gets to them. A template
 * inside the element takes the place of the usual card; it gets the course.
 */
@Component({
  selector: 'core-courses-grid',
  imports: [CoreCoursesCourseProgressComponent, CoreCoursesMoreBelowComponent, NgTemplateOutlet],
  template: `<ul>
      @for (course of shownCourses; track course.id) {
        <li>
          @if (card) {
            <ng-container [ngTemplateOutlet]="card" [ngTemplateOutletContext]="{ $implicit: course }" />
          } @else {
            <core-courses-course-progress
              class="core-courseoverview"
              showAll="true"
              [course]="course"
              [showDownload]="showDownload"
            />
          }
        </li>
      }
    </ul>
    @if (shownCourses.length < courses.length) {
      <core-courses-more-below (reached)="showMore()" />
    }`,
  styleUrl: 'grid.scss',
})
export class CoreCoursesGridComponent implements OnChanges {
  @Input({ required: true }) courses!: CoreCourseRecord[];
  @Input() showDownload?: boolean;

  @ContentChild(TemplateRef) protected card?: TemplateRef<{ $implicit: CoreCourseRecord }>;

  protected shownCourses: CoreCourseRecord[] = [];
  private limit = FIRST;

  ngOnChanges(): void {
    // The list stays as long as it was, so that what the user looks at doesn't move away.
    this.limit = Math.max(FIRST, Math.min(this.limit, this.courses.length));
    this.shownCourses = this.courses.slice(0, this.limit);
  }

  protected showMore(): void {
    this.limit += STEP;
    this.shownCourses = this.courses.slice(0, this.limit);
  }
}
