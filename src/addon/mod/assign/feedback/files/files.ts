import { Component, Directive, Input, type OnInit, inject } from '@angular/core';

import type { CoreSiteFile } from '@classes/attachment';
import { CoreComponentsModule } from '.@components/components.module';

import { AddonModAssignProvider } from '../../providers/assign';
import type { AddonModAssignFeedbackPluginData } from '../../providers/feedback-delegate';

const TEMPLATE = `@if (files.length) {
    <div class="core-card core-files-card">
      <h3>{{ plugin.name }}</h3>
      @for (file of files; track file) {
        <core-file alwaysDownload="true" [file]="file" [component]="component" [componentId]="assign.cmid" />
      }
    </div>
  }`;

/** Feedback that is made of files. */
@Directive()
abstract class FeedbackFiles implements OnInit, AddonModAssignFeedbackPluginData {
  @Input() assign!: AddonModAssignFeedbackPluginData['assign'];
  @Input() submission?: AddonModAssignFeedbackPluginData['submission'];
  @Input() plugin!: AddonModAssignFeedbackPluginData['plugin'];
  @Input() userId!: number;
  @Input() configs: Record<string, string> = {};
  @Input() canEdit = false;
  @Input() edit = false;

  readonly component = AddonModAssignProvider.COMPONENT;
  files: CoreSiteFile[] = [];

  private readonly assignments = inject(AddonModAssignProvider);

  ngOnInit(): void {
    this.files = this.assignments.getPluginFiles(this.plugin);
  }
}

/** What a grader has drawn and written on the pages that were handed in. */
@Component({ selector: 'addon-mod-assign-feedback-edit-pdf', imports: [CoreComponentsModule], template: TEMPLATE })
export class AddonModAssignFeedbackEditPdfComponent extends FeedbackFiles {}

/** Files that a grader has attached. */
@Component({ selector: 'addon-mod-assign-feedback-file', imports: [CoreComponentsModule], template: TEMPLATE })
export class AddonModAssignFeedbackFileComponent extends FeedbackFiles {}
