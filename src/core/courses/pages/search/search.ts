/*
 * Lets the user search courses by text and shows the hits page by page. The list loader keeps the
 * state: it passes the chosen text and the page wanted to its fetch function, which asks the
 * courses provider and says whether more can follow.
 */
import { Component, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonList } from '@ionic/angular/ion-list';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreCoursesProvider } from '@providers/courses';
import { CoreListLoader } from '@providers/loader/list-loader';

import { CoreCoursesCourseListItemComponent } from '../../components/course-list-item/course-list-item';

/**
 * Merged into the shared interface, so that the name of this page is known there, with no
 * parameters of its own.
 */
declare module '@classes/pages' {
  interface CorePageParams {
    CoreCoursesSearchPage: {};
  }
}

/** Searches all courses of the site. */
@Component({
  selector: 'page-core-courses-search',
  imports: [
    CoreComponentsModule,
    CoreCoursesCourseListItemComponent,
    CoreDirectivesModule,
    CorePipesModule,
    IonContent,
    IonHeader,
    IonList,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'search.html',
})
export class CoreCoursesSearchPage {
  private readonly coursesProvider = inject(CoreCoursesProvider);

  readonly courses = new CoreListLoader({
    choices: { text: '' },
    fetch: async ({ siteId, preSets, page, count, choices }) => {
      const { courses, total } = await this.coursesProvider.search(choices.text, page, siteId, preSets, count);

      // Pages count from 0. With 20 per page and 25 hits, page 0 gives 0 + 20 < 25, so more can be
      // loaded; page 1 gives 20 + 5, which is not below 25, and the list ends.
      return { items: courses, total, canLoadMore: page * count + courses.length < total };
    },
    id: ({ id }) => id,
    pageSize: CoreCoursesProvider.SEARCH_PER_PAGE,
    errorMessage: 'core.courses.errorsearching',
  });
}
