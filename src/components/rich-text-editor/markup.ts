import { storageAddress } from '@platform/files/entries';
import { SITE_ADDRESS, forgetFileKeys, forgetFileNames } from '@providers/utils/file-names';
import { escapeMarkup } from '@providers/utils/html';
import { parseMarkup, sanitize } from '@providers/utils/sanitizer';

import type { CoreTextSource } from './source';

/** What a text may hold besides words, so that it is not empty. */
const MEDIA = 'img, video, audio, iframe, object, embed, hr, table, input, svg, canvas, math';
const BLOCKS = new Set(
  (
    'ADDRESS ARTICLE ASIDE BLOCKQUOTE DD DETAILS DIV DL DT FIELDSET FIGURE FOOTER H1 H2 H3 H4 H5 H6 HEADER HR IFRAME MAIN ' +
    'NAV OL P PRE SECTION TABLE UL'
  ).split(' '),
);
/** Elements that a browser's editing makes, and those that say the same today. */
const TODAY: Record<string, string> = { B: 'strong', I: 'em', STRIKE: 's' };

/** Comes along with a text and is no part of it: the remarks of others, and what stands for a formula besides itself. */
const BESIDE_TEXT = '.msocomanchor, [style*="mso-element:comment-list"], .katex-html, annotation, math br';

/** Holds the frame that an element stands in for. */
const FRAME = 'data-core-frame';

/** With fewer paragraphs nobody notices how long it takes to paste them one by one. */
const MANY = 30;

/** What stays of a pasted text, with the attributes that mean something without the page that it comes from. */
const PASTED: Record<string, string[]> = {
  A: ['href'],
  BLOCKQUOTE: [],
  BR: [],
  CAPTION: [],
  CODE: [],
  DEL: [],
  EM: [],
  H1: [],
  H2: [],
  H3: [],
  H4: [],
  H5: [],
  H6: [],
  HR: [],
  IMG: ['src', 'alt', 'width', 'height'],
  INS: [],
  LI: [],
  OL: ['start'],
  P: [],
  PRE: [],
  S: [],
  STRONG: [],
  SUB: [],
  SUP: [],
  TABLE: [],
  TBODY: [],
  TD: ['colspan', 'rowspan'],
  TFOOT: [],
  TH: ['colspan', 'rowspan', 'scope'],
  THEAD: [],
  TR: [],
  U: [],
  UL: [],
};

export function isEmptyText(element: Element): boolean {
  return !element.textContent?.trim() && !element.querySelector(MEDIA);
}

/** Makes elements of a text that may be shown and edited. */
export function toElements(html: string): DocumentFragment {
  const container = parseMarkup(html);
  sanitize(container);

  return moveChildren(container, document.createDocumentFragment());
}

