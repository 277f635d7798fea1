/*
 * Loads the record of a page activity and keeps it in content for the template. The loader gets
 * the record from AddonModPageProvider and, once it is shown, passes it on through dataRetrieved.
 */
import { Component, inject } from '@angular/core';

import { CoreCourseResourceIndexBaseComponent } from '@core/course/classes/resource-index';
import { CoreCourseComponentsModule } from '.@core/course/components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreLoader } from '@providers/loader/loader';

import { AddonModPageProvider } from '../../providers/page';
import type { AddonModPageRecord } from '../../server';

/** The text of a page activity. */
@Component({
  selector: 'addon-mod-page-index',
  imports: [CoreCourseComponentsModule, CoreDirectivesModule, CorePipesModule],
  templateUrl: 'index.html',
  styleUrl: 'index.scss',
})
export class AddonModPageIndexComponent extends CoreCourseResourceIndexBaseComponent<AddonModPageRecord> {
  readonly component = AddonModPageProvider.COMPONENT;

  private readonly pageProvider = inject(AddonModPageProvider);

  /**
   * fetch and invalidate both go by the module's id, so what is invalidated is the same record
   * that is read.
   */
  readonly content = new CoreLoader<AddonModPageRecord>({
    fetch: ({ siteId, preSets }) => this.pageProvider.getPage(this.module.id, siteId, preSets),
    invalidate: (siteId) => this.pageProvider.invalidatePage(this.module.id, siteId),
    onShown: (page) => {
      // A page without an intro, or with an empty one, keeps the description that is already set.
      this.description = page.intro || this.description;
      this.dataRetrieved.emit(page);
    },
    errorMessage: 'core.course.erroropenmodule',
  });
}
