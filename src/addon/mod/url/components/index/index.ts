import { Component, inject } from '@angular/core';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreCourseResourceIndexBaseComponent } from '@core/course/classes/resource-index';
import { CoreCourseComponentsModule } from '.@core/course/components/components.module';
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

  url = '';
  name = '';
  mimetype = '';
  shouldIframe = false;
  shouldEmbed = false;
  isImage = false;
  isVideo = false;
  isAudio = false;
  isOther = false;
  displayDescription = false;

  private readonly helper = inject(AddonModUrlHelperProvider);
  private readonly site = inject(CoreSitesProvider).getCurrentSite();
  private readonly urls = inject(AddonModUrlProvider);

  readonly content = new CoreLoader<AddonModUrlRecord>({
    fetch: ({ siteId, preSets }) => this.urls.getUrl(this.module.id, siteId, preSets),
    invalidate: (siteId) => this.urls.invalidateUrl(this.module.id, siteId),
    show: (record) => this.show(record),
    errorMessage: 'core.course.erroropenmodule',
  });

  async go(): Promise<void> {
    try {
      await this.helper.open(this.url, this.navCtrl);
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'core.course.erroropenmodule', true);
    }
  }

  private show(record: AddonModUrlRecord): void {
    const { kind, ...view } = this.helper.getView(record, this.site);
    Object.assign(this, view, {
      url: record.externalurl,
      name: record.name,
      description: record.intro || this.description,
      displayDescription: !!+(record.displaydescription ?? 0),
      isImage: kind === 'image',
      isVideo: kind === 'video',
      isAudio: kind === 'audio',
      isOther: !kind,
    });
    this.dataRetrieved.emit(record);
  }
}
