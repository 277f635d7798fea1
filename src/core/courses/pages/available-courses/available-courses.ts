/*
 * Shows the site's courses in one list, leaving out the record that stands for the site home. The
 * loader holds the state: opening the page starts it, its fetch asks the courses provider and
 * filters the answer, and its invalidate names the stored answers that a new one has to replace.
 * The page itself keeps no second copy of the list.
 */
import { Component, type OnInit, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreCoursesProvider } from '@providers/courses';
import { CoreLoader } from '@providers/loader/loader';
import { CoreSitesProvider } from '@providers/sites';

import { CoreCoursesCourseListComponent } from '../../components/course-list/course-list';
import type { CoreCourseRecord } from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    CoreCoursesAvailableCoursesPage: {};
  }
}

/** Every course of the site that the user may know of. */
@Component({
  selector: 'page-core-courses-available-courses',
  imports: [
    CoreComponentsModule,
    CoreCoursesCourseListComponent,
    CoreDirectivesModule,
    CorePipesModule,
    IonContent,
    IonHeader,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'available-courses.html',
})
export class CoreCoursesAvailableCoursesPage implements OnInit {
  private readonly coursesProvider = inject(CoreCoursesProvider);
  private readonly siteHomeId = inject(CoreSitesProvider).getCurrentSiteHomeId();

  readonly courses = new CoreLoader<CoreCourseRecord[]>({
    fetch: async ({ siteId, preSets }) => {
      const courses = await this.coursesProvider.getCoursesByField('', '', siteId, preSets);

      // The site home has a course id of its own and would otherwise be listed: with home id 1,
      // the answers 1, 5 and 9 become 5 and 9.
      return courses.filter(({ id }) => id !== this.siteHomeId);
    },
    // Field and value have to match those of the fetch, or the stored answer to that request would
    // stay in place.
    invalidate: (siteId) =>
      Promise.all([
        this.coursesProvider.invalidateUserCourses(siteId),
        this.coursesProvider.invalidateCoursesByField('', '', siteId),
      ]),
    isEmpty: (courses) => !courses.length,
    errorMessage: 'core.courses.errorloadcourses',
  });

  ngOnInit(): void {
    void this.courses.load();
  }
}
