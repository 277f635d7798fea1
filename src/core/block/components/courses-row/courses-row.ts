/*
 * Divides a block into a base class that holds the state and a component that draws it. A concrete
 * block extends the base, fills `courses` in `showCourses` and passes itself to the row as
 * `block`. The row reads courses, flags and loader straight from that object and calls back into
 * it for downloads, so it keeps no state of its own.
 */
import { Component, Directive, Input } from '@angular/core';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreCoursesComponentsModule } from '.@core/courses/components/components.module';
import { newPrefetchData } from '@core/courses/providers/helper';
import type { CoreCourseRecord } from '@core/courses/server';
import { CorePipesModule } from '.@pipes/pipes.module';

import { CoreBlockCoursesBaseComponent } from '../../classes/courses-base-component';
import { CoreBlockDownloadCoursesComponent } from '../download-courses/download-courses';

/** A block that shows some of the user's courses in a `core-block-courses-row`. */
@Directive()
export abstract class CoreBlockCoursesRowBaseComponent extends CoreBlockCoursesBaseComponent {
  /**
   * Empty until the subclass fills it; the row then shows its empty message inside `core-loaded`.
   */
  courses: CoreCourseRecord[] = [];
  /**
   * One object for the block's whole life: the helper receives it with the courses, and the row
   * hands the same one to the download control.
   */
  readonly prefetchCoursesData = newPrefetchData();

  prefetchCourses(): void {
    // Covers only the courses that this block shows, not all of the user's. With one course the
    // row offers no such button, though its card may still offer a download.
    void this.coursesHelper.prefetchCourses(this.courses, this.prefetchCoursesData);
  }
}

/** A block's title over one row of course cards that scrolls sideways. */
@Component({
  selector: 'core-block-courses-row',
  imports: [CoreBlockDownloadCoursesComponent, CoreComponentsModule, CoreCoursesComponentsModule, CorePipesModule],
  template: `<div class="core-block-header">
      <h2>{{ title | translate }}</h2>
      @if (block.downloadCoursesEnabled && block.downloadEnabled && block.courses.length > 1) {
        <core-block-download-courses [state]="block.prefetchCoursesData" (download)="block.prefetchCourses()" />
      }
    </div>
    <core-loaded inline [by]="block.content">
      @if (block.courses.length) {
        <div class="core-horizontal-scroll">
          @for (course of block.courses; track course.id) {
            <core-courses-course-progress
              [class]="cardClass"
              [course]="course"
              [showDownload]="block.downloadCourseEnabled && block.downloadEnabled"
            />
          }
        </div>
      } @else {
        <core-empty-box image="assets/img/icons/courses.svg" [message]="emptyMessage | translate" />
      }
    </core-loaded>`,
})
export class CoreBlockCoursesRowComponent {
  @Input({ required: true }) block!: CoreBlockCoursesRowBaseComponent;
  /** Translation keys. */
  @Input() title = '';
  @Input() emptyMessage = '';
  /**
   * Goes on every card, so that a block can style its cards differently from those of another.
   */
  @Input() cardClass = '';
}
