/** Boxes and buttons keep the focus after a tap, and nobody writes in them. */
const NO_TEXT = ['button', 'checkbox', 'color', 'file', 'image', 'radio', 'range', 'reset', 'submit'];
/** What happens in a frame, only its page knows: there may be an exercise with an essay. */
const TEXT_FIELDS = `iframe, textarea, [contenteditable="true"], input:not(${NO_TEXT.map((type) => `[type=${type}]`).join()})`;
const PAUSE_MS = 300;
const REST_MS = 2000;

/** Whether what the user types goes into a text. */
export function isTyping(): boolean {
  return !!globalThis.document?.activeElement?.matches(TEXT_FIELDS);
}

/**
 * For dialogs that nobody has asked for: they would take the rest of the sentence. Resolves when the field has been left.
 *
 * @param asking The frame whose page the question comes from. Its user may have tapped there for it.
 */
export async function untilNobodyTypes(asking?: HTMLIFrameElement): Promise<void> {
  while (isTyping() && document.activeElement !== asking) {
    await new Promise((resolve) => setTimeout(resolve, PAUSE_MS));
  }
}

/**
 * For what can't wait until the field is left, because whoever sends with the enter key stays in it. Resolves when no
 * key has been pressed there for two seconds.
 */
export async function untilKeysRest(): Promise<void> {
  // Not by the clock: while the page was busy, the keys have been waiting too, and come only after the next pause.
  let pauses = 0;
  const noteKey = (): void => void (pauses = 0);
  globalThis.document?.addEventListener('keydown', noteKey, true);
  while (isTyping() && pauses * PAUSE_MS < REST_MS) {
    await new Promise((resolve) => setTimeout(resolve, PAUSE_MS));
    pauses++;
  }
  globalThis.document?.removeEventListener('keydown', noteKey, true);
}
