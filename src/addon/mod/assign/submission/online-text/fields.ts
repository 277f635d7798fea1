/** The field in which the text is edited. */
export const EDITOR_FIELD = 'onlinetext_editor_text';
/** The field in which the server gets it. */
export const TEXT_FIELD = 'onlinetext';
