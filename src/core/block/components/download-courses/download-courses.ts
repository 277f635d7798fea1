/*
 * Draws the state it is given and reports a tap; the download itself is up to the parent. The
 * badge depends only on its own text, so it can stand beside the button as well as beside the
 * spinner.
 */
import { Component, EventEmitter, Input, Output } from '@angular/core';
import { IonSpinner } from '@ionic/angular/ion-spinner';

import { CoreComponentsModule } from '.@components/components.module';
import type { CoreCoursesPrefetchData } from '@core/courses/providers/helper';
import { CorePipesModule } from '.@pipes/pipes.module';

/** The control in a block's header that downloads every course of its list. */
@Component({
  selector: 'core-block-download-courses',
  imports: [CoreComponentsModule, CorePipesModule, IonSpinner],
  template: `@if (state?.badge) {
      <span class="core-chip core-info" role="status">{{ state!.badge }}</span>
    }
    @if (state?.icon && state!.icon !== 'spinner') {
      <button
        type="button"
        class="core-icon-button"
        [attr.aria-label]="'core.courses.downloadcourses' | translate"
        (click)="download.emit()"
      >
        <core-icon [name]="state!.icon" />
      </button>
    } @else {
      <ion-spinner name="crescent" [attr.aria-label]="'core.loading' | translate" />
    }`,
  styles: `
    :host {
      display: flex;
      align-items: center;
      gap: var(--space-2);
    }
  `,
})
export class CoreBlockDownloadCoursesComponent {
  /**
   * Without a state, or with an empty icon, the spinner shows just as for the icon 'spinner', and
   * there is nothing to tap meanwhile.
   */
  @Input() state?: CoreCoursesPrefetchData;
  @Output() readonly download = new EventEmitter<void>();
}
