import { Component, EventEmitter, Input, Output } from '@angular/core';

import { CoreComponentsModule } from '@components/components.module';
import { CoreCoursesComponentsModule } from '@core/courses/components/components.module';
import type { CoreCourseRecord } from '@core/courses/server';
import { CorePipesModule } from '@pipes/pipes.module';

import type { CoreBlockPrefetchData } from '../../classes/courses-base-component';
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
      @if (!courses.length) {
        <core-empty-box image="assets/img/icons/courses.svg" [message]="emptyMessage | translate" />
      }
      <div class="core-horizontal-scroll">
        @for (course of courses; track course.id) {
          <core-courses-course-progress [class]="cardClass" [course]="course" [showDownload]="showDownload" />
        }
      </div>
    </core-loading>`,
})
export class CoreBlockCoursesRowComponent {
  /** Translation keys. */
  @Input() title = '';
  @Input() emptyMessage = '';
  @Input() cardClass = '';
  @Input() loaded = false;
  @Input() courses: CoreCourseRecord[] = [];
  @Input() showDownload = false;
  /** Only given while the whole list may be downloaded. */
  @Input() prefetchCoursesData?: CoreBlockPrefetchData;
  @Output() readonly download = new EventEmitter<void>();
}
