import { Component, type OnInit, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import type { CoreSiteWSPreSets } from '@classes/site';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { CoreCoursesCourseListComponent } from '../../components/course-list/course-list';
import { CoreCoursesLoadErrorComponent } from '../../components/load-error/load-error';
import { CoreCoursesProvider } from '../../providers/courses';
import type { CoreCourseCategoryRecord, CoreCourseRecord } from '../../server';

/** One category of the site's courses, with the way to those below it. */
@Component({
  selector: 'page-core-courses-categories',
  imports: [
    CoreComponentsModule,
    CoreCoursesCourseListComponent,
    CoreCoursesLoadErrorComponent,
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
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly nav = inject(CoreNavController);

  readonly categoryId: number = Number(inject(CoreNavParams).get('categoryId')) || 0;
  title = inject(CoreTranslateProvider).instant('core.courses.categories');
  currentCategory?: CoreCourseCategoryRecord;
  categories: CoreCourseCategoryRecord[] = [];
  courses: CoreCourseRecord[] = [];
  categoriesLoaded = false;
  searchEnabled = false;
  /** Nothing is known of the category, which is not the same as that it is empty. */
  loadError?: unknown;

  private opening = false;

  get isEmpty(): boolean {
    return !this.categories.length && !this.courses.length;
  }

  async ngOnInit(): Promise<void> {
    // What is stored shows at once, however slow the site is.
    await this.fetchCategories({ acceptStale: true, onNewer: () => void this.fetchCategories() });
    this.categoriesLoaded = true;
  }

  async fetchCategories(preSets: CoreSiteWSPreSets = {}): Promise<void> {
    const { categoryId } = this;
    this.searchEnabled = !this.coursesProvider.isSearchCoursesDisabledInSite();

    try {
      const [categories, courses] = await Promise.all([
        this.coursesProvider.getCategories(categoryId, false, undefined, preSets),
        // Courses always lie in a category.
        categoryId ? this.coursesProvider.getCoursesByField('category', categoryId, undefined, preSets) : [],
      ]);
      this.currentCategory = categories.find(({ id }) => id === categoryId);
      this.categories = categories.filter(({ id }) => id !== categoryId);
      this.courses = courses;
      this.loadError = undefined;
    } catch (error) {
      if (this.isEmpty) {
        this.loadError = error ?? true;
      } else {
        this.domUtils.showErrorModalDefault(error, 'core.courses.errorloadcategories', true);
      }
    }
  }

  async refreshCategories(refresher: { complete(): void }): Promise<void> {
    await Promise.all([
      this.coursesProvider.invalidateUserCourses(),
      this.coursesProvider.invalidateCategories(),
      this.coursesProvider.invalidateCoursesByField('category', this.categoryId),
    ]).catch(() => undefined);
    await this.fetchCategories();
    refresher.complete();
  }

  async openCategory(categoryId: number): Promise<void> {
    if (!this.opening) {
      this.opening = true;
      await this.nav.push('CoreCoursesCategoriesPage', { categoryId }).finally(() => (this.opening = false));
    }
  }
}
