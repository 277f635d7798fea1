import { Component, ElementRef, Input, type OnInit, inject } from '@angular/core';

import { CoreSitePluginsTemplateComponent } from '@core/siteplugins/components/template/template';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { AddonModAssignOfflineProvider } from '../providers/offline';
import {
  AddonModAssignSubmissionDelegate,
  type AddonModAssignSubmissionPluginData,
} from '../providers/submission-delegate';
import { fieldsOf, rememberFields } from './fields';

/** Something that a plugin lets learners hand in, to be read or edited. */
@Component({
  selector: 'core-site-plugins-assign-submission',
  imports: [CoreSitePluginsTemplateComponent],
  template: `@if (data; as values) {
    <core-site-plugins-template [handler]="handler" [data]="values" (created)="created()" (failed)="hasFailed = true" />
    @if (hasFailed && edit) {
      <!-- What was written before stays in the form that is saved. -->
      @for (field of unsent; track field[0]) {
        <input type="hidden" [name]="field[0]" [value]="field[1]" />
      }
    }
  }`,
})
export class CoreSitePluginsAssignSubmissionComponent implements OnInit, AddonModAssignSubmissionPluginData {
  @Input() assign!: AddonModAssignSubmissionPluginData['assign'];
  @Input() submission?: AddonModAssignSubmissionPluginData['submission'];
  @Input() plugin!: AddonModAssignSubmissionPluginData['plugin'];
  @Input() configs: Record<string, string> = {};
  @Input() edit = false;
  @Input() allowOffline = false;
  @Input() typed?: AddonModAssignSubmissionPluginData['typed'];

  protected handler?: string;
  protected data?: Record<string, unknown>;
  /** Names and values. */
  protected unsent: [string, unknown][] = [];
  protected hasFailed = false;

  private readonly delegate = inject(AddonModAssignSubmissionDelegate);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly offline = inject(AddonModAssignOfflineProvider);

  async ngOnInit(): Promise<void> {
    const { assign, submission, plugin, configs, edit, allowOffline } = this;
    this.handler = this.delegate.getEnabledHandler(plugin.type)?.name;
    const waiting = await this.offline.getSubmission(assign.id).catch(() => undefined);
    const unsent = fieldsOf(plugin.type, this.typed ?? waiting?.work.plugindata ?? {});
    this.unsent = Object.entries(unsent);
    this.data = { assign, submission, plugin, configs, edit, allowOffline, unsent };
  }

  protected created(): void {
    // The fields are drawn by then.
    setTimeout(() => {
      const form = this.element.closest('form');
      if (form) {
        rememberFields(this.plugin, this.domUtils.getDataFromForm(form));
      }
    });
  }
}
