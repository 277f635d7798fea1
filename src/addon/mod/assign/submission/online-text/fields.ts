/** The field in which the text is edited. */
export const EDITOR_FIELD = 'onlinetext_editor_text';
/** The field in which the server gets it. */
export const TEXT_FIELD = 'onlinetext';

/** What stands in the form when the site gets this. */
export function toFields({ [TEXT_FIELD]: text, ...others }: Record<string, unknown>): Record<string, unknown> {
  return text === undefined ? others : { ...others, [EDITOR_FIELD]: text };
}

export function fromFields({ [EDITOR_FIELD]: text, ...others }: Record<string, unknown>): Record<string, unknown> {
  return text === undefined ? others : { ...others, [TEXT_FIELD]: text };
}
