/*
 * Draws four lines of the front page that differ only in when they show, their icon, their title
 * and the page they lead to. The abstract base holds the services and the tap handling, the
 * components fill in the fields, and one shared template reads them. Whether a line shows is asked
 * once, while its component is constructed, so a later change of the site's features reaches only
 * components created after it.
 */
import { Component, Directive, inject } from '@angular/core';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';

import { CoreComponentsModule } from '.@components/components.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreNavController } from '@providers/nav/nav-controller';

import { CoreSiteHomeProvider } from '../../providers/sitehome';

/**
 * While `show` is false nothing is rendered, not even an empty item. `title` holds a translation
 * key, not a text.
 */
const TEMPLATE = `@if (show) {
  <ion-item button detail (click)="open()">
    <core-icon slot="start" style="width: 40px" [name]="icon" />
    <ion-label class="ion-text-wrap"><h2>{{ title | translate }}</h2></ion-label>
  </ion-item>
}`;
const IMPORTS = [CoreComponentsModule, CorePipesModule, IonItem, IonLabel];

/** A line of the front page that leads to one of the course lists. */
@Directive()
abstract class LinkItem {
  /**
   * Fields of a base class are set before those of its subclasses, so the initialisers of `show`
   * can already use this one.
   */
  protected readonly siteHome = inject(CoreSiteHomeProvider);
  private readonly nav = inject(CoreNavController);

  abstract readonly show: boolean;
  abstract readonly icon: string;
  abstract readonly title: string;
  protected abstract readonly page: string;

  open(): void {
    void this.nav.push(this.page);
  }
}

@Component({ selector: 'core-sitehome-all-course-list', imports: IMPORTS, template: TEMPLATE })
export class CoreSiteHomeAllCourseListComponent extends LinkItem {
  readonly show = this.siteHome.isLinkOffered('all-course-list');
  readonly icon = 'fa-graduation-cap';
  readonly title = 'core.courses.availablecourses';
  protected readonly page = 'CoreCoursesAvailableCoursesPage';
}

@Component({ selector: 'core-sitehome-categories', imports: IMPORTS, template: TEMPLATE })
export class CoreSiteHomeCategoriesComponent extends LinkItem {
  readonly show = this.siteHome.isLinkOffered('categories');
  readonly icon = 'folder';
  readonly title = 'core.courses.categories';
  protected readonly page = 'CoreCoursesCategoriesPage';
}

@Component({ selector: 'core-sitehome-course-search', imports: IMPORTS, template: TEMPLATE })
export class CoreSiteHomeCourseSearchComponent extends LinkItem {
  /**
   * False where the site has disabled the search for courses.
   */
  readonly show = this.siteHome.isLinkOffered('course-search');
  readonly icon = 'search';
  readonly title = 'core.courses.searchcourses';
  protected readonly page = 'CoreCoursesSearchPage';
}

@Component({ selector: 'core-sitehome-enrolled-course-list', imports: IMPORTS, template: TEMPLATE })
export class CoreSiteHomeEnrolledCourseListComponent extends LinkItem {
  /**
   * The name has to match a case in `isLinkOffered`: an unknown one gives false and would hide the
   * line on every site.
   */
  readonly show = this.siteHome.isLinkOffered('enrolled-course-list');
  readonly icon = 'fa-graduation-cap';
  readonly title = 'core.courses.mycourses';
  protected readonly page = 'CoreCoursesMyCoursesPage';
}
