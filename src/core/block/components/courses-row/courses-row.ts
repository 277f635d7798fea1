import { Component, EventEmitter, Input, Output } from '@angular/core';

import { CoreComponentsModule } from '@components/components.module';
import { CoreCoursesComponentsModule } from '@core/courses/components/components.module';
import type { CoreCoursesPrefetchData } from '@core/courses/providers/helper';
import type { CoreCourseRecord } from '@core/courses/server';
import { CorePipesModule } from '@pipes/pipes.module';

import { CoreBlockDownloadCoursesComponent } from '../download-courses/download-courses';

/** A block's title over one row of course cards that scrolls sideways. */
@Component({
  selector: 'core-block-courses-row',
  imports: [CoreBlockDownloadCoursesComponent, CoreComponentsModule, CoreCoursesComponentsModule, CorePipesModule],
  template: `<div class="core-block-header">
      <h2>{{ title | translate }}</h2>
      @if (prefetchCoursesData && courses.length > 1) {
        <core-block-download-courses [state]="prefetchCoursesData" (download)="download.emit()" />
      }
    </div>
    <core-loading [hideUntil]="loaded">
      @if (courses.length) {
        <div class="core-horizontal-scroll">
          @for (course of courses; track course.id) {
            <core-courses-course-progress [class]="cardClass" [course]="course" [showDownload]="showDownload" />
          }
        </div>
      } @else if (error) {
        <core-courses-load-error message="core.courses.errorloadcourses" [error]="error" (retry)="retry.emit()" />
      } @else {
        <core-empty-box image="assets/img/icons/courses.svg" [message]="emptyMessage | translate" />
      }
    </core-loading>`,
})
export class CoreBlockCoursesRowComponent {
  /** Translation keys. */
  @Input() title = '';
  @Input() emptyMessage = '';
  @Input() cardClass = '';
  @Input() loaded = false;
  /** The courses are not known, which is not the same as that there are none. */
  @Input() error?: unknown;
  @Input() courses: CoreCourseRecord[] = [];
  @Input() showDownload = false;
  /** Only given while the whole list may be downloaded. */
  @Input() prefetchCoursesData?: CoreCoursesPrefetchData;
  @Output() readonly download = new EventEmitter<void>();
  @Output() readonly retry = new EventEmitter<void>();
}
