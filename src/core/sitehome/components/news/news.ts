/*
 * Shows the forum with the site's news as an activity of the site home. The loader is started when
 * the component initialises, and the template draws nothing until it has a value, so a site
 * without such a forum gets no line.
 */
import { Component, type OnInit, inject } from '@angular/core';

import { CoreCourseComponentsModule } from '.@core/course/components/components.module';
import { CoreLoader } from '@providers/loader/loader';
import { CoreSitesProvider } from '@providers/sites';

import { CoreSiteHomeProvider } from '../../providers/sitehome';

/** The line of the front page that opens the site's news. */
@Component({
  selector: 'core-sitehome-news',
  imports: [CoreCourseComponentsModule],
  template: `@if (forum.value; as module) {
    <core-course-module [module]="module" [courseId]="siteHomeId" />
  }`,
})
export class CoreSiteHomeNewsComponent implements OnInit {
  readonly siteHomeId = inject(CoreSitesProvider).getCurrentSiteHomeId();

  private readonly siteHome = inject(CoreSiteHomeProvider);
  /**
   * The site and presets come from the loader and are passed on unchanged.
   */
  readonly forum = new CoreLoader({
    fetch: ({ siteId, preSets }) => this.siteHome.getNewsForum(siteId, preSets),
    errorMessage: 'core.course.erroropenmodule',
  });

  ngOnInit(): void {
    void this.forum.load();
  }
}
