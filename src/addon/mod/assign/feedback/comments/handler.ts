import type { AddonModAssignFeedbackHandler } from '../../providers/feedback-delegate';
import type { AddonModAssignInputData } from '../../providers/submission-delegate';
import type {
  AddonModAssignAssignRecord,
  AddonModAssignPluginData,
  AddonModAssignPluginRecord,
  AddonModAssignSubmissionRecord,
} from '../../server';
import { COMMENTS_EDITOR_FIELD, COMMENTS_FIELD } from './fields';

/** The field with which the form says what the comment was when it was opened. */
export const COMMENTS_GIVEN_FIELD = 'assignfeedbackcomments_given';

/** What a grader says in words. */
export class AddonModAssignFeedbackCommentsHandler implements AddonModAssignFeedbackHandler {
  readonly name = 'AddonModAssignFeedbackComments';
  readonly type = 'comments';

  getComponent(): unknown {
    return import('./comments').then((m) => m.AddonModAssignFeedbackCommentsComponent);
  }

  hasDataChanged(
    _assign: AddonModAssignAssignRecord,
    _submission: AddonModAssignSubmissionRecord | undefined,
    _plugin: AddonModAssignPluginRecord,
    inputData: AddonModAssignInputData,
  ): boolean {
    return inputData[COMMENTS_EDITOR_FIELD] !== inputData[COMMENTS_GIVEN_FIELD];
  }

  prepareFeedbackData(inputData: AddonModAssignInputData, pluginData: AddonModAssignPluginData): void {
    if (COMMENTS_EDITOR_FIELD in inputData) {
      pluginData[COMMENTS_FIELD] = inputData[COMMENTS_EDITOR_FIELD];
    }
  }
}
