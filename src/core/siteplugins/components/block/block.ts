/*
 * Finds the record of the plugin behind a block and shows what the method in its schema returns.
 * Every change of an input looks up record and arguments again, and without a record the template
 * stays empty. A refresh is handed to the nested content component.
 */
import { Component, type OnChanges, ViewChild } from '@angular/core';

import { CoreBlockBaseComponent } from '@core/block/classes/base-component';

import { CoreSitePluginsBlockContent } from '../../classes/block-content';
import type { CoreSitePluginsHandlerRecord } from '../../classes/handler';
import { CoreSitePluginsPluginContentComponent } from '../plugin-content/plugin-content';

/** A block that a plugin fills. */
@Component({
  selector: 'core-site-plugins-block',
  imports: [CoreSitePluginsPluginContentComponent],
  template: `@if (record; as handler) {
    <core-site-plugins-plugin-content
      [component]="handler.plugin.component"
      [method]="handler.handlerSchema.method ?? ''"
      [args]="args"
      [initResult]="handler.initResult"
      [pageTitle]="handler.title"
    />
  }`,
})
export class CoreSitePluginsBlockComponent extends CoreBlockBaseComponent implements OnChanges {
  @ViewChild(CoreSitePluginsPluginContentComponent) plugin?: CoreSitePluginsPluginContentComponent;

  protected record?: CoreSitePluginsHandlerRecord;
  protected args: Record<string, unknown> = {};

  private readonly contents = new CoreSitePluginsBlockContent();

  ngOnChanges(): void {
    this.record = this.contents.find(this);
    this.args = this.contents.getArgs(this);
  }

  override async doRefresh(): Promise<void> {
    // With false, refreshContent leaves its loaded flag alone, so the old content stays visible
    // until the new one has come.
    await this.plugin?.refreshContent(false);
  }
}
