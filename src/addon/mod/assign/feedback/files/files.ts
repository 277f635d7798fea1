import { Component, Directive, Input, type OnInit, inject } from '@angular/core';

import type { CoreSiteFile } from '@classes/attachment';

import { AddonModAssignPluginContentComponent } from '../../components/plugin-content/plugin-content';
import { AddonModAssignProvider } from '../../providers/assign';
import type { AddonModAssignFeedbackPluginData } from '../../providers/feedback-delegate';

const TEMPLATE = '<addon-mod-assign-plugin-content [assign]="assign" [name]="plugin.name" [files]="files" />';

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

  files: CoreSiteFile[] = [];

  private readonly assignments = inject(AddonModAssignProvider);

  ngOnInit(): void {
    this.files = this.assignments.getPluginFiles(this.plugin);
  }
}

/** What a grader has drawn and written on the pages that were handed in. */
@Component({
  selector: 'addon-mod-assign-feedback-edit-pdf',
  imports: [AddonModAssignPluginContentComponent],
  template: TEMPLATE,
})
export class AddonModAssignFeedbackEditPdfComponent extends FeedbackFiles {}

/** Files that a grader has attached. */
@Component({
  selector: 'addon-mod-assign-feedback-file',
  imports: [AddonModAssignPluginContentComponent],
  template: TEMPLATE,
})
export class AddonModAssignFeedbackFileComponent extends FeedbackFiles {}
