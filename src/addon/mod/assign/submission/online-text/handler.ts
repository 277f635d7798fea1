import { Injectable, inject } from '@angular/core';

import { CoreError } from '@classes/errors';
import { CoreTranslateProvider } from '@providers/translate';
import { forgetFileNames } from '@providers/utils/file-names';

import { pluginConfig } from '../../classes/plugin-config';
import { countWords } from '../../classes/words';
import { AddonModAssignProvider } from '../../providers/assign';
import { AddonModAssignOfflineProvider } from '../../providers/offline';
import type { AddonModAssignInputData, AddonModAssignSubmissionHandler } from '../../providers/submission-delegate';
import type {
  AddonModAssignAssignRecord,
  AddonModAssignPluginData,
  AddonModAssignPluginRecord,
  AddonModAssignSubmissionRecord,
} from '../../server';
import { EDITOR_FIELD, TEXT_FIELD } from './fields';

/** Formatted text that learners write. */
@Injectable({ providedIn: 'root' })
export class AddonModAssignSubmissionOnlineTextHandler implements AddonModAssignSubmissionHandler {
  readonly name = 'AddonModAssignSubmissionOnlineText';
  readonly type = 'onlinetext';

  private readonly assignments = inject(AddonModAssignProvider);
  private readonly offline = inject(AddonModAssignOfflineProvider);
  private readonly translate = inject(CoreTranslateProvider);

  getComponent(): unknown {
    return import('./online-text').then((m) => m.AddonModAssignSubmissionOnlineTextComponent);
  }

  isEditSupported(): boolean {
    return true;
  }

  getSizeForEdit(
    _assign: AddonModAssignAssignRecord,
    _submission: AddonModAssignSubmissionRecord,
    _plugin: AddonModAssignPluginRecord,
    inputData: AddonModAssignInputData,
  ): number {
    return new Blob([textIn(inputData)]).size;
  }

  async hasDataChanged(
    assign: AddonModAssignAssignRecord,
    _submission: AddonModAssignSubmissionRecord,
    plugin: AddonModAssignPluginRecord,
    inputData: AddonModAssignInputData,
  ): Promise<boolean> {
    if (!(EDITOR_FIELD in inputData)) {
      return false;
    }
    // A field of a form has line breaks of its own.
    const normalise = (text: string): string => text.replace(/\r\n?/g, '\n');

    return normalise(await this.getTextToEdit(assign, plugin)) !== normalise(textIn(inputData));
  }

  /** The text that waits on the device, or else the one that the site has. */
  async getTextToEdit(assign: AddonModAssignAssignRecord, plugin: AddonModAssignPluginRecord): Promise<string> {
    const waiting = await this.offline.getSubmission(assign.id);

    return String(waiting?.work.plugindata?.[TEXT_FIELD] ?? this.assignments.getPluginText(plugin, true));
  }

  prepareSubmissionData(
    assign: AddonModAssignAssignRecord,
    _submission: AddonModAssignSubmissionRecord,
    plugin: AddonModAssignPluginRecord,
    inputData: AddonModAssignInputData,
    pluginData: AddonModAssignPluginData,
  ): void {
    // A field that isn't there has nothing to say, which is no empty text.
    if (!(EDITOR_FIELD in inputData)) {
      return;
    }
    const text = textIn(inputData);
    const limit = this.getWordLimit(assign, plugin);
    const count = limit ? countWords(text) : 0;
    if (count > limit) {
      throw new CoreError(this.translate.instant('addon.mod_assign.wordlimitexceeded', { $a: { limit, count } }));
    }
    pluginData[TEXT_FIELD] = text;
  }

  isEmpty(_assign: AddonModAssignAssignRecord, plugin: AddonModAssignPluginRecord): boolean {
    return !this.assignments.getPluginText(plugin);
  }

  copyPreviousAttemptData(
    _assign: AddonModAssignAssignRecord,
    plugin: AddonModAssignPluginRecord,
    pluginData: AddonModAssignPluginData,
  ): void {
    // The files stay with the attempt before.
    pluginData[TEXT_FIELD] = forgetFileNames(this.assignments.getPluginText(plugin, true));
  }

  /** 0 for none. */
  getWordLimit(assign: AddonModAssignAssignRecord, plugin: AddonModAssignPluginRecord): number {
    const { wordlimitenabled, wordlimit } = pluginConfig(assign, 'assignsubmission', plugin.type);

    return Number(wordlimitenabled) ? Number(wordlimit) || 0 : 0;
  }
}

function textIn(inputData: AddonModAssignInputData): string {
  return inputData[EDITOR_FIELD] ?? '';
}
