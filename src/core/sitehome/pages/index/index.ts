/*
 * Wraps the front page component in a page and, while being constructed, looks at the navigation
 * parameters for an activity. If there is one, the course helper opens it with the page's
 * navigation controller and the id of the site home as its course.
 */
import { Component, ViewChild, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreCourseHelperProvider } from '@core/course/providers/helper';
import type { CoreCourseModuleRecord } from '@core/course/server';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreSitesProvider } from '@providers/sites';

import { CoreSiteHomeIndexComponent } from '../../components/index/index';

/** The site's front page on a page of its own, with one of its activities opened over it where one was asked for. */
@Component({
  selector: 'page-core-sitehome-index',
  imports: [
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    CoreSiteHomeIndexComponent,
    IonContent,
    IonHeader,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'index.html',
})
export class CoreSiteHomeIndexPage {
  /**
   * Angular sets this once the view exists, so it is still undefined in the constructor.
   */
  @ViewChild(CoreSiteHomeIndexComponent) siteHomeComponent?: CoreSiteHomeIndexComponent;

  constructor() {
    const params = inject(CoreNavParams);
    const module = params.get<CoreCourseModuleRecord | undefined>('module');

    // `modParams` counts only together with `module`: `{ modParams: { page: 2 } }` alone opens
    // nothing. The calls of `inject` have to stay synchronous here, because they work only while
    // the constructor runs.
    if (module) {
      void inject(CoreCourseHelperProvider).openModule(
        inject(CoreNavController),
        module,
        inject(CoreSitesProvider).getCurrentSiteHomeId(),
        undefined,
        params.get('modParams'),
      );
    }
  }
}
