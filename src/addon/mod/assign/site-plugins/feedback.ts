/*
 * Shows the feedback part of a site plugin through the template that the plugin brings, for
 * reading as well as editing. Loading gathers the inputs and the unsent values into one record,
 * and the template is drawn once that record exists. A change of drafts loads again while reading.
 * When the template is drawn in an edit form, its fields are remembered as the state that later
 * changes are measured against.
 */
import { Component, ElementRef, Input, type OnDestroy, type OnInit, inject } from '@angular/core';

import { CoreSitePluginsTemplateComponent } from '@core/siteplugins/components/template/template';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { AddonModAssignFeedbackDelegate, type AddonModAssignFeedbackPluginData } from '../providers/feedback-delegate';
import { AddonModAssignOfflineProvider } from '../providers/offline';
import { fieldsOf, rememberFields } from './fields';

/** Something that a plugin lets graders give back, to be read or edited. */
@Component({
  selector: 'core-site-plugins-assign-feedback',
  imports: [CoreSitePluginsTemplateComponent],
  template: `@if (data; as values) {
    <core-site-plugins-template [handler]="handler" [data]="values" (created)="created()" />
  }`,
})
export class CoreSitePluginsAssignFeedbackComponent implements OnInit, OnDestroy, AddonModAssignFeedbackPluginData {
  @Input() assign!: AddonModAssignFeedbackPluginData['assign'];
  @Input() submission?: AddonModAssignFeedbackPluginData['submission'];
  @Input() plugin!: AddonModAssignFeedbackPluginData['plugin'];
  @Input() userId!: number;
  @Input() configs: Record<string, string> = {};
  @Input() canEdit = false;
  @Input() edit = false;

  protected handler?: string;
  protected data?: Record<string, unknown>;

  private readonly delegate = inject(AddonModAssignFeedbackDelegate);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly offline = inject(AddonModAssignOfflineProvider);
  /**
   * While editing, drafts are ignored: loading again would put other values under the fields that
   * the user is filling in.
   */
  private readonly subscription = this.delegate.draftsChanged.subscribe(() => this.edit || void this.load());

  ngOnInit(): void {
    this.handler = this.delegate.getEnabledHandler(this.plugin.type)?.name;
    void this.load();
  }

  ngOnDestroy(): void {
    this.subscription.unsubscribe();
  }

  /** What was just edited comes before what waits, and that before what the site has. */
  private async load(): Promise<void> {
    const { assign, submission, plugin, userId, configs, canEdit, edit } = this;
    const waiting = (await this.offline.getGrades(assign.id)).find(({ work }) => work.userid === userId);
    // Later spreads win: with '1' waiting offline and '2' in the drafts, unsent holds '2'. Where
    // neither exists, spreading undefined adds nothing and unsent is empty.
    const unsent = fieldsOf(plugin.type, {
      ...waiting?.work.values.plugindata,
      ...this.delegate.getDrafts(assign, userId)[plugin.type],
    });
    const values = { assign, submission, plugin, userId, configs, canEdit, edit, unsent };
    // The template goes on with the record that it has.
    this.data = Object.assign(this.data ?? { editFeedback: () => this.delegate.editFeedback(this) }, values);
  }

  protected created(): void {
    // The fields are drawn by then.
    setTimeout(() => {
      const form = this.element.closest('form');
      // Without a form there is nothing to compare later, so no beginning is kept for a part that
      // is just read.
      if (this.edit && form) {
        rememberFields(this.plugin, this.domUtils.getDataFromForm(form));
      }
    });
  }
}
