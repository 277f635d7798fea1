import { Component, Injector, Input, type OnChanges, type OnInit, type SimpleChanges, inject } from '@angular/core';

import type { CoreSiteFile } from '@classes/attachment';
import { onSitePlugins } from '@providers/site-handlers';
import { CoreComponentsModule } from '.@components/components.module';
import { CorePipesModule } from '.@pipes/pipes.module';

import { AddonModAssignProvider } from '../../providers/assign';
import { AddonModAssignHelperProvider } from '../../providers/helper';
import {
  AddonModAssignFeedbackDelegate,
  type AddonModAssignFeedbackPluginData,
} from '../../providers/feedback-delegate';
import type {
  AddonModAssignAssignRecord,
  AddonModAssignPluginRecord,
  AddonModAssignSubmissionRecord,
} from '../../server';
import { AddonModAssignPluginContentComponent } from '../plugin-content/plugin-content';

/** One plugin of the feedback to a submission: as its handler shows it, or else its text and its files. */
@Component({
  selector: 'addon-mod-assign-feedback-plugin',
  imports: [AddonModAssignPluginContentComponent, CoreComponentsModule, CorePipesModule],
  templateUrl: 'feedback-plugin.html',
})
export class AddonModAssignFeedbackPluginComponent implements OnChanges, OnInit {
  @Input() assign!: AddonModAssignAssignRecord;
  @Input() submission?: AddonModAssignSubmissionRecord;
  @Input() plugin!: AddonModAssignPluginRecord;
  /** Whose submission it is. */
  @Input() userId!: number;
  @Input() canEdit = false;
  @Input() edit = false;

  pluginComponent?: unknown;
  data?: AddonModAssignFeedbackPluginData & Record<string, unknown>;
  pluginLoaded = false;
  notSupported = false;
  text = '';
  files: CoreSiteFile[] = [];

  private readonly assignments = inject(AddonModAssignProvider);
  private readonly delegate = inject(AddonModAssignFeedbackDelegate);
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
    const { assign, submission, plugin, userId, canEdit, edit } = this;
    const configs = this.helper.getPluginConfig(assign, 'assignfeedback', plugin.type);
    this.data = { assign, submission, plugin, configs, userId, canEdit, edit };
    this.pluginComponent = await this.delegate.getComponentForPlugin(this.injector, plugin).catch(() => undefined);
    if (!this.pluginComponent) {
      this.text = this.assignments.getPluginText(plugin);
      this.files = this.assignments.getPluginFiles(plugin);
      this.notSupported = !this.delegate.isPluginSupported(plugin.type);
    }
    this.pluginLoaded = true;
  }
}
