import { Component, type OnInit, inject } from '@angular/core';

import { CoreCourseComponentsModule } from '.@core/course/components/components.module';
import type { CoreCourseModuleRecord } from '@core/course/server';
import { CoreSitesProvider } from '@providers/sites';

import { CoreSiteHomeProvider } from '../../providers/sitehome';

/** The line of the front page that opens the site's news. */
@Component({
  selector: 'core-sitehome-news',
  imports: [CoreCourseComponentsModule],
  template: `@if (show && module) {
    <core-course-module [module]="module" [courseId]="siteHomeId" />
  }`,
})
export class CoreSiteHomeNewsComponent implements OnInit {
  show = false;
  module?: CoreCourseModuleRecord;
  readonly siteHomeId = inject(CoreSitesProvider).getCurrentSiteHomeId();

  private readonly siteHome = inject(CoreSiteHomeProvider);

  async ngOnInit(): Promise<void> {
    this.module = await this.siteHome.getNewsForum().catch(() => undefined);
    this.show = !!this.module;
  }
}
