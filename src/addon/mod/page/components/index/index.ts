import { Component, inject } from '@angular/core';

import type { CoreSiteWSPreSets } from '@classes/site';
import { CoreCourseResourceIndexBaseComponent } from '@core/course/classes/resource-index';
import { CoreCourseComponentsModule } from '.@core/course/components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';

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
  page?: AddonModPageRecord;
  contents = '';
  displayDescription = false;
  displayTimemodified = false;

  private readonly pageProvider = inject(AddonModPageProvider);

  protected async fetchContent(_refresh: boolean, preSets: CoreSiteWSPreSets): Promise<void> {
    const page = await this.pageProvider.getPage(this.module.id, this.siteId, preSets);
    this.page = page;
    this.description = page.intro || this.description;
    this.contents = page.content;
    this.displayDescription = !!Number(page.displaydescription ?? 0);
    this.displayTimemodified = !!Number(page.displaytimemodified ?? 1);
    this.dataRetrieved.emit(page);
  }

  protected invalidateContent(): Promise<void> {
    return this.pageProvider.invalidatePage(this.module.id, this.siteId);
  }
}
