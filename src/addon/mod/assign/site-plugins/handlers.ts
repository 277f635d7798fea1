/*
 * Turns a plugin record of the site into handlers for the submission and feedback delegates of
 * assignments. Both pick their fields by the plugin type at the start of the name and measure
 * changes against the remembered beginnings. Submissions take more care than feedback: a part
 * whose fields are not shown needs the user's consent, and its stored values are carried along.
 */
import { inject } from '@angular/core';

import {
  type CoreSitePluginsHandlerRecord,
  type CoreSitePluginsRegister,
  servedBy,
} from '@core/siteplugins/classes/handler';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { storedFields } from '../classes/stored-fields';
import { areFieldsShown, fieldsOf, haveFieldsChanged } from './fields';

/** Something that learners hand in. */
export function registerAssignSubmissionHandler(
  record: CoreSitePluginsHandlerRecord,
  register: CoreSitePluginsRegister,
): void {
  // Services are injected while registering, because the methods below run later, outside the
  // injection context.
  const domUtils = inject(CoreDomUtilsProvider);
  const translate = inject(CoreTranslateProvider);
  const type = servedBy(record, 'assignsubmission_');
  register('AddonModAssignSubmissionDelegate', {
    name: record.name,
    type,
    getComponent: () => import('./submission').then((m) => m.CoreSitePluginsAssignSubmissionComponent),
    isEditSupported: () => true,
    // Counts bytes and not characters: {"weblink_text":"é"} has 20 characters but 21 bytes in
    // UTF-8.
    getSizeForEdit: (_assign, _submission, _plugin, inputData) =>
      new Blob([JSON.stringify(fieldsOf(type, inputData))]).size,
    // Without a remembered beginning, any field of this plugin that has a value counts as changed.
    hasDataChanged: (_assign, _submission, plugin, inputData) => haveFieldsChanged(plugin, inputData),
    prepareSubmissionData: async (_assign, _submission, plugin, inputData, pluginData) => {
      // A refusal rejects here, before pluginData is touched.
      if (!areFieldsShown(plugin)) {
        // The user may not have seen that there is more to hand in.
        await domUtils.showConfirm(translate.instant('addon.mod_assign.partnotshown', { $a: plugin.name }));
      }
      // What is left out would count as taken away.
      Object.assign(pluginData, fieldsOf(type, { ...(!areFieldsShown(plugin) && storedFields(plugin)), ...inputData }));
    },
    // Texts that are all '' and file areas without files still make an empty part.
    isEmpty: (_assign, { texts = [], fileareas = [] }) =>
      !texts.some(({ text }) => text) && !fileareas.some(({ files }) => files.length),
    copyPreviousAttemptData: (_assign, plugin, pluginData) =>
      void Object.assign(pluginData, fieldsOf(type, storedFields(plugin))),
  });
}

/** Something that graders give back. */
export function registerAssignFeedbackHandler(
  record: CoreSitePluginsHandlerRecord,
  register: CoreSitePluginsRegister,
): void {
  const type = servedBy(record, 'assignfeedback_');
  register('AddonModAssignFeedbackDelegate', {
    name: record.name,
    type,
    getComponent: () => import('./feedback').then((m) => m.CoreSitePluginsAssignFeedbackComponent),
    hasDataChanged: (_assign, _submission, plugin, inputData) => haveFieldsChanged(plugin, inputData),
    prepareFeedbackData: (inputData, pluginData) => void Object.assign(pluginData, fieldsOf(type, inputData)),
  });
}