/** Frames would load pages of others into the text that is edited, so their names stand in for them. */
export function replaceFrames(content: DocumentFragment): void {
  content.querySelectorAll(`[${FRAME}]`).forEach((element) => element.removeAttribute(FRAME));
  for (const frame of Array.from(content.querySelectorAll('iframe'))) {
    const standIn = document.createElement('cite');
    standIn.contentEditable = 'false';
    standIn.setAttribute(FRAME, frame.outerHTML);
    standIn.textContent = frame.title || /\/\/([^/?#]+)/.exec(frame.src)?.[1] || 'iframe';
    frame.replaceWith(standIn);
  }
}

/**
 * The text that stands in the editing area, without the traces that editing leaves. Blocks that nobody has touched are as
 * they came.
 *
 * @param authored Styles that somebody chose (`styleOf`); the browser makes others when it joins lines.
 * @param source What the area was filled with.
 */
export function readArea(area: HTMLElement, authored: Set<string>, source?: CoreTextSource): string {
  if (isEmptyText(area)) {
    return '';
  }
  // Nothing runs there of what comes back into the text.
  const copy = document.implementation.createHTMLDocument('').importNode(area, true);
  const originals = area.querySelectorAll('[style], span, font');
  copy.querySelectorAll('[style], span, font').forEach((element, index) => {
    if (!authored.has(styleOf(originals[index]))) {
      element.removeAttribute('style');
      if (/^(SPAN|FONT)$/.test(element.tagName)) {
        unwrap(element);
      }
    }
  });
  copy
    .querySelectorAll(`[${FRAME}]`)
    .forEach((element) => element.replaceWith(toElements(element.getAttribute(FRAME)!)));
  giveAddresses(copy);
  source?.restore(copy);

  return (
    source?.matching(copy) ??
    splitBlocks(copy)
      .map((nodes) => {
        const block = copy.ownerDocument.createElement('div');
        const isUntouched = source?.isUntouched(nodes);
        block.append(...nodes);
        if (!isUntouched) {
          tidy(block);
        }

        return isUntouched ? block.innerHTML : withoutFixedSpaces(block.innerHTML);
      })
      .join('')
  );
}

/** The same for all parts into which the browser has divided an element. */
export function styleOf(element: Element): string {
  return /^(SPAN|FONT)$/.test(element.tagName)
    ? (element.cloneNode() as Element).outerHTML
    : element.getAttribute('style')!;
}

/** Blocks one by one, and the lines between them. */
function splitBlocks(area: Element): ChildNode[][] {
  const blocks: ChildNode[][] = [];
  let isInLine = false;
  for (const node of area.childNodes) {
    const isBlock = BLOCKS.has(node.nodeName);
    if (isInLine && !isBlock) {
      blocks[blocks.length - 1].push(node);
    } else {
      blocks.push([node]);
    }
    isInLine = !isBlock;
  }

  return blocks;
}

function tidy(block: HTMLElement): void {
  // Icons are such elements, too, with a class, and their site looks for them by name.
  block
    .querySelectorAll(`:is(${Object.keys(TODAY).join()}):not([class])`)
    .forEach((element) => rename(element, TODAY[element.tagName]));
  block.querySelectorAll(':is(strong, em, u, s):empty:not([class])').forEach((element) => element.remove());
  wrapLines(block);
}

/** Browsers put them where the style changes, and no line can end there. */
function withoutFixedSpaces(html: string): string {
  return html
    .replace(/([^\s>;])((?:<\/?(?:strong|em|u|s)>)+)&nbsp;(?=[^\s<&])/g, '$1$2 ')
    .replace(/([^\s>;])&nbsp;((?:<\/?(?:strong|em|u|s)>)+)(?=[^\s<&])/g, '$1 $2');
}

/**
 * A text from the clipboard: its words and their meaning, and not the looks of the program that it comes from.
 *
 * @param given What stood in the area before, and may come back into it.
 */
export function cleanPasted(html: string, given = ''): string {
  const container = parseMarkup(forgetFileKeys(forgetFileNames(html, given)));
  container.querySelectorAll(BESIDE_TEXT).forEach((element) => element.remove());
  makeLists(container);
  sanitize(container);
  keepSpaces(container);
  giveAddresses(container);
  // A document from the disk speaks of pictures that lie on the disk, and others can't open what this device has stored.
  container
    .querySelectorAll(`img:not([src^="http"]), img[src^="${storageAddress()}"]`)
    .forEach((picture) => picture.remove());

  for (const element of Array.from(container.querySelectorAll<HTMLElement>(':not(math, math *)')).reverse()) {
    cleanElement(element);
  }
  container
    .querySelectorAll('strong strong, em em, u u, s s, h1 strong, h2 strong, h3 strong, h4 strong, li > p:only-child')
    .forEach(unwrap);
  container.querySelectorAll('p, h1, h2, h3, h4, h5, h6').forEach((block) => isEmptyText(block) && block.remove());
  if (Array.from(container.children).some(({ tagName }) => BLOCKS.has(tagName))) {
    wrapLines(container);
  }
  // One paragraph joins the line that it is put into, which may stand in a list.
  const [first, second] = container.children;

  return (first?.tagName === 'P' && !second ? first : container).innerHTML.trim();
}

/** For the browser's command, which looks at all paragraphs for each new one that stands by itself. */
export function holdTogether(markup: string): string {
  return markup.split('</p>').length > MANY ? `<div>${markup}</div>` : markup;
}

export function textToMarkup(text: string): string {
  const paragraphs = text.replace(/\r\n?/g, '\n').split(/\n{2,}/);

  return paragraphs
    .map((paragraph) => (paragraphs.length > 1 ? `<p>${linesToMarkup(paragraph)}</p>` : linesToMarkup(paragraph)))
    .join('');
}

/** Markup shows several spaces as one, and programs without their indents. */
function linesToMarkup(text: string): string {
  return escapeMarkup(text)
    .replace(/\t/g, '    ')
    .replace(/ (?= )/g, '&nbsp;')
    .replace(/\n/g, '<br>');
}

/** The program that a text comes from says where its spaces and lines count. */
function keepSpaces(container: HTMLElement): void {
  const walker = document.createTreeWalker(container, NodeFilter.SHOW_TEXT);
  const texts: Text[] = [];
  while (walker.nextNode()) {
    texts.push(walker.currentNode as Text);
  }
  for (const text of texts.filter(({ data }) => /\s\s|[\n\t]/.test(data))) {
    const style = text.parentElement!.closest('[style*="white-space"]')?.getAttribute('style') ?? '';
    if (/white-space[a-z-]*:\s*(pre|break)/.test(style) && !text.parentElement!.closest('pre')) {
      text.replaceWith(...parseMarkup(linesToMarkup(text.data)).childNodes);
    }
  }
}

function giveAddresses(container: Element): void {
  container.querySelectorAll(`[src][${SITE_ADDRESS}]`).forEach((element) => {
    element.setAttribute('src', element.getAttribute(SITE_ADDRESS)!);
    element.removeAttribute(SITE_ADDRESS);
  });
}

function cleanElement(element: HTMLElement): void {
  const { style, tagName } = element;
  if (style.display === 'none') {
    element.remove();

    return;
  }
  const decoration = style.textDecorationLine || style.textDecoration;
  const weight = style.fontWeight;
  const isBold = weight === 'bold' || Number(weight) >= 600;
  // What the element means, in place of how it looks.
  const meanings = [
    isBold && tagName !== 'B' && 'strong',
    style.fontStyle === 'italic' && 'em',
    decoration.includes('underline') && tagName !== 'A' && tagName !== 'U' && 'u',
    decoration.includes('line-through') && 's',
    style.verticalAlign === 'super' && 'sup',
    style.verticalAlign === 'sub' && 'sub',
  ].filter((name) => !!name) as string[];
  const isPlainBold = tagName === 'B' && (weight === 'normal' || Number(weight) < 600) && !!weight;

  if (element.textContent?.trim() && !/^(TABLE|TBODY|THEAD|TFOOT|TR|UL|OL)$/.test(tagName)) {
    for (const name of meanings) {
      const wrapper = element.ownerDocument.createElement(name);
      element.append(moveChildren(element, wrapper));
    }
  }

  const target = isPlainBold ? element : TODAY[tagName] ? rename(element, TODAY[tagName]) : element;
  const attributes = isPlainBold ? undefined : PASTED[target.tagName];
  if (attributes) {
    Array.from(target.attributes)
      .filter(({ name }) => !attributes.includes(name))
      .forEach(({ name }) => target.removeAttribute(name));
  } else if (BLOCKS.has(target.tagName) && !Array.from(target.children).some((child) => BLOCKS.has(child.tagName))) {
    const paragraph = rename(target, 'p');
    Array.from(paragraph.attributes).forEach(({ name }) => paragraph.removeAttribute(name));
  } else {
    unwrap(target);
  }
}

/** Office programs write the items of a list as paragraphs with a dot or a number in front. */
function makeLists(container: HTMLElement): void {
  const lists: { element: HTMLElement; level: number }[] = [];
  let previous: Element | undefined;

  for (const paragraph of Array.from(container.querySelectorAll<HTMLElement>('p'))) {
    const match = /mso-list:\s*(?!ignore|none)\S+\s+level(\d+)/i.exec(paragraph.getAttribute('style') ?? '');
    if (!match) {
      continue;
    }
    const level = Number(match[1]);
    const marker = Array.from(paragraph.querySelectorAll('span')).find((span) =>
      /mso-list:\s*ignore/i.test(span.getAttribute('style') ?? ''),
    );
    const isOrdered = /^\s*\(?\w{1,4}[.)]/.test(marker?.textContent ?? '');
    marker?.remove();

    if (paragraph.previousElementSibling !== previous) {
      lists.length = 0;
    }
    while (lists.length && lists[lists.length - 1].level > level) {
      lists.pop();
    }
    let list = lists[lists.length - 1];
    if (list?.level !== level) {
      const element = container.ownerDocument.createElement(isOrdered ? 'ol' : 'ul');
      const parent = list?.element.lastElementChild;
      if (parent) {
        parent.append(element);
      } else {
        paragraph.before(element);
      }
      list = { element, level };
      lists.push(list);
    }
    const item = container.ownerDocument.createElement('li');
    list.element.append(moveChildren(paragraph, item));
    paragraph.remove();
    previous = lists[0].element;
  }
}

/** Lines that stand in no block become paragraphs, and no paragraph holds another block. */
function wrapLines(container: HTMLElement): void {
  container.querySelectorAll('p > ul, p > ol, p > table, p > p, p > h1, p > h2, p > h3').forEach((block) => {
    if (block.parentElement?.tagName === 'P') {
      unwrap(block.parentElement);
    }
  });

  let paragraph: HTMLElement | undefined;
  for (const node of Array.from(container.childNodes)) {
    if (BLOCKS.has(node.nodeName)) {
      const block = node as Element;
      paragraph = undefined;
      if (block.tagName === 'DIV' && !block.attributes.length && !block.querySelector('p, div, ul, ol, table')) {
        rename(block, 'p');
      }
    } else if (paragraph || node.textContent?.trim() || node.nodeType === Node.ELEMENT_NODE) {
      if (!paragraph) {
        paragraph = container.ownerDocument.createElement('p');
        node.before(paragraph);
      }
      paragraph.append(node);
    }
  }
}

function rename(element: Element, name: string): HTMLElement {
  const renamed = element.ownerDocument.createElement(name);
  Array.from(element.attributes).forEach((attribute) => renamed.setAttribute(attribute.name, attribute.value));
  element.replaceWith(moveChildren(element, renamed));

  return renamed;
}

function unwrap(element: Element): void {
  element.replaceWith(...element.childNodes);
}

function moveChildren<T extends Node>(from: Element, to: T): T {
  while (from.firstChild) {
    to.appendChild(from.firstChild);
  }

  return to;
}
