/** How many letters of the area stand before the cursor. */
export function countLetters(area: HTMLElement, { anchorNode, anchorOffset }: Selection): number {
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
