/*
 * Fills a tab of a course with the content of a plugin, found by the unique name of its handler.
 * The page's refresher passes its pull to the nested content component, and works only once that
 * has loaded its data.
 */
import { Component, Input, type OnInit, ViewChild, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';

import { CoreComponentsModule } from '.@components/components.module';

import type { CoreSitePluginsHandlerRecord } from '../../classes/handler';
import { CoreSitePluginsProvider } from '../../providers/siteplugins';
import { CoreSitePluginsPluginContentComponent } from '../plugin-content/plugin-content';

/** A tab of a course that a plugin fills. */
@Component({
  selector: 'core-site-plugins-course-option',
  imports: [CoreComponentsModule, CoreSitePluginsPluginContentComponent, IonContent],
  template: `<ion-content>
    <core-refresher [enabled]="!!content?.dataLoaded" (refresh)="refreshData($event)" />
    @if (record; as handler) {
      <core-site-plugins-plugin-content
        [component]="handler.plugin.component"
        [method]="handler.handlerSchema.method ?? ''"
        [args]="args"
        [initResult]="handler.initResult"
        [pageTitle]="handler.title"
      />
    }
  </ion-content>`,
})
export class CoreSitePluginsCourseOptionComponent implements OnInit {
  @ViewChild(CoreSitePluginsPluginContentComponent) content?: CoreSitePluginsPluginContentComponent;

  @Input() courseId!: number;
  @Input() handlerUniqueName!: string;

  args: Record<string, unknown> = {};
  protected record?: CoreSitePluginsHandlerRecord;

  private readonly sitePlugins = inject(CoreSitePluginsProvider);

  ngOnInit(): void {
    // Record and arguments are taken once, so both inputs have to be set before the component
    // starts; a later change of courseId doesn't reach the request.
    this.record = this.sitePlugins.getHandlerRecord(this.handlerUniqueName);
    this.args = { courseid: this.courseId };
  }

  async refreshData(refresher: { complete(): unknown }): Promise<void> {
    await this.content?.refreshContent(false);
    // Comes after the await, so the refresher keeps turning until the plugin's content has been
    // read again.
    refresher.complete();
  }
}
