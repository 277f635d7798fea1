import { Component, DestroyRef, Input, type OnInit, ViewChild, inject } from '@angular/core';
import { IonList } from '@ionic/angular/ion-list';

import type { CoreSiteWSPreSets } from '@classes/site';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreBlockCourseBlocksComponent } from '@core/block/components/course-blocks/course-blocks';
import { CoreCourseComponentsModule } from '.@core/course/components/components.module';
import type { CoreCourseSectionRecord } from '@core/course/server';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreSitesProvider } from '@providers/sites';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { CoreSiteHomeProvider } from '../../providers/sitehome';
import {
  CoreSiteHomeAllCourseListComponent,
  CoreSiteHomeCategoriesComponent,
  CoreSiteHomeCourseSearchComponent,
  CoreSiteHomeEnrolledCourseListComponent,
} from '../link-item/link-item';
import { CoreSiteHomeNewsComponent } from '../news/news';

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
  @ViewChild(CoreBlockCourseBlocksComponent) courseBlocksComponent?: CoreBlockCourseBlocksComponent;

  @Input() downloadEnabled = false;

  readonly siteHomeId = inject(CoreSitesProvider).getCurrentSiteHomeId();
  dataLoaded = false;
  section?: CoreCourseSectionRecord;
  items: string[] = [];
  hasContent = false;

  private readonly destroyRef = inject(DestroyRef);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly siteHome = inject(CoreSiteHomeProvider);

  ngOnInit(): void {
    void this.loadContent({ acceptStale: true, onNewer: () => void this.loadContent() });
  }

  async doRefresh(refresher?: { complete(): void }): Promise<void> {
    await this.siteHome.invalidate().catch(() => undefined);
    await Promise.all([this.loadContent(), this.courseBlocksComponent?.doRefresh()]);
    refresher?.complete();
  }

  /** What is stored shows at once, however slow the site is, and what is newer as soon as it has come. */
  private async loadContent(preSets: CoreSiteWSPreSets = {}): Promise<void> {
    const [items, section] = await Promise.allSettled([
      this.siteHome.getItems(preSets),
      this.siteHome.getFrontPageSection(preSets),
    ]);

    if (items.status === 'fulfilled') {
      this.items = items.value;
    }
    if (section.status === 'fulfilled') {
      this.section = section.value;
    } else if (!this.destroyRef.destroyed) {
      this.domUtils.showErrorModalDefault(section.reason, 'core.course.errorloadcontents', true);
    }
    this.hasContent = !!this.section?.hasContent || this.items.length > 0;
    this.dataLoaded = true;
  }
}
