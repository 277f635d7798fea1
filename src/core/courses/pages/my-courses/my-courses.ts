/*
 * Shows the course list component as a page of its own and hands the step to the course search
 * over to the navigation controller; it holds no course data itself.
 */
import { Component, ViewChild, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreNavController } from '@providers/nav/nav-controller';

import { CoreCoursesMyCoursesComponent } from '../../components/my-courses/my-courses';

/** The user's courses as a page of their own. */
@Component({
  selector: 'page-core-courses-my-courses',
  imports: [
    CoreComponentsModule,
    CoreCoursesMyCoursesComponent,
    CoreDirectivesModule,
    CorePipesModule,
    IonContent,
    IonHeader,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'my-courses.html',
})
export class CoreCoursesMyCoursesPage {
  /**
   * Angular fills this in once the view has been created, so it is still undefined in the
   * constructor and has to be read with a check.
   */
  @ViewChild(CoreCoursesMyCoursesComponent) mcComponent?: CoreCoursesMyCoursesComponent;

  private readonly nav = inject(CoreNavController);

  openSearch(): void {
    void this.nav.push('CoreCoursesSearchPage');
  }
}
