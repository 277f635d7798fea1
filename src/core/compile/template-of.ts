import { parseMarkup, sanitize } from '@providers/utils/sanitizer';

/** Elements that carry files, links and players. Texts know how to treat them. */
const TREATED_IN_TEXTS = 'a, audio, iframe, img, map, math, picture, svg, video';
/** The rest means something in a template, such as "data-on-click". */
const PLAIN_ATTRIBUTE = /^(?!(?:data|bind|on|let|ref|bindon|i18n|ng|core)(?:-|$))[a-z][a-z-]*$/;
/** Nothing in it can lie over the rest of the screen. */
const IN_PLACE = 'position: relative; overflow: clip; overflow-clip-margin: 4px; contain: layout';
const VOID = /^(area|br|col|hr|img|input|wbr)$/;
/** Editors write the names in addresses like this. */
const ENCODED_NAME = /%5B%5B.*?%5D%5D/gi;
/** Nobody who writes a template knows it. */
const MARK = crypto.randomUUID();

/** What stands in for a name in a template. Both are code. */
export interface CoreTemplateTag {
  /** Among the text: elements. */
  element?: string;
  /** In an attribute, such as the address of a link: an expression that gives a text. */
  value?: string;
}

export interface CoreTemplateOptions {
  /** By the names that people write, such as `[[Name]]`. */
  tags?: Record<string, CoreTemplateTag>;
  /** What stands before and behind the part that `repeated` marks: `['@for (entry of entries; track entry.id) {', '}']`. */
  loop?: (isInTable: boolean) => [begin: string, end: string];
  /** Class of the element around it all, for the look of tables and pictures, or for the `prefix` of a `core-style`. */
  cssClass?: string;
  /** The place that the files of the texts are stored for. */
  component?: string;
  componentId?: string | number;
}

/**
 * Marks a part that stands there several times. What begins before it and ends behind it, such as a table, is drawn around
 * all of them.
 */
export function repeated(html: string): string {
  return `<!--${MARK}-->${html}<!--${MARK}-->`;
}

/**
 * Turns markup that people have written into a template that shows just that: nothing in it is an expression, an event
 * or a part of the application, but for what stands in for names.
 */
export function templateOf(html: string, options: CoreTemplateOptions = {}): string {
  const writer = new TemplateWriter(options);
  const content = parseMarkup(writer.protectNames(html));
  wrapRepeated(content);
  sanitize(content);

  return `<div style="${IN_PLACE}"><div class="${options.cssClass ?? 'core-template'}">${writer.writeAll(content)}</div></div>`;
}

class TemplateWriter {
  /** By their names as a reader sees them: an editor may have changed the white space in them. */
  private readonly tags: Map<string, CoreTemplateTag>;
  private readonly names: RegExp;

  constructor(private readonly options: CoreTemplateOptions) {
    this.tags = new Map(Object.entries(options.tags ?? {}).map(([name, tag]) => [readable(name), tag]));
    // The longest first, in case one begins with another. Without names it matches nowhere.
    const names = [...this.tags.keys()]
      .sort((a, b) => b.length - a.length)
      .map((name) => name.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&').replaceAll(' ', '\\s+'));
    this.names = new RegExp(`(${names.join('|') || '(?!)'})`, 'u');
  }

  /** The parser would take a name like "[[a<b]]" apart. */
  protectNames(html: string): string {
    return Object.keys(this.options.tags ?? {})
      .filter((name) => name.includes('<'))
      .reduce((text, name) => text.replaceAll(name, name.replaceAll('<', '&lt;')), html);
  }

  writeAll(parent: Element): string {
    return Array.from(parent.childNodes, (node) => this.write(node)).join('');
  }

  private write(node: Node): string {
    if (node instanceof Text) {
      return this.split(node.data)
        .map((part, index) => (index % 2 ? (this.tagOf(part).element ?? '') : escape(part)))
        .join('');
    }
    if (!(node instanceof Element)) {
      return '';
    }
    if (node.getAttribute('data-repeated') === MARK) {
      const [begin, end] = this.options.loop!(!!node.closest('table'));

      return begin + this.writeAll(node) + end;
    }
    if (node.matches(TREATED_IN_TEXTS) && this.split(node.textContent ?? '').length === 1) {
      return this.writeText(node);
    }
    const name = node.localName;
    const element = `<${name}${this.writeAttributes(node)}>${VOID.test(name) ? '' : `${this.writeAll(node)}</${name}>`}`;

    // A wide one can be moved to the side.
    return name === 'table' && !node.parentElement?.closest('table')
      ? `<div class="core-template-table">${element}</div>`
      : element;
  }

  private writeText(element: Element): string {
    const names: string[] = [];
    for (const part of [element, ...element.querySelectorAll('*')]) {
      for (const attribute of part.attributes) {
        attribute.value = this.split(decodeNames(attribute.value))
          .map((text, index) => (index % 2 ? `${MARK}${names.push(text)}${MARK}` : text))
          .join('');
      }
    }
    const parts = element.outerHTML
      .split(new RegExp(`${MARK}(\\d+)${MARK}`))
      .map((text, index) => (index % 2 ? names[Number(text) - 1] : text));
    const { component = '', componentId = '' } = this.options;

    return `<core-format-text filter="false" [text]="${this.join(parts, true)}" [component]="${literal(component)}" [componentId]="${literal(componentId)}"></core-format-text>`;
  }

  private writeAttributes(element: Element): string {
    const isLink = element.localName === 'a' && element.hasAttribute('href');

    return (
      Array.from(element.attributes)
        .filter(({ name }) => PLAIN_ATTRIBUTE.test(name))
        .map(({ name, value }) => {
          const parts = this.split(decodeNames(value));

          // Bound, so that braces in a value stay braces.
          return parts.length > 1 || /[{}]/.test(value)
            ? ` [attr.${name}]="${this.join(parts)}"`
            : ` ${name}="${escape(value)}"`;
        })
        .join('') + (isLink ? ' core-link capture="true"' : '')
    );
  }

  /** An expression for a text in which every second part is a name. */
  private join(parts: string[], isMarkup = false): string {
    return parts.length === 1
      ? literal(parts[0])
      : `[${parts.map((part, index) => (index % 2 ? this.valueOf(part) : literal(part)))}] | coreFilled: ${isMarkup}`;
  }

  /** It stands in double quotes. */
  private valueOf(name: string): string {
    return `(${(this.tagOf(name).value ?? "''").replaceAll('"', '&quot;')})`;
  }

  /** Every second part is a name. */
  private split(text: string): string[] {
    return text.normalize().split(this.names);
  }

  private tagOf(name: string): CoreTemplateTag {
    return this.tags.get(readable(name))!;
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

/** Braces and "@" begin expressions and blocks, also when they are written as entities. */
function escape(text: string): string {
  return text.replace(/[&<>"@{}]/g, (sign) =>
    /[{}]/.test(sign) ? `{{${literal(sign)}}}` : `&#${sign.charCodeAt(0)};`,
  );
}

/** A value for an expression in double quotes. */
function literal(value: string | number): string {
  const safe = String(value).replace(/[^\p{L}\p{N} ]/gu, (sign) =>
    Array.from(
      { length: sign.length },
      (_, index) => `\\u${sign.charCodeAt(index).toString(16).padStart(4, '0')}`,
    ).join(''),
  );

  return `'${safe}'`;
}
