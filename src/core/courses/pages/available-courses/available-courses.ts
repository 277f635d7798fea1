import { Component, type OnInit, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import type { CoreSiteWSPreSets } from '@classes/site';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreSitesProvider } from '@providers/sites';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { CoreCoursesCourseListComponent } from '../../components/course-list/course-list';
import { CoreCoursesLoadErrorComponent } from '../../components/load-error/load-error';
import { CoreCoursesProvider } from '../../providers/courses';
import type { CoreCourseRecord } from '../../server';

/** Every course of the site that the user may know of. */
@Component({
  selector: 'page-core-courses-available-courses',
  imports: [
    CoreComponentsModule,
    CoreCoursesCourseListComponent,
    CoreCoursesLoadErrorComponent,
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
  courses: CoreCourseRecord[] = [];
  coursesLoaded = false;
  /** Nothing is known of the courses, which is not the same as that there are none. */
  loadError?: unknown;

  private readonly coursesProvider = inject(CoreCoursesProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly sites = inject(CoreSitesProvider);

  async ngOnInit(): Promise<void> {
    // What is stored shows at once, however slow the site is.
    await this.loadCourses({ acceptStale: true, onNewer: () => void this.loadCourses() });
    this.coursesLoaded = true;
  }

  async loadCourses(preSets: CoreSiteWSPreSets = {}): Promise<void> {
    const siteHomeId = this.sites.getCurrentSite()?.getSiteHomeId();
    try {
      const courses = await this.coursesProvider.getCoursesByField('', '', undefined, preSets);
      this.courses = courses.filter(({ id }) => id !== siteHomeId);
      this.loadError = undefined;
    } catch (error) {
      if (this.courses.length) {
        this.domUtils.showErrorModalDefault(error, 'core.courses.errorloadcourses', true);
      } else {
        this.loadError = error ?? true;
      }
    }
  }

  async refreshCourses(refresher: { complete(): void }): Promise<void> {
    await Promise.all([
      this.coursesProvider.invalidateUserCourses(),
      this.coursesProvider.invalidateCoursesByField(),
    ]).catch(() => undefined);
    await this.loadCourses();
    refresher.complete();
  }
}
