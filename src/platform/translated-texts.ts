/**
 * A browser that translates puts an element of its own in the place of each text. Angular goes on with the text that was
 * there: numbers would stand still, and words that have gone would stay. So a text that changes takes its place back, and
 * is translated again.
 */
export function keepTextsInPlace(): void {
  const translations = new WeakMap<Node, ChildNode>();
  const changes = new MutationObserver((records) => {
    for (const { type, target, addedNodes, removedNodes, previousSibling } of records) {
      const text = removedNodes[0] as ChildNode | undefined;
      const translation = (addedNodes[0] ?? previousSibling) as ChildNode | null;
      if (type === 'characterData') {
        translations.get(target)?.replaceWith(target);
      } else if (
        text?.nodeName === '#text' &&
        translation?.nodeName === 'FONT' &&
        // Editing makes such elements, too, for colours.
        !(target as HTMLElement).isContentEditable
      ) {
        translations.set(text, translation);
        changes.observe(text, { characterData: true });
        text.remove = () => [text, translation].forEach((node) => node.replaceWith());
      }
    }
  });
  changes.observe(document.body, { childList: true, subtree: true });
}
