import { findLeaf, keepSelection, toPlace } from './cursor';
import { isEmptyText } from './markup';

/** They hold lines and nothing else, so one takes the place of the other. */
const TEXT_BLOCKS = 'p, h1, h2, h3, h4, h5, h6, pre, div';

/** Makes paragraphs or headings of the lines of which something is selected. */
export function formatLines(area: HTMLElement, name: string): void {
  keepSelection(() => {
    const lines = selectLines(area);
    while (lines.length) {
      const run = lines.shift()!;
      while (lines[0]?.[0] === run.at(-1)!.nextSibling) {
        run.push(...lines.shift()!);
      }
      formatRun(area, run, name);
    }
  });
}

/**
 * Divides what is bold, coloured or a link at the ends of its lines. The browser makes a list of each line, and would write
 * the words behind the end twice.
 */
export function endStylesWithLines(area: HTMLElement): void {
  const range = document.getSelection()!.getRangeAt(0);
  const ends = Array.from(area.querySelectorAll('br')).filter((end) => range.intersectsNode(boxOf(end)));
  if (ends.some((end) => end.parentElement !== boxOf(end))) {
    keepSelection(() => ends.forEach(endStyles));
  }
}

/** The browser mixes up the paragraphs of an item when something comes between them. */
export function isInLongItem(area: HTMLElement): boolean {
  const { anchorNode } = document.getSelection()!;
  const box = anchorNode && boxOf(anchorNode);
  const item = box?.closest('li');

  return !!item && item !== box && area.contains(item) && item.children.length > 1;
}

/** What stands behind the cursor becomes the next item. */
export function divideItem(): void {
  const selection = document.getSelection()!;
  if (!selection.isCollapsed) {
    document.execCommand('delete');
  }
  const line = boxOf(selection.anchorNode!);
  const item = line.closest('li')!;
  const rest = document.createRange();
  rest.selectNodeContents(item);
  rest.setStart(selection.anchorNode!, selection.anchorOffset);
  const next = item.cloneNode() as Element;
  next.append(rest.extractContents());
  item.after(next);
  for (const part of [line, next.firstElementChild!]) {
    if (isEmptyText(part)) {
      part.innerHTML = '<br>';
    }
  }
  selection.collapse(...toPlace(findLeaf(next, 0)));
}

function endStyles(end: Element): void {
  const box = boxOf(end);
  for (let style = end.parentElement!; style !== box; style = end.parentElement!) {
    style.after(end, ...takeRest(style, end));
    if (!style.hasChildNodes()) {
      style.remove();
    }
  }
}

/** Takes what stands behind a child out of its parent, in an element like that: none if there is nothing. */
function takeRest(parent: Element, child: Node): Element[] {
  const rest = parent.cloneNode() as Element;
  while (child.nextSibling) {
    rest.append(child.nextSibling);
  }

  return rest.hasChildNodes() ? [rest] : [];
}

/** Lines that follow one another in the same box. */
function formatRun(area: HTMLElement, run: ChildNode[], name: string): void {
  const box = run[0].parentElement!;
  const isText = box !== area && box.matches(TEXT_BLOCKS) && !Array.from(box.childNodes).some(isBlock);
  if (!isText && name === 'p' && box !== area) {
    // Items and cells need no paragraph.
    return;
  }
  const block = document.createElement(name);
  if (isText) {
    Array.from(box.attributes).forEach((attribute) => block.setAttribute(attribute.name, attribute.value));
    box.after(block, ...takeRest(box, run.at(-1)!));
  } else {
    run[0].before(block);
  }
  block.append(...run);
  if (isText && !box.hasChildNodes()) {
    box.remove();
  }
}

/** The lines of which something is selected, each with the `br` that ends it. */
function selectLines(area: HTMLElement): ChildNode[][] {
  endStylesWithLines(area);
  const { startContainer, startOffset, endContainer, endOffset } = document.getSelection()!.getRangeAt(0);
  const [first] = findLeaf(startContainer, startOffset);
  const [last, lettersOfLast] = findLeaf(endContainer, endOffset);
  const nodes = document.createTreeWalker(area);
  nodes.currentNode = first;
  const leaves = [first];
  while (nodes.currentNode !== last && nodes.nextNode()) {
    leaves.push(nodes.currentNode);
  }
  if (last !== first && !lettersOfLast) {
    // Who selects a paragraph with the arrow keys gets as far as the start of the next one.
    leaves.pop();
  }
  const boxes = new Set<Element>();
  const selected = new Set<Node>();
  for (const leaf of leaves.filter((node) => !node.hasChildNodes())) {
    const box = boxOf(leaf);
    boxes.add(box);
    selected.add(childOf(box, leaf));
  }

  return Array.from(boxes).flatMap((box) => linesOf(box).filter((line) => line.some((node) => selected.has(node))));
}

function linesOf(box: Element): ChildNode[][] {
  const lines: ChildNode[][] = [];
  let isOpen = false;
  for (const node of box.childNodes) {
    if (isBlock(node)) {
      isOpen = false;
    } else {
      if (!isOpen) {
        lines.push([]);
      }
      lines.at(-1)!.push(node);
      isOpen = node.nodeName !== 'BR';
    }
  }

  // Between blocks there are spaces that nobody sees.
  return lines.filter((line) => line.some((node) => node instanceof Element || node.textContent!.trim()));
}

/** The nearest element around it that isn't part of a line. */
function boxOf(node: Node): Element {
  let box = node.parentElement!;
  while (!isBlock(box)) {
    box = box.parentElement!;
  }

  return box;
}

function childOf(box: Element, node: Node): Node {
  return node.parentNode === box ? node : childOf(box, node.parentNode!);
}

function isBlock(node: Node): boolean {
  return node instanceof Element && !/^(inline|none|contents)/.test(getComputedStyle(node).display);
}
