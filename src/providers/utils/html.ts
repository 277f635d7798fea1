/** Elements whose content is no text. */
const SILENT = new Set(['script', 'style', 'template', 'noscript', 'title']);
/** Words on both sides of these tags stand apart. */
const BREAKS = new Set(
  (
    'address article blockquote br dd div dl dt figcaption figure footer h1 h2 h3 h4 h5 h6 header hr li main nav ol p ' +
    'pre section table td th tr ul'
  ).split(' '),
);
const NAMED = new Map(Object.entries({ amp: '&', lt: '<', gt: '>', quot: '"', apos: "'", nbsp: '\u00a0' }));
const ADDRESS = /\b(?:https?:\/\/|www\.)[^\s<>"']+/gi;
const BEHIND_ADDRESS = /(?:[.,;:!?)\]*]|&(?:gt|lt|quot|nbsp|#39);?)$/i;
/** What only markup has: an end tag, or an element that needs none. "a<b and c>d" is a sentence. */
const END_TAG = /<\/[a-z][a-z0-9]*\s*>/i;
const VOID_TAG = /<(br|hr|img|input)\b/i;

export interface MarkupPart {
  /** As it stands in the markup. */
  source: string;
  /** Name of the element when the part is a tag; "!" for a comment. */
  tag?: string;
  isEnd?: boolean;
}

/**
 * Splits markup into tags and what stands between them, in one pass over a text of any length and in any state. A "<"
 * that starts no tag, or a tag that never ends, is text.
 */
export function splitMarkup(html: string): MarkupPart[] {
  const parts: MarkupPart[] = [];
  const tagStart = /<(\/?)([a-z][^\s/>]*|[!?])/gi;
  let position = 0;
  let quotesEnd = true;
  let commentsEnd = true;

  const findEnd = (start: number): number => {
    if (commentsEnd && html.startsWith('<!--', start)) {
      const end = html.indexOf('-->', start + 2);
      commentsEnd = end >= 0;
      if (commentsEnd) {
        return end + 3;
      }
    }
    // A ">" in a quoted value doesn't end a tag.
    const step = /=\s*(["'])|>/g;
    step.lastIndex = start;
    for (let found = step.exec(html); quotesEnd && found; found = step.exec(html)) {
      if (!found[1]) {
        return step.lastIndex;
      }
      step.lastIndex = html.indexOf(found[1], step.lastIndex) + 1;
      quotesEnd = step.lastIndex > 0;
    }
    quotesEnd = false;

    return html.indexOf('>', start) + 1;
  };

  for (let found = tagStart.exec(html); found; found = tagStart.exec(html)) {
    const end = findEnd(found.index);
    if (!end) {
      break;
    }
    if (found.index > position) {
      parts.push({ source: html.slice(position, found.index) });
    }
    parts.push({ source: html.slice(found.index, end), tag: found[2].toLowerCase(), isEnd: !!found[1] });
    position = tagStart.lastIndex = end;
  }
  if (position < html.length) {
    parts.push({ source: html.slice(position) });
  }

  return parts;
}

/** The text between the tags. */
export function stripTags(html: string): string {
  const words: string[] = [];
  let silent = '';
  let apart = false;

  for (const { source, tag, isEnd } of html.includes('<') ? splitMarkup(html) : [{ source: html } as MarkupPart]) {
    if (silent) {
      silent = isEnd && tag === silent ? '' : silent;
    } else if (!tag) {
      const before = words[words.length - 1];
      words.push(apart && before && !/\s$/.test(before.slice(-1)) && !/^\s/.test(source) ? `\n${source}` : source);
      apart = false;
    } else {
      silent = !isEnd && SILENT.has(tag) ? tag : '';
      apart ||= BREAKS.has(tag);
    }
  }

  return words.join('');
}

export function isMarkup(text: string): boolean {
  const start = text.search(VOID_TAG);

  return (start >= 0 && text.includes('>', start)) || END_TAG.test(text);
}

/** What markup says, in plain words. Sites escape "&" and "<" in texts without any tags, too. */
export function toPlainText(text: string): string {
  return isMarkup(text) ? decodeEntities(stripTags(text)).trim() : decodeEntities(text);
}

/** Whether a text that was edited says and shows nothing. */
export function isEmptyMarkup(html: string | undefined): boolean {
  return !toPlainText(html ?? '').trim() && !/<(img|video|audio|iframe)\b/i.test(html ?? '');
}

/** Makes links of the web addresses between the tags. Those that are links already stay. */
export function linkAddresses(html: string): string {
  let insideLink = false;

  return splitMarkup(html)
    .map(({ source, tag, isEnd }) => {
      insideLink = tag === 'a' ? !isEnd : insideLink;

      return tag || insideLink ? source : source.replace(ADDRESS, toLink);
    })
    .join('');
}

/** A full stop behind an address belongs to the sentence, and so does a bracket that was not opened in the address. */
function toLink(found: string): string {
  let length = found.length;
  let unopened = found.split(')').length - found.split('(').length;
  for (;;) {
    const [last = ''] = BEHIND_ADDRESS.exec(found.slice(Math.max(0, length - 6), length)) ?? [];
    if (!last || (last === ')' && unopened-- <= 0)) {
      break;
    }
    length -= last.length;
  }
  const address = found.slice(0, length);

  return `<a href="${/^www\./i.test(address) ? 'https://' : ''}${address}">${address}</a>${found.slice(length)}`;
}

export const REFERENCES: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
};

/** The result shows as the same plain text in markup, also between the quotes of an attribute. */
export function escapeMarkup(text: string): string {
  return text.replace(/[&<>"']/g, (character) => REFERENCES[character]);
}

/** Turns character references into their characters. */
export function decodeEntities(text: string): string {
  return text.replace(/&(?:#(\d+|x[\da-f]+);?|([a-z][a-z\d]*);)/gi, (reference, number?: string, name = '') =>
    number ? fromCode(Number(/^x/i.test(number) ? `0${number}` : number)) : (NAMED.get(name) ?? lookUp(reference)),
  );
}

function fromCode(code: number): string {
  return code > 0 && code <= 0x10ffff && (code < 0xd800 || code > 0xdfff) ? String.fromCodePoint(code) : '\ufffd';
}

let helper: HTMLElement | undefined;

/** The web view knows the other two thousand names. */
function lookUp(reference: string): string {
  if (typeof document === 'undefined') {
    return reference;
  }
  helper ??= document.implementation.createHTMLDocument('').createElement('div');
  helper.innerHTML = reference;

  return helper.textContent ?? reference;
}
