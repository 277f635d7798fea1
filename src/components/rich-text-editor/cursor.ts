/** How many letters of the area stand before the cursor. */
export function countLetters(
  area: HTMLElement,
  { anchorNode, anchorOffset }: Pick<Selection, 'anchorNode' | 'anchorOffset'>,
): number {
  const range = document.createRange();
  range.selectNodeContents(area);
  range.setEnd(anchorNode!, anchorOffset);

  return range.toString().length;
}

/** The place behind that many letters. */
export function findLetter(area: HTMLElement, position: number): [Node, number] {
  const texts = document.createTreeWalker(area, NodeFilter.SHOW_TEXT);

  for (let rest = position; texts.nextNode();) {
    const { length } = texts.currentNode as Text;
    if (rest <= length) {
      return [texts.currentNode, rest];
    }
    rest -= length;
  }

  return [area, area.childNodes.length];
}

/** Replaces the text of the area. The cursor stays where it was, by letters, and at the end if it was there. */
export function replaceAll(area: HTMLElement, content: Node): void {
  const selection = document.getSelection();
  const position = selection && area.contains(selection.anchorNode) ? countLetters(area, selection) : undefined;
  const isAtEnd = !area.textContent.slice(position).trim();
  area.replaceChildren(content);
  if (position !== undefined) {
    // To move the selection itself would take the focus from a button that has led here.
    const range = selection!.getRangeAt(0);
    if (isAtEnd) {
      range.selectNodeContents(area.lastChild ?? area);
    } else {
      range.setStart(...findLetter(area, position));
    }
    range.collapse(!isAtEnd);
  }
}
