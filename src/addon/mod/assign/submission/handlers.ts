import { inject } from '@angular/core';

import type { AddonModAssignSubmissionHandler } from '../providers/submission-delegate';
import { AddonModAssignSubmissionFileHandler } from './file/handler';
import { AddonModAssignSubmissionOnlineTextHandler } from './online-text/handler';

/** The submission plugins that the application brings along. */
export function submissionHandlers(): AddonModAssignSubmissionHandler[] {
  return [
    inject(AddonModAssignSubmissionOnlineTextHandler),
    inject(AddonModAssignSubmissionFileHandler),
    {
      name: 'AddonModAssignSubmissionComments',
      type: 'comments',
      getComponent: (_injector, _plugin, edit) =>
        edit ? undefined : import('./comments/comments').then((m) => m.AddonModAssignSubmissionCommentsComponent),
      // They are written beside the submission, and never saved with it.
      isEditSupported: () => true,
    },
  ];
}
