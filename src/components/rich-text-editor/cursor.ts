/** A place in a text, by the numbers of the nodes around it: the same in a copy. */
export type Place = number[];

/** What stands before the cursor. */
export function textBefore(area: HTMLElement, { anchorNode, anchorOffset }: Selection): string {
  const range = document.createRange();
  range.selectNodeContents(area);
  range.setEnd(anchorNode!, anchorOffset);

  return range.toString();
}

/** Puts the cursor back behind a text. Commands drop unseen spaces between lines, so only its letters count. */
export function returnBehind(area: HTMLElement, text: string): void {
  const selection = document.getSelection()!;
  const letters = countLetters(text);
  if (countLetters(textBefore(area, selection)) !== letters) {
    const { textContent } = area;
    let position = 0;
    for (let rest = letters; rest && position < textContent.length; position++) {
      rest -= countLetters(textContent[position]);
    }
    selection.collapse(...findLetter(area, position + /[ \t\r\n]*$/.exec(text)![0].length));
  }
}

/** Fixed spaces are seen, and count. */
function countLetters(text: string): number {
  return text.replace(/[ \t\r\n]/g, '').length;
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

/** @returns Nothing when the place isn't in the area. */
export function placeOf(area: HTMLElement, node: Node | null, offset: number): Place | undefined {
  if (!area.contains(node)) {
    return undefined;
  }
  const place = [offset];
  for (let inner = node!; inner !== area; inner = inner.parentNode!) {
    place.unshift(indexOf(inner));
  }

  return place;
}

export function findPlace(area: HTMLElement, place: Place): [Node, number] {
  const node = place.slice(0, -1).reduce<Node>((outer, index) => outer.childNodes[index] ?? outer, area);

  return [node, Math.min(place.at(-1)!, node instanceof Text ? node.length : node.childNodes.length)];
}

/** Lets elements around the text be replaced: the selection stays with its letters. */
export function keepSelection(change: () => void): void {
  const selection = document.getSelection()!;
  const { anchorNode, anchorOffset, focusNode, focusOffset } = selection;
  const anchor = findLeaf(anchorNode!, anchorOffset);
  const focus = findLeaf(focusNode!, focusOffset);
  change();
  selection.setBaseAndExtent(...toPlace(anchor), ...toPlace(focus));
}

/** Three clicks select a paragraph up to the start of the next one, which would join whatever is written in its place. */
export function endSelectionWithLine(): void {
  const selection = document.getSelection()!;
  if (`${selection}`.endsWith('\n')) {
    const { startContainer, startOffset, endContainer, endOffset } = selection.getRangeAt(0);
    selection.setBaseAndExtent(startContainer, startOffset, endContainer, endOffset);
    selection.modify('extend', 'backward', 'character');
  }
}

/** Replaces the text of the area. The cursor stays before the same letters, however much was written in front of them. */
export function replaceAll(area: HTMLElement, content: Node): void {
  const selection = document.getSelection();
  const position = selection && area.contains(selection.anchorNode) ? textBefore(area, selection).length : undefined;
  const rest = area.textContent.slice(position);
  area.replaceChildren(content);
  if (position !== undefined) {
    // To move the selection itself would take the focus from a button that has led here.
    const range = selection!.getRangeAt(0);
    const isAtEnd = !rest.trim();
    if (isAtEnd) {
      range.selectNodeContents(area.lastChild ?? area);
    } else {
      const { textContent } = area;
      range.setStart(...findLetter(area, textContent.endsWith(rest) ? textContent.length - rest.length : position));
    }
    range.collapse(!isAtEnd);
  }
}

/** The text, picture or end of a line at a place, and where in it the place is. */
export function findLeaf(node: Node, offset: number): [Node, number] {
  const { childNodes, lastChild } = node;
  if (!lastChild) {
    return [node, offset];
  }

  return offset < childNodes.length
    ? findLeaf(childNodes[offset], 0)
    : findLeaf(lastChild, lastChild instanceof Text ? lastChild.length : lastChild.childNodes.length || 1);
}

/** Where the cursor can be: a picture or the end of a line has none in it. */
export function toPlace([node, offset]: [Node, number]): [Node, number] {
  return node instanceof Text ? [node, offset] : [node.parentNode!, indexOf(node) + offset];
}

function indexOf(node: Node): number {
  return Array.prototype.indexOf.call(node.parentNode!.childNodes, node);
}
