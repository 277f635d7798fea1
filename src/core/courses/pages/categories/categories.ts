/*
 * Shows one category of courses, or the top when no category is given, and leads down the tree by
 * pushing another instance of the same page with the chosen id. The id is fixed when the page is
 * created, and both the fetch and the invalidation work with it. The loader's value joins two
 * answers, the categories and the courses, so the template gets them together.
 */
import { Component, type OnInit, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreCoursesProvider } from '@providers/courses';
import { type CoreLoad, CoreLoader } from '@providers/loader/loader';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreTranslateProvider } from '@providers/translate';

import { CoreCoursesCourseListComponent } from '../../components/course-list/course-list';
import type { CoreCourseCategoryRecord, CoreCourseRecord } from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    CoreCoursesCategoriesPage: { categoryId?: number };
  }
}

interface CategoryContent {
  /** Missing at the top. */
  category?: CoreCourseCategoryRecord;
  categories: CoreCourseCategoryRecord[];
  courses: CoreCourseRecord[];
}

/** One category of the site's courses, with the way to those below it. */
@Component({
  selector: 'page-core-courses-categories',
  imports: [
    CoreComponentsModule,
    CoreCoursesCourseListComponent,
    CoreDirectivesModule,
    CorePipesModule,
    IonContent,
    IonHeader,
    IonItem,
    IonLabel,
    IonList,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'categories.html',
})
export class CoreCoursesCategoriesPage implements OnInit {
  private readonly coursesProvider = inject(CoreCoursesProvider);
  private readonly nav = inject(CoreNavController);

  /**
   * What isn't a usable number becomes 0, which stands for the top: a missing parameter gives NaN
   * and then 0, while '12' gives 12.
   */
  readonly categoryId: number = Number(inject(CoreNavParams<'CoreCoursesCategoriesPage'>).get('categoryId')) || 0;
  readonly title = inject(CoreTranslateProvider).instant('core.courses.categories');
  readonly searchEnabled = !this.coursesProvider.isSearchCoursesDisabledInSite();

  readonly content = new CoreLoader<CategoryContent>({
    fetch: (load) => this.fetchContent(load),
    invalidate: (siteId) =>
      Promise.all([
        this.coursesProvider.invalidateUserCourses(siteId),
        this.coursesProvider.invalidateCategories(siteId),
        this.coursesProvider.invalidateCoursesByField('category', this.categoryId, siteId),
      ]),
    errorMessage: 'core.courses.errorloadcategories',
  });

  private opening = false;

  ngOnInit(): void {
    void this.content.load();
  }

  async openCategory(categoryId: number): Promise<void> {
    // A second tap while the push is under way would put the same page on the stack twice. The
    // flag is cleared in finally, so that a failed push doesn't block later taps.
    if (!this.opening) {
      this.opening = true;
      await this.nav.push('CoreCoursesCategoriesPage', { categoryId }).finally(() => (this.opening = false));
    }
  }

  private async fetchContent({ siteId, preSets }: CoreLoad): Promise<CategoryContent> {
    const { categoryId } = this;
    // Both requests run side by side, and the failure of either fails the whole load. At the top
    // an empty list takes the place of the second request.
    const [categories, courses] = await Promise.all([
      this.coursesProvider.getCategories(categoryId, false, siteId, preSets),
      // Courses always lie in a category.
      categoryId ? this.coursesProvider.getCoursesByField('category', categoryId, siteId, preSets) : [],
    ]);

    // The answer may hold the category itself among those below it. For id 4 and an answer of 4, 6
    // and 7, the category is 4 and the list keeps 6 and 7. At the top nothing has the id 0, so the
    // category stays undefined and the whole answer is listed.
    return {
      category: categories.find(({ id }) => id === categoryId),
      categories: categories.filter(({ id }) => id !== categoryId),
      courses,
    };
  }
}
