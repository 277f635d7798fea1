/*
 * Offers the actions for one course in a popover and hands the choice back to whoever opened it.
 * It changes nothing itself. The course, its download state and the site's setting come in as
 * parameters, and the card that awaits the result carries the action out.
 */
import { Component, inject } from '@angular/core';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonSpinner } from '@ionic/angular/ion-spinner';

import { CoreComponentsModule } from '.@components/components.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import type { CoreCoursePrefetchData } from '@core/course/classes/course-download';
import { CoreModalRef } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';

import type { CoreCourseRecord } from '../../server';
import type { CoreCourseOptionsAction } from '../course-progress/course-progress';

/**
 * Merges the parameters of this popover into the shared interface, under the key by which it is
 * opened. A new parameter has to be added here and where the card opens the popover.
 */
declare module '@classes/pages' {
  interface CorePageParams {
    CoreCoursesCourseOptionsMenuComponent: {
      course: CoreCourseRecord;
      prefetch: CoreCoursePrefetchData;
      downloadCourseEnabled: boolean;
    };
  }
}

/** What the user can do with a course of the own list. It closes with the name of the chosen action. */
@Component({
  selector: 'core-courses-course-options-menu',
  imports: [CoreComponentsModule, CorePipesModule, IonItem, IonLabel, IonSpinner],
  templateUrl: 'course-options-menu.html',
})
export class CoreCoursesCourseOptionsMenuComponent {
  private readonly params = inject(CoreNavParams<'CoreCoursesCourseOptionsMenuComponent'>);
  private readonly popover = inject(CoreModalRef);

  readonly course: CoreCourseRecord = this.params.get('course');
  readonly prefetch: CoreCoursePrefetchData = this.params.get('prefetch');
  readonly downloadCourseEnabled: boolean = this.params.get('downloadCourseEnabled');

  /**
   * The name arrives as `data` in showCourseOptionsMenu of the card, whose switch has a case for
   * each of the five.
   */
  action(name: CoreCourseOptionsAction): void {
    void this.popover.dismiss(name);
  }
}
