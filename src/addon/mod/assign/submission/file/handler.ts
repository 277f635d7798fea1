import { Injectable, inject } from '@angular/core';

import type { CoreAttachment } from '@classes/attachment';
import { CoreFileSessionProvider } from '@providers/file-session';
import { CoreFileUploaderProvider } from '@providers/fileuploader';

import { AddonModAssignProvider } from '../../providers/assign';
import { AddonModAssignOfflineProvider } from '../../providers/offline';
import type { AddonModAssignInputData, AddonModAssignSubmissionHandler } from '../../providers/submission-delegate';
import type {
  AddonModAssignAssignRecord,
  AddonModAssignPluginData,
  AddonModAssignPluginRecord,
  AddonModAssignSubmissionRecord,
} from '../../server';

/** Names the list that is edited: the same assignment may be open in two tabs of the main menu. */
export const LIST_FIELD = 'file_list';
/** The field in which the server gets the files. */
export const FILES_FIELD = 'files';

/** Files that learners hand in. */
@Injectable({ providedIn: 'root' })
export class AddonModAssignSubmissionFileHandler implements AddonModAssignSubmissionHandler {
  readonly name = 'AddonModAssignSubmissionFile';
  readonly type = 'file';

  private readonly assignments = inject(AddonModAssignProvider);
  private readonly offline = inject(AddonModAssignOfflineProvider);
  private readonly session = inject(CoreFileSessionProvider);
  private readonly uploader = inject(CoreFileUploaderProvider);

  getComponent(): unknown {
    return import('./file').then((m) => m.AddonModAssignSubmissionFileComponent);
  }

  isEditSupported(): boolean {
    return true;
  }

  getSizeForEdit(
    _assign: AddonModAssignAssignRecord,
    _submission: AddonModAssignSubmissionRecord,
    _plugin: AddonModAssignPluginRecord,
    inputData: AddonModAssignInputData,
  ): Promise<number> {
    return this.uploader.getFilesSize(this.getEdited(inputData) ?? []);
  }

  async hasDataChanged(
    assign: AddonModAssignAssignRecord,
    _submission: AddonModAssignSubmissionRecord,
    plugin: AddonModAssignPluginRecord,
    inputData: AddonModAssignInputData,
  ): Promise<boolean> {
    const files = this.getEdited(inputData);

    return !!files && this.uploader.haveFilesChanged(await this.getFilesToEdit(assign, plugin), files);
  }

  prepareSubmissionData(
    _assign: AddonModAssignAssignRecord,
    _submission: AddonModAssignSubmissionRecord,
    _plugin: AddonModAssignPluginRecord,
    inputData: AddonModAssignInputData,
    pluginData: AddonModAssignPluginData,
  ): void {
    const files = this.getEdited(inputData);
    // A list that isn't there has nothing to say, which is no empty list.
    if (files) {
      pluginData[FILES_FIELD] = files;
    }
  }

  isEmpty(_assign: AddonModAssignAssignRecord, plugin: AddonModAssignPluginRecord): boolean {
    return !this.assignments.getPluginFiles(plugin).length;
  }

  copyPreviousAttemptData(
    _assign: AddonModAssignAssignRecord,
    plugin: AddonModAssignPluginRecord,
    pluginData: AddonModAssignPluginData,
  ): void {
    pluginData[FILES_FIELD] = this.assignments.getPluginFiles(plugin);
  }

  /** A new list of the files that wait on the device, or else of those that the site has. */
  async getFilesToEdit(
    assign: AddonModAssignAssignRecord,
    plugin: AddonModAssignPluginRecord,
  ): Promise<CoreAttachment[]> {
    const waiting = await this.offline.getSubmission(assign.id);

    return waiting?.work.filesfield === FILES_FIELD ? [...waiting.files] : [...this.assignments.getPluginFiles(plugin)];
  }

  private getEdited(inputData: AddonModAssignInputData): CoreAttachment[] | undefined {
    return this.session.getFiles(AddonModAssignProvider.COMPONENT, inputData[LIST_FIELD]);
  }
}
