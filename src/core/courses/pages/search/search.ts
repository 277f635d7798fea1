import { Component, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonList } from '@ionic/angular/ion-list';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { CoreCoursesCourseListItemComponent } from '../../components/course-list-item/course-list-item';
import { CoreCoursesProvider } from '../../providers/courses';
import type { CoreCourseRecord } from '../../server';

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
  currentSearch = '';
  /** The next one to ask for. */
  page = 0;
  /** Missing until a search has brought something. */
  courses?: CoreCourseRecord[];
  total = 0;
  canLoadMore = false;
  loadMoreError = false;

  private readonly coursesProvider = inject(CoreCoursesProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  /** Grows with every search: what an older one still brings is dropped. */
  private searchId = 0;

  async search(text: string): Promise<void> {
    this.searchId++;
    this.currentSearch = text;
    this.courses = undefined;
    this.page = 0;

    const loading = this.domUtils.showModalLoading('core.searching', true);
    try {
      await this.searchCourses();
    } finally {
      loading.dismiss();
    }
  }

  async loadMoreResults(complete?: () => void): Promise<void> {
    await this.searchCourses();
    complete?.();
  }

  private async searchCourses(): Promise<void> {
    const { searchId } = this;
    this.loadMoreError = false;

    try {
      const { courses, total } = await this.coursesProvider.search(this.currentSearch, this.page);
      if (searchId !== this.searchId) {
        return;
      }
      const known = new Set((this.courses ?? []).map(({ id }) => id));
      // The matches may have moved between two pages.
      this.courses = [...(this.courses ?? []), ...courses.filter(({ id }) => !known.has(id))];
      this.total = total;
      this.page++;
      // A page without courses is the last one, whatever the site has counted.
      this.canLoadMore = this.courses.length < total && courses.length > 0;
    } catch (error) {
      if (searchId === this.searchId) {
        this.loadMoreError = true;
        this.domUtils.showErrorModalDefault(error, 'core.courses.errorsearching', true);
      }
    }
  }
}
