import {
  type CoreSitePluginsHandlerRecord,
  type CoreSitePluginsRegister,
  servedBy,
} from '@core/siteplugins/classes/handler';

import { fieldsOf, haveFieldsChanged } from './fields';

/** Something that learners hand in. */
export function registerAssignSubmissionHandler(
  record: CoreSitePluginsHandlerRecord,
  register: CoreSitePluginsRegister,
): void {
  const type = servedBy(record, 'assignsubmission_');
  register('AddonModAssignSubmissionDelegate', {
    name: record.name,
    type,
    getComponent: () => import('./submission').then((m) => m.CoreSitePluginsAssignSubmissionComponent),
    isEditSupported: () => true,
    getSizeForEdit: (_assign, _submission, _plugin, inputData) =>
      new Blob([JSON.stringify(fieldsOf(type, inputData))]).size,
    hasDataChanged: (_assign, _submission, plugin, inputData) => haveFieldsChanged(plugin, inputData),
    // A part that could not be shown has no fields: on the site it stays as it is.
    prepareSubmissionData: (_assign, _submission, _plugin, inputData, pluginData) =>
      void Object.assign(pluginData, fieldsOf(type, inputData)),
    isEmpty: (_assign, { texts = [], fileareas = [] }) =>
      !texts.some(({ text }) => text) && !fileareas.some(({ files }) => files.length),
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
