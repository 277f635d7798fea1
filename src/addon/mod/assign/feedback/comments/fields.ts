/** The field in which the comment is edited. */
export const COMMENTS_EDITOR_FIELD = 'assignfeedbackcomments_editor';
/** The field in which the server gets it. */
export const COMMENTS_FIELD = 'comments';
