/*
 * Shows the submission part of a site plugin and keeps what is typed there even if the plugin's
 * template fails. On start it picks the unsent values and hands them to the template with the
 * inputs. From then on input and change events copy the fields into written, and while the
 * template is not shown in an edit form, hidden fields carry those values. The remembered
 * beginnings in fields.ts tell the handler whether the part is on screen.
 */
import { Component, ElementRef, Input, type OnInit, inject } from '@angular/core';

import { CoreSitePluginsTemplateComponent } from '@core/siteplugins/components/template/template';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { AddonModAssignOfflineProvider } from '../providers/offline';
import {
  type AddonModAssignInputData,
  AddonModAssignSubmissionDelegate,
  type AddonModAssignSubmissionPluginData,
} from '../providers/submission-delegate';
import { fieldsOf, forgetFields, rememberFields } from './fields';

/** Something that a plugin lets learners hand in, to be read or edited. */
@Component({
  selector: 'core-site-plugins-assign-submission',
  imports: [CoreSitePluginsTemplateComponent],
  template: `@if (data; as values) {
    <core-site-plugins-template [handler]="handler" [data]="values" (created)="created()" (failed)="failed()" />
    @if (edit && !isShown) {
      <!-- What was written before stays in the form that is saved. -->
      @for (field of written; track field[0]) {
        <input type="hidden" [name]="field[0]" [value]="field[1]" />
      }
    }
  }`,
  host: { '(input)': 'take()', '(change)': 'take()' },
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
  /** Names and values of the fields, for the time without them. */
  protected written: [string, unknown][] = [];
  /**
   * False until the template is created and again after it fails; in both spans the hidden fields
   * stand in for the real ones.
   */
  protected isShown = false;

  private readonly delegate = inject(AddonModAssignSubmissionDelegate);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly offline = inject(AddonModAssignOfflineProvider);

  async ngOnInit(): Promise<void> {
    const { assign, submission, plugin, configs, edit, allowOffline } = this;
    this.handler = this.delegate.getEnabledHandler(plugin.type)?.name;
    // What is only read is what the site has: the screen shows by itself what waits.
    const waiting = edit ? await this.offline.getSubmission(assign.id).catch(() => undefined) : undefined;
    // Values typed earlier replace the waiting ones as a whole; the two are not mixed field by
    // field.
    const unsent = fieldsOf(plugin.type, this.typed ?? waiting?.work.plugindata ?? {});
    this.written = Object.entries(unsent);
    // Set last, since the template is drawn as soon as data is there and needs the handler's name
    // by then.
    this.data = { assign, submission, plugin, configs, edit, allowOffline, unsent };
  }

  protected created(): void {
    this.isShown = true;
    // The fields are drawn by then.
    setTimeout(() => this.isShown && rememberFields(this.plugin, this.getFormData()));
  }

  /** Perhaps long after it was shown. */
  protected failed(): void {
    this.isShown = false;
    // From now on the handler asks before saving, while written keeps the last values for the
    // hidden fields.
    forgetFields(this.plugin);
  }

  protected take(): void {
    this.written = Object.entries(fieldsOf(this.plugin.type, this.getFormData()));
  }

  private getFormData(): AddonModAssignInputData {
    const form = this.element.closest('form');

    return form ? this.domUtils.getDataFromForm(form) : {};
  }
}
