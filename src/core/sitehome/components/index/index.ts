/*
 * Shows the front page of the site: its section, if that has content, the named items below it,
 * and course blocks. One loader fetches section and items together and holds the state that the
 * template reads. It loads when the component starts, and again on return to the page or when a
 * completion changes. A refresh by the user renews the loader and the blocks side by side.
 */
import { Component, Input, type OnInit, ViewChild, inject } from '@angular/core';
import { IonList } from '@ionic/angular/ion-list';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreBlockCourseBlocksComponent } from '@core/block/components/course-blocks/course-blocks';
import { CoreCourseComponentsModule } from '.@core/course/components/components.module';
import { CoreCourseProvider } from '@core/course/providers/course';
import type { CoreCourseSectionRecord } from '@core/course/server';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreLoader } from '@providers/loader/loader';
import { CoreSitesProvider } from '@providers/sites';

import { CoreSiteHomeProvider } from '../../providers/sitehome';
import {
  CoreSiteHomeAllCourseListComponent,
  CoreSiteHomeCategoriesComponent,
  CoreSiteHomeCourseSearchComponent,
  CoreSiteHomeEnrolledCourseListComponent,
} from '../link-item/link-item';
import { CoreSiteHomeNewsComponent } from '../news/news';

interface FrontPage {
  /** Names of the lines below the section. */
  items: string[];
  /**
   * Missing also when the site has a section without content.
   */
  section?: CoreCourseSectionRecord;
}

/** The site's front page. */
@Component({
  selector: 'core-sitehome-index',
  imports: [
    CoreBlockCourseBlocksComponent,
    CoreComponentsModule,
    CoreCourseComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    CoreSiteHomeAllCourseListComponent,
    CoreSiteHomeCategoriesComponent,
    CoreSiteHomeCourseSearchComponent,
    CoreSiteHomeEnrolledCourseListComponent,
    CoreSiteHomeNewsComponent,
    IonList,
  ],
  templateUrl: 'index.html',
})
export class CoreSiteHomeIndexComponent implements OnInit {
  /**
   * Undefined while the view has no blocks; doRefresh then renews only the loader.
   */
  @ViewChild(CoreBlockCourseBlocksComponent) courseBlocksComponent?: CoreBlockCourseBlocksComponent;

  @Input() downloadEnabled = false;

  readonly siteHomeId = inject(CoreSitesProvider).getCurrentSiteHomeId();
  readonly content = new CoreLoader<FrontPage>({
    fetch: async ({ siteId, preSets }) => {
      // Both are asked for at once, and a failure of either fails the whole fetch, so half a page
      // is never returned.
      const [items, section] = await Promise.all([
        this.siteHome.getItems(siteId, preSets),
        this.siteHome.getFrontPageSection(siteId, preSets),
      ]);

      return { items, section: section?.hasContent ? section : undefined };
    },
    invalidate: (siteId) => this.siteHome.invalidate(siteId),
    // A section without content was dropped by the fetch, so with no items either the page counts
    // as empty; a single item is enough to fill it.
    isEmpty: ({ items, section }) => !items.length && !section,
    reloadOn: [CoreCourseProvider.COMPLETION_CHANGED],
    reloadOnReturn: true,
    errorMessage: 'core.course.errorloadcontents',
  });

  /**
   * Stands after the loader that uses it. That works because the loader's functions read the field
   * only when they are called, and the first load starts in ngOnInit.
   */
  private readonly siteHome = inject(CoreSiteHomeProvider);

  get dataLoaded(): boolean {
    return this.content.loaded;
  }

  ngOnInit(): void {
    void this.content.load();
  }

  async doRefresh(refresher?: { complete(): void }): Promise<void> {
    await Promise.all([this.content.refresh(), this.courseBlocksComponent?.doRefresh()]);
    // Ends the refresher's display only when both parts are done.
    refresher?.complete();
  }
}
