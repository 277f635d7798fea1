/*
 * Fills a page from its navigation parameters alone. The template hands them to the content
 * component and gives empty fallbacks for those that are left out. A pull on the refresher runs
 * refreshData(), which lets the content component load again and then ends the gesture.
 */
import { Component, ViewChild, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import type { CoreSiteWSPreSets } from '@classes/site';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreNavParams } from '@providers/nav/page-view';

import { CoreSitePluginsPluginContentComponent } from '../../components/plugin-content/plugin-content';
import type { CoreSitePluginsContentRecord } from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    CoreSitePluginsPluginPage: {
      /** Translation key or a name of the site. */
      title?: string;
      component?: string;
      method?: string;
      args?: Record<string, unknown>;
      initResult?: CoreSitePluginsContentRecord;
      /** Members of the template. */
      jsData?: unknown;
      preSets?: CoreSiteWSPreSets;
    };
  }
}

/** A page that a plugin of the site fills. */
@Component({
  selector: 'page-core-site-plugins-plugin',
  imports: [
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    CoreSitePluginsPluginContentComponent,
    IonContent,
    IonHeader,
    IonTitle,
    IonToolbar,
  ],
  template: `<ion-header>
      <ion-toolbar core-back-button>
        <ion-title>
          <core-format-text [text]="params.title ?? '' | translate" />
        </ion-title>
      </ion-toolbar>
    </ion-header>
    <ion-content>
      <core-refresher [enabled]="!!content?.dataLoaded" (refresh)="refreshData($event)" />
      <core-site-plugins-plugin-content
        [component]="params.component ?? ''"
        [method]="params.method ?? ''"
        [args]="params.args ?? noArgs"
        [initResult]="params.initResult"
        [data]="$any(params.jsData)"
        [preSets]="params.preSets"
        [pageTitle]="params.title"
      />
    </ion-content>`,
})
export class CoreSitePluginsPluginPage {
  /**
   * Undefined until the view has been built, hence the optional chaining in the template and in
   * refreshData(). The refresher stays disabled until the component is there and reports its data
   * as loaded.
   */
  @ViewChild(CoreSitePluginsPluginContentComponent) content?: CoreSitePluginsPluginContentComponent;

  protected readonly params = inject(CoreNavParams<'CoreSitePluginsPluginPage'>).data;
  /**
   * One object for the life of the page, so a page without args binds the same reference at every
   * change detection and the input doesn't count as changed.
   */
  protected readonly noArgs = {};

  async refreshData(refresher: { complete(): unknown }): Promise<void> {
    await this.content?.refreshContent(false);
    // Comes after the await, so the refresher stays visible while the content loads. Without a
    // content component there is nothing to wait for, and it ends at once.
    refresher.complete();
  }
}
