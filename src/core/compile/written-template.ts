import { parseMarkup, sanitize, sanitizedShell } from '@providers/utils/sanitizer';

/** Elements that carry files, links and players. Texts know how to treat them. */
const TREATED_IN_TEXTS = 'a, audio, iframe, img, map, math, picture, svg, video';
/** The others mean something to the application, such as "data-on-click". */
const PLAIN_ATTRIBUTE = /^(?!(?:data|bind|on|let|ref|bindon|i18n|ng|core)(?:-|$))[a-z][a-z-]*$/;
/** Editors write the names in addresses like this. */
const ENCODED_NAME = /%5B%5B.*?%5D%5D/gi;
/** Nobody who writes a template knows it. */
const MARK = crypto.randomUUID();

/** Says what stands for a name in an attribute, such as the address of a link. */
export type CoreTextOf = (name: string) => string;

/**
 * Marks a part that stands there several times. What begins before it and ends behind it, such as a table, is drawn around
 * all of them.
 */
export function repeated(html: string): string {
  return `<!--${MARK}-->${html}<!--${MARK}-->`;
}

/**
 * Markup that people have written, with names such as `[[Name]]` where something of the application is to stand. Nothing
 * else in it is more than text and plain elements.
 */
export class CoreWrittenTemplate {
  /** Belongs to no screen, so nothing in it loads. */
  readonly content: HTMLElement;
  /** Those that stand among the text. */
  readonly shownNames = new Set<string>();

  /** By what a reader sees: an editor may have changed the white space in them. */
  private readonly names: Map<string, string>;
  private readonly pattern: RegExp;

  /** @param names As people write them. */
  constructor(html: string, names: string[] = []) {
    this.names = new Map(names.map((name) => [readable(name), name]));
    // The longest first, in case one begins with another. Without names it matches nowhere.
    const patterns = [...this.names.keys()]
      .sort((a, b) => b.length - a.length)
      .map((name) => name.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&').replaceAll(' ', '\\s+'));
    this.pattern = new RegExp(`(${patterns.join('|') || '(?!)'})`, 'u');

    // The parser would take a name like "[[a<b]]" apart.
    const readableHtml = names
      .filter((name) => name.includes('<'))
      .reduce((text, name) => text.replaceAll(name, name.replaceAll('<', '&lt;')), html);
    this.content = parseMarkup(readableHtml);
    wrapRepeated(this.content);
    sanitize(this.content);
    this.prepare();
  }

  isRepeated(element: Element): boolean {
    return element.getAttribute('data-repeated') === MARK;
  }

  /** Whether the element is shown as a text of its own. */
  isText(element: Element): boolean {
    return element.matches(TREATED_IN_TEXTS) && !this.pattern.test(element.textContent!.normalize());
  }

  /** Every second part is a name. */
  split(text: string): string[] {
    return text
      .normalize()
      .split(this.pattern)
      .map((part, index) => (index % 2 ? this.names.get(readable(part))! : part));
  }

  /** The markup of an element, with values for the names in its attributes. */
  fillText(element: Element, textOf: CoreTextOf): string {
    const copy = element.cloneNode(true) as Element;
    [copy, ...copy.querySelectorAll('*')].forEach((part) => this.fill(part, textOf));

    return copy.outerHTML;
  }

  /** The attributes of an element, with values for the names in them. */
  fillAttributes(element: Element, textOf: CoreTextOf): Attr[] {
    const shell = element.cloneNode(false) as Element;
    // Others have written the values, so nobody has looked at the result yet.
    const filled = this.fill(shell, textOf) ? sanitizedShell(shell) : shell;

    return filled instanceof Element
      ? Array.from(filled.attributes).filter(({ name }) => PLAIN_ATTRIBUTE.test(name))
      : [];
  }

  private fill(element: Element, textOf: CoreTextOf): boolean {
    let hasNames = false;
    for (const attribute of element.attributes) {
      const parts = this.split(decodeNames(attribute.value));
      if (parts.length > 1) {
        hasNames = true;
        attribute.value = parts.map((part, index) => (index % 2 ? textOf(part) : part)).join('');
      }
    }

    return hasNames;
  }

  private prepare(): void {
    const document = this.content.ownerDocument;
    // A wide one can be moved to the side.
    for (const table of this.content.querySelectorAll('table')) {
      if (!table.parentElement!.closest('table')) {
        const frame = document.createElement('div');
        frame.className = 'core-template-table';
        table.replaceWith(frame);
        frame.append(table);
      }
    }
    const texts = document.createTreeWalker(this.content, NodeFilter.SHOW_TEXT);
    while (texts.nextNode()) {
      this.split((texts.currentNode as Text).data).forEach((part, index) => index % 2 && this.shownNames.add(part));
    }
  }
}

/** What is open at one of the marks and not at the other stands in the repeated part as a whole. */
function wrapRepeated(content: HTMLElement): void {
  const marks: Node[] = [];
  const comments = content.ownerDocument.createTreeWalker(content, NodeFilter.SHOW_COMMENT);
  while (comments.nextNode()) {
    marks.push(...((comments.currentNode as Comment).data === MARK ? [comments.currentNode] : []));
  }
  if (marks.length !== 2) {
    return;
  }
  const range = content.ownerDocument.createRange();
  range.setStartBefore(marks[0]);
  range.setEndAfter(marks[1]);
  const parent = range.commonAncestorContainer;
  const [first, last] = marks.map((mark) => [...parent.childNodes].find((child) => child.contains(mark))!);
  const wrapper = content.ownerDocument.createElement('div');
  wrapper.setAttribute('data-repeated', MARK);
  parent.insertBefore(wrapper, first);
  while (wrapper.lastChild !== last) {
    wrapper.append(wrapper.nextSibling!);
  }
}

function readable(name: string): string {
  return name.normalize().replace(/\s+/g, ' ');
}

function decodeNames(value: string): string {
  return value.replace(ENCODED_NAME, (name) => {
    try {
      return decodeURIComponent(name);
    } catch {
      return name;
    }
  });
}
