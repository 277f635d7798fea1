/*
 * Lists the files of a submission, or prepares them for editing. For reading, the files of the
 * site are taken from the plugin record. For editing, a list is put into the file session under a
 * name of its own, and the handler finds it again by the name that the form data holds in
 * LIST_FIELD.
 */
import { Component, Input, type OnInit, inject } from '@angular/core';

import type { CoreAttachment } from '@classes/attachment';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreFileSessionProvider } from '@providers/file-session';

import { AddonModAssignPluginContentComponent } from '../../components/plugin-content/plugin-content';
import { AddonModAssignProvider } from '../../providers/assign';
import type { AddonModAssignSubmissionPluginData } from '../../providers/submission-delegate';
import { AddonModAssignSubmissionFileHandler, LIST_FIELD } from './handler';

/**
 * Shared by all instances and only counted up, so no name is given twice while the app runs.
 */
let lastList = 0;

/** The files of a submission, to be opened or edited. */
@Component({
  selector: 'addon-mod-assign-submission-file',
  imports: [AddonModAssignPluginContentComponent, CoreComponentsModule],
  templateUrl: 'file.html',
  styleUrl: '../../assign.scss',
})
export class AddonModAssignSubmissionFileComponent implements OnInit, AddonModAssignSubmissionPluginData {
  @Input() assign!: AddonModAssignSubmissionPluginData['assign'];
  @Input() submission?: AddonModAssignSubmissionPluginData['submission'];
  @Input() plugin!: AddonModAssignSubmissionPluginData['plugin'];
  @Input() configs: Record<string, string> = {};
  @Input() edit = false;
  @Input() allowOffline = false;

  readonly component = AddonModAssignProvider.COMPONENT;
  readonly field = LIST_FIELD;
  /** Under which the edited list is found. */
  list = '';
  /** Those of the form that edits them, or else of the site. Nothing before they are there. */
  @Input() files?: CoreAttachment[];

  private readonly assignments = inject(AddonModAssignProvider);
  private readonly handler = inject(AddonModAssignSubmissionFileHandler);
  private readonly session = inject(CoreFileSessionProvider);

  async ngOnInit(): Promise<void> {
    if (this.edit) {
      // A list from the form is taken even when it is empty, as the user may have removed all
      // files. Just a missing one makes the handler look for files that wait offline, or else
      // those of the site.
      const files = this.files ?? (await this.handler.getFilesToEdit(this.assign, this.plugin));
      // For an assignment with id 7, the first list opened is '7 1' and the next '7 2', so two
      // open forms don't share their files.
      this.list = `${this.assign.id} ${++lastList}`;
      this.session.putFiles(this.component, this.list, files);
      // Set after the list is in the session, so that files and a usable list name are there
      // together.
      this.files = files;
    } else {
      this.files = this.assignments.getPluginFiles(this.plugin);
    }
  }
}
