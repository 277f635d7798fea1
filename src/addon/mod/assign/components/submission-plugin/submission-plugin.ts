import { Component, Injector, Input, type OnChanges, type OnInit, type SimpleChanges, inject } from '@angular/core';

import type { CoreSiteFile } from '@classes/attachment';
import { onSitePlugins } from '@providers/site-handlers';
import { CoreComponentsModule } from '.@components/components.module';
import { CorePipesModule } from '.@pipes/pipes.module';

import { AddonModAssignProvider } from '../../providers/assign';
import { AddonModAssignHelperProvider } from '../../providers/helper';
import {
  AddonModAssignSubmissionDelegate,
  type AddonModAssignSubmissionPluginData,
} from '../../providers/submission-delegate';
import type {
  AddonModAssignAssignRecord,
  AddonModAssignPluginRecord,
  AddonModAssignSubmissionRecord,
} from '../../server';
import { AddonModAssignPluginContentComponent } from '../plugin-content/plugin-content';

/** One plugin of a submission: as its handler shows it, or else its text and its files. */
@Component({
  selector: 'addon-mod-assign-submission-plugin',
  imports: [AddonModAssignPluginContentComponent, CoreComponentsModule, CorePipesModule],
  templateUrl: 'submission-plugin.html',
})
export class AddonModAssignSubmissionPluginComponent implements OnChanges, OnInit {
  @Input() assign!: AddonModAssignAssignRecord;
  @Input() submission?: AddonModAssignSubmissionRecord;
  @Input() plugin!: AddonModAssignPluginRecord;
  @Input() edit = false;
  @Input() allowOffline = false;
  /** Of the form in which it is edited. */
  @Input() typed?: AddonModAssignSubmissionPluginData['typed'];
  @Input() formFiles?: AddonModAssignSubmissionPluginData['files'];

  pluginComponent?: unknown;
  data?: AddonModAssignSubmissionPluginData & Record<string, unknown>;
  pluginLoaded = false;
  notSupported = false;
  text = '';
  files: CoreSiteFile[] = [];

  private readonly assignments = inject(AddonModAssignProvider);
  private readonly delegate = inject(AddonModAssignSubmissionDelegate);
  private readonly helper = inject(AddonModAssignHelperProvider);
  private readonly injector = inject(Injector);

  constructor() {
    // The site may bring what shows the plugin after the record was drawn, which stays.
    onSitePlugins(() => this.edit || void this.ngOnInit());
  }

  ngOnChanges({ plugin }: SimpleChanges): void {
    if (this.edit && plugin && !plugin.firstChange) {
      void this.ngOnInit();
    }
  }

  async ngOnInit(): Promise<void> {
    const { assign, submission, plugin, edit, allowOffline, typed, formFiles } = this;
    const configs = this.helper.getPluginConfig(assign, 'assignsubmission', plugin.type);
    this.data = { assign, submission, plugin, configs, edit, allowOffline, ...(edit && { typed, files: formFiles }) };
    this.pluginComponent = await this.delegate
      .getComponentForPlugin(this.injector, plugin, edit)
      .catch(() => undefined);
    if (!this.pluginComponent) {
      this.text = this.assignments.getPluginText(plugin);
      this.files = this.assignments.getPluginFiles(plugin);
      this.notSupported = !this.delegate.isPluginSupported(plugin.type);
    }
    this.pluginLoaded = true;
  }
}
