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
import { CoreListLoader, type CoreListPart } from '@providers/loader/list-loader';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { CoreCoursesCourseListItemComponent } from '../../components/course-list-item/course-list-item';
import type { CoreCourseRecord } from '../../server';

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
  private readonly domUtils = inject(CoreDomUtilsProvider);

  /** Nothing until a search has brought something. */
  readonly courses = new CoreListLoader<CoreCourseRecord, CoreListPart<CoreCourseRecord>, { text: string }>({
    by: { text: '' },
    fetch: async ({ siteId, preSets, page, count, by }) => {
      const { courses, total } = await this.coursesProvider.search(by.text, page, siteId, preSets, count);

      return { items: courses, total, canLoadMore: (page + 1) * count < total };
    },
    id: ({ id }) => id,
    pageSize: CoreCoursesProvider.SEARCH_PER_PAGE,
    errorMessage: 'core.courses.errorsearching',
  });

  async search(text: string): Promise<void> {
    const loading = this.domUtils.showModalLoading('core.searching', true);
    await this.courses.choose({ text });
    loading.dismiss();
    if (this.courses.error) {
      this.domUtils.showErrorModalDefault(this.courses.error, this.courses.errorMessage, true);
    }
  }
}
