import { Component, inject } from '@angular/core';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreCourseResourceIndexBaseComponent } from '@core/course/classes/resource-index';
import { CoreCourseComponentsModule } from '.@core/course/components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CoreFillDirective } from '@directives/fill';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreLoader } from '@providers/loader/loader';
import { CoreSitesProvider } from '@providers/sites';

import { AddonModUrlHelperProvider } from '../../providers/helper';
import { AddonModUrlProvider } from '../../providers/url';
import type { AddonModUrlRecord } from '../../server';

/** Where an address leads: the page itself, or a button that opens it. */
@Component({
  selector: 'addon-mod-url-index',
  imports: [
    CoreComponentsModule,
    CoreCourseComponentsModule,
    CoreDirectivesModule,
    CoreFillDirective,
    CorePipesModule,
    IonItem,
    IonLabel,
    IonList,
  ],
  templateUrl: 'index.html',
  styles: `
    img,
    video,
    audio {
      display: block;
      max-width: 100%;
      margin: var(--space-3) auto;
    }
  `,
})
export class AddonModUrlIndexComponent extends CoreCourseResourceIndexBaseComponent<AddonModUrlRecord> {
  readonly component = AddonModUrlProvider.COMPONENT;

  private readonly helper = inject(AddonModUrlHelperProvider);
  private readonly site = inject(CoreSitesProvider).getCurrentSite();
  private readonly urls = inject(AddonModUrlProvider);

  readonly content = new CoreLoader({
    fetch: async ({ siteId, preSets }) => {
      const record = await this.urls.getUrl(this.module.id, siteId, preSets);

      return { record, ...this.helper.getView(record, this.site) };
    },
    invalidate: (siteId) => this.urls.invalidateUrl(this.module.id, siteId),
    onShown: ({ record }) => {
      this.description = record.intro || this.description;
      this.dataRetrieved.emit(record);
    },
    errorMessage: 'core.course.erroropenmodule',
  });

  get displayDescription(): boolean {
    return !!+(this.content.value?.record.displaydescription ?? 0);
  }

  async go(): Promise<void> {
    try {
      await this.helper.open(this.content.value!.record.externalurl, this.navCtrl);
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'core.course.erroropenmodule', true);
    }
  }
}
