const BLOCKS = 'p, h1, h2, h3, h4, h5, h6, div, li, td, th, dt, dd, blockquote, pre, ul, ol, table';

/**
 * Divides what is bold, coloured or a link at the ends of its lines. The browser makes a heading or a list of each line,
 * and would write the words behind the end twice.
 */
export function endStylesWithLines(area: HTMLElement): void {
  const selection = document.getSelection()!;
  const { anchorNode, anchorOffset, focusNode, focusOffset } = selection;
  const range = selection.getRangeAt(0).cloneRange();
  const ends = Array.from(area.querySelectorAll('br')).filter((end) =>
    range.intersectsNode(end.closest(BLOCKS) ?? area),
  );
  for (const end of ends) {
    for (let style = end.parentElement!; style !== area && !style.matches(BLOCKS); style = end.parentElement!) {
      const rest = style.cloneNode() as Element;
      while (end.nextSibling) {
        rest.append(end.nextSibling);
      }
      style.after(end, ...(rest.hasChildNodes() ? [rest] : []));
      if (!style.hasChildNodes()) {
        style.remove();
      }
    }
  }
  // It has left the texts that were moved.
  if (anchorNode instanceof Text && focusNode instanceof Text) {
    selection.setBaseAndExtent(anchorNode, anchorOffset, focusNode, focusOffset);
  }
}

/** The paragraphs and headings of which something is selected. */
export function findBlocks(area: HTMLElement, range: Range): Element[] {
  return Array.from(area.querySelectorAll('p, h1, h2, h3, h4, h5, h6, div')).filter(
    (block) => !block.querySelector(BLOCKS) && range.intersectsNode(block) && !endsBefore(range, block),
  );
}

/** Three clicks select a paragraph up to the start of the next one. */
function endsBefore({ startContainer, endContainer, endOffset }: Range, block: Element): boolean {
  if (!block.contains(endContainer) || block.contains(startContainer)) {
    return false;
  }
  const selected = document.createRange();
  selected.setStart(block, 0);
  selected.setEnd(endContainer, endOffset);

  return !selected.toString();
}
