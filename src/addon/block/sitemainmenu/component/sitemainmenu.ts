import { Component, inject } from '@angular/core';
import { IonList } from '@ionic/angular/ion-list';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreBlockBaseComponent } from '@core/block/classes/base-component';
import { CoreCourseComponentsModule } from '.@core/course/components/components.module';
import { CoreCourseProvider } from '@core/course/providers/course';
import type { CoreCourseSectionRecord } from '@core/course/server';
import { CoreSiteHomeProvider } from '@core/sitehome/providers/sitehome';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreLoader } from '@providers/loader/loader';
import { CoreSitesProvider } from '@providers/sites';

/** The site's main menu: a section of its front page, wherever the block stands. */
@Component({
  selector: 'addon-block-sitemainmenu',
  imports: [CoreComponentsModule, CoreCourseComponentsModule, CoreDirectivesModule, CorePipesModule, IonList],
  templateUrl: 'sitemainmenu.html',
})
export class AddonBlockSiteMainMenuComponent extends CoreBlockBaseComponent {
  readonly component = 'AddonBlockSiteMainMenu';
  readonly siteHomeId = inject(CoreSitesProvider).getCurrentSiteHomeId();
  override readonly content = new CoreLoader<CoreCourseSectionRecord | undefined>({
    fetch: ({ siteId, preSets }) => this.siteHome.getMenuSection(siteId, preSets),
    invalidate: (siteId) => this.siteHome.invalidate(siteId),
    reloadOn: [CoreCourseProvider.COMPLETION_CHANGED],
    errorMessage: 'core.course.errorloadcontents',
  });

  private readonly siteHome = inject(CoreSiteHomeProvider);

  get mainMenuBlock(): CoreCourseSectionRecord | undefined {
    return this.content.value;
  }
}
