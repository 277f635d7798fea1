import { parseMarkup, sanitize } from '@providers/utils/sanitizer';

/** Elements that carry files, links and players. Texts know how to treat them. */
const TREATED_IN_TEXTS = 'a, audio, iframe, img, map, math, picture, svg, video';
/** The rest means something in a template, such as "data-on-click". */
const PLAIN_ATTRIBUTE = /^(?!(?:data|bind|on|let|ref|bindon|i18n|ng|core)(?:-|$))[a-z][a-z-]*$/;
const VOID = /^(area|br|col|hr|img|input|wbr)$/;

/** The place that the files of a text are stored for. */
interface Owner {
  component?: string;
  componentId?: string | number;
}

/**
 * Turns markup that people have written into a template that shows just that: nothing in it is an expression, an event
 * or a part of the application.
 *
 * @param tags Template elements that stand in for texts, such as `[[Name]]`. They are code.
 */
export function templateOf(html: string, tags: Record<string, string> = {}, owner: Owner = {}): string {
  const content = parseMarkup(html);
  sanitize(content);

  return new TemplateWriter(tags, owner).writeAll(content);
}

class TemplateWriter {
  private readonly names: RegExp;

  constructor(
    private readonly tags: Record<string, string>,
    private readonly owner: Owner,
  ) {
    const names = Object.keys(tags).map((name) => name.replace(/[^\p{L}\p{N}\s]/gu, '\\$&'));
    // The longest first, in case one begins with another. Without names it matches nowhere.
    this.names = new RegExp(`(${names.sort((a, b) => b.length - a.length).join('|') || '(?!)'})`, 'u');
  }

  writeAll(parent: Element): string {
    return Array.from(parent.childNodes, (node) => this.write(node)).join('');
  }

  private write(node: Node): string {
    if (node instanceof Text) {
      return node.data
        .split(this.names)
        .map((part) => (Object.hasOwn(this.tags, part) ? this.tags[part] : escape(part)))
        .join('');
    }
    if (!(node instanceof Element)) {
      return '';
    }
    const name = node.localName;
    if (node.matches(TREATED_IN_TEXTS) && !this.names.test(node.textContent ?? '')) {
      return this.writeText(node.outerHTML);
    }

    return `<${name}${this.writeAttributes(node)}>${VOID.test(name) ? '' : `${this.writeAll(node)}</${name}>`}`;
  }

  private writeText(html: string): string {
    const { component = '', componentId = '' } = this.owner;
    const values = { text: html, component, componentId };
    const inputs = Object.entries(values).map(([name, value]) => `[${name}]="${literal(value)}"`);

    return `<core-format-text filter="false" ${inputs.join(' ')}></core-format-text>`;
  }

  private writeAttributes(element: Element): string {
    const isLink = element.localName === 'a' && element.hasAttribute('href');

    return (
      Array.from(element.attributes)
        .filter(({ name }) => PLAIN_ATTRIBUTE.test(name))
        // Bound, so that braces in a value stay braces.
        .map(
          ({ name, value }) =>
            ` ${/[{}]/.test(value) ? `[attr.${name}]="${literal(value)}"` : `${name}="${escape(value)}"`}`,
        )
        .join('') + (isLink ? ' core-link capture="true"' : '')
    );
  }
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
