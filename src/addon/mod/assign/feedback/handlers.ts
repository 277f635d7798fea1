import type { AddonModAssignFeedbackHandler } from '../providers/feedback-delegate';
import { AddonModAssignFeedbackCommentsHandler } from './comments/handler';

/** The feedback plugins that the application brings along. */
export function feedbackHandlers(): AddonModAssignFeedbackHandler[] {
  return [
    new AddonModAssignFeedbackCommentsHandler(),
    {
      name: 'AddonModAssignFeedbackEditPdf',
      type: 'editpdf',
      getComponent: () => import('./files/files').then((m) => m.AddonModAssignFeedbackEditPdfComponent),
    },
    {
      name: 'AddonModAssignFeedbackFile',
      type: 'file',
      getComponent: () => import('./files/files').then((m) => m.AddonModAssignFeedbackFileComponent),
    },
  ];
}
