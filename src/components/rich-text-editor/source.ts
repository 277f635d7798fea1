import { parseMarkup, sanitize, sanitizedShell } from '@providers/utils/sanitizer';

/** Numbers what the editing area lacks something of. */
const KEPT = 'data-core-kept';
/** Their parts mean nothing one by one. */
const DRAWINGS = 'svg, math';
const BLOCKS =
  'address, article, blockquote, div, dl, fieldset, h1, h2, h3, h4, h5, h6, hr, ol, p, pre, section, table, ul';

/** What may not come to the screen as it is: an element's attributes, the element around its content, or all of it. */
interface Part {
  lacks: 'attributes' | 'element' | 'all';
  original: Node;
  markup: string;
}

/**
 * A text as it came from its site. Scripts, style rules, forms, comments and the targets of links may not come to the
 * screen, and yet belong to the text: what nobody has touched stays as it was.
 */
export class CoreTextSource {
  /** For the editing area. */
  readonly content = document.createDocumentFragment();

  private readonly parts: Part[] = [];
  private readonly blocks: Set<string>;
  private readonly whole: string;

  /** @param given What the screen has given, where that was changed for the area: plain text, for one. */
  constructor(
    html: string,
    private readonly given = html,
  ) {
    const container = parseMarkup(html);
    container.querySelectorAll(`[${KEPT}]`).forEach((element) => element.removeAttribute(KEPT));
    this.whole = container.innerHTML;
    this.blocks = new Set(Array.from(container.childNodes, markupOf));
    this.replaceHidden(container);
    sanitize(container);
    container.querySelectorAll<HTMLElement>(`cite[${KEPT}]`).forEach((standIn) => {
      standIn.contentEditable = 'false';
      standIn.hidden = !standIn.textContent && !standIn.firstElementChild;
    });
    this.content.append(...container.childNodes);
  }

  /** What the area lacks, as it stands in the text. */
  get hidden(): string[] {
    return this.parts.map(({ markup }) => markup);
  }

  /**
   * Gives a copy of the area back what the area lacks. The copy has to belong to a document of its own: in that of the
   * screen a handler could run.
   *
   * @param known Only these parts come back.
   */
  restore(copy: Element, known?: Set<string>): void {
    // The inner ones first.
    for (const element of Array.from(copy.querySelectorAll(`[${KEPT}]`)).reverse()) {
      const part = this.parts[Number(element.getAttribute(KEPT))];
      element.removeAttribute(KEPT);
      const isBack = !!part && (known?.has(part.markup) ?? true);
      if (part?.lacks === 'all') {
        element.replaceWith(...(isBack ? [copy.ownerDocument.importNode(part.original, true)] : []));
      } else if (part?.lacks === 'element') {
        const shell = copy.ownerDocument.importNode(part.original as Element);
        shell.append(...element.childNodes);
        element.replaceWith(...(isBack ? [shell] : shell.childNodes));
      } else if (isBack) {
        Array.from((part.original as Element).attributes)
          .filter(({ name }) => !element.hasAttribute(name))
          .forEach(({ name, value }) => element.setAttribute(name, value));
      }
    }
  }

  isUntouched(nodes: Node[]): boolean {
    return nodes.every((node) => this.blocks.has(markupOf(node)));
  }

  /** The text as it was given, when a restored copy says nothing else. */
  matching(copy: Element): string | undefined {
    return copy.innerHTML === this.whole ? this.given : undefined;
  }

  /** Puts something that may be shown in the place of what may not. */
  private replaceHidden(container: HTMLElement): void {
    const originals = listNodes(container.cloneNode(true));
    const nodes = listNodes(container);
    const number = (node: Node, value: number): void => (node as Partial<Element>).setAttribute?.(KEPT, String(value));
    nodes.forEach(number);
    const shown = container.cloneNode(true) as HTMLElement;
    sanitize(shown);
    const twins = new Map(Array.from(shown.querySelectorAll(`[${KEPT}]`), (twin) => [twin.getAttribute(KEPT), twin]));

    nodes.forEach((node, index) => {
      const original = originals[index];
      const lacks = container.contains(node) && findLack(original, twins.get(String(index)));
      if (node instanceof Element) {
        node.removeAttribute(KEPT);
      }
      if (!lacks) {
        return;
      }
      const isWhole = lacks === 'all';
      const part = this.parts.push({ original, lacks, markup: markupOf(original.cloneNode(isWhole)) }) - 1;
      let standIn = node;
      if (lacks === 'element') {
        standIn = container.ownerDocument.createElement((original as Element).querySelector(BLOCKS) ? 'div' : 'span');
        (standIn as Element).append(...node.childNodes);
      } else if (isWhole) {
        standIn = container.ownerDocument.createElement('cite');
        // Of a film or a game the user should know that it is there, and of a formula or a drawing as much as may be shown.
        standIn.textContent = /^(object|embed|applet)$/.test((original as Element).localName) ? nameOf(original) : '';
        if (original instanceof Element && original.matches(DRAWINGS)) {
          (standIn as Element).append(original.cloneNode(true));
        }
      }
      number(standIn, part);
      if (standIn !== node) {
        (node as ChildNode).replaceWith(standIn);
      }
    });
  }
}

/** The text without what may not be shown, but for what had stood in it before somebody has written into it. */
export function cleanSource(html: string, given = ''): string {
  const source = new CoreTextSource(html);
  const known = new Set(new CoreTextSource(given).hidden);
  if (source.hidden.every((markup) => known.has(markup))) {
    return html;
  }
  const container = document.implementation.createHTMLDocument('').createElement('div');
  container.append(source.content);
  container.querySelectorAll('[contenteditable]').forEach((element) => element.removeAttribute('contenteditable'));
  source.restore(container, known);

  return container.innerHTML;
}

function listNodes(root: Node): Node[] {
  const nodes: Node[] = [];
  const walker = document.createTreeWalker(root, NodeFilter.SHOW_ELEMENT | NodeFilter.SHOW_COMMENT);
  while (walker.nextNode()) {
    if (!walker.currentNode.parentElement?.closest(DRAWINGS)) {
      nodes.push(walker.currentNode);
    }
  }

  return nodes;
}

/** @param shown The same element as it may be shown, if it may. */
function findLack(original: Node, shown?: Element): Part['lacks'] | undefined {
  if (!(original instanceof Element)) {
    return 'all';
  }
  if (!shown) {
    return original.textContent?.trim() && sanitizedShell(original) === true ? 'element' : 'all';
  }
  const copy = shown.cloneNode(original.matches(DRAWINGS)) as Element;
  copy.removeAttribute(KEPT);
  if (original.matches(DRAWINGS)) {
    return copy.outerHTML === original.outerHTML ? undefined : 'all';
  }

  return Array.from(original.attributes).some(({ name }) => !copy.hasAttribute(name)) ? 'attributes' : undefined;
}

function nameOf(original: Node): string {
  const element = original as HTMLObjectElement;

  return element.title || /\/\/([^/?#]+)/.exec(element.getAttribute('data') ?? '')?.[1] || element.localName;
}

function markupOf(node: Node): string {
  if (node instanceof Element) {
    return node.outerHTML;
  }
  const holder = document.createElement('p');
  holder.append(node.cloneNode(true));

  return holder.innerHTML;
}
