import { REFERENCES, decodeEntities, escapeMarkup } from '@providers/utils/html';

/**
 * Cleans the markup in the texts of packages. The player shows them as they are, so nothing may be left that runs.
 *
 * It changes no text that the site's own filter leaves alone: contents look the same on the device and on the site.
 */

const DEFAULT_TAGS = ['a', 'em', 'strong', 'cite', 'blockquote', 'code', 'ul', 'ol', 'li', 'dl', 'dt', 'dd'];
/** Elements to which the editor of the packages gives styles. */
const ALLOWED_STYLEABLE_TAGS = new Set('span p div h1 h2 h3 h4 h5 h6 li td th table col colgroup figure'.split(' '));
const ALLOWED_SCHEMES = new Set(['ftp', 'http', 'https', 'mailto']);
/** Words, in which a colon is one. */
const SPOKEN = new Set(['alt', 'title', 'aria-label']);

/** @param allowedStyles What a whole `style` attribute may look like. */
export function filterXss(text: string, allowedTags = DEFAULT_TAGS, allowedStyles?: RegExp[]): string {
  const allowed = new Set(allowedTags);
  const safe = text
    // Old browsers ran what stood in such references.
    .replace(/&\s*\{[^}]*(?:\}\s*;?|$)/g, '')
    .replace(/&/g, '&amp;')
    .replace(/&amp;(#\d+|#x[\da-f]+|[a-z][a-z\d]*);/gi, '&$1;');

  return splitMarkup(safe)
    .map((piece, index) => (index % 2 ? cleanPiece(piece, allowed, allowedStyles) : piece))
    .join('');
}

/** Texts and signs of markup in turn, beginning with a text. */
function splitMarkup(text: string): string[] {
  const pieces: string[] = [];
  const sign = /[<>]/g;
  let from = 0;
  // A hostile text may have thousands of beginnings of one comment.
  const endOfComment = finder(text, /-->/g);
  const endOfLine = finder(text, /[\n\r\u2028\u2029]/g);

  for (let match = sign.exec(text); match; match = sign.exec(text)) {
    const start = match.index;
    let end = start + 1;
    if (match[0] === '<' && /[a-z!/]/i.test(text[end] ?? '')) {
      const close = text.startsWith('<!--', start) ? endOfComment(start + 4) : Infinity;
      end = close < endOfLine(start) ? close + 3 : text.indexOf('>', start) + 1 || text.length;
    }
    pieces.push(text.slice(from, start), text.slice(start, end));
    from = sign.lastIndex = end;
  }

  return [...pieces, text.slice(from)];
}

/** Finds the next place of something, for places that are asked for in their order. */
function finder(text: string, pattern: RegExp): (from: number) => number {
  let found = -1;

  return (from) => {
    if (found < from) {
      pattern.lastIndex = from;
      found = pattern.exec(text)?.index ?? Infinity;
    }

    return found;
  };
}

function cleanPiece(piece: string, allowed: Set<string>, allowedStyles?: RegExp[]): string {
  if (piece === '>' || piece === '<') {
    return REFERENCES[piece];
  }
  if (/^<!--.*-->$/.test(piece)) {
    return allowed.has('!--') ? piece : '';
  }
  const [, slash, name = '', attributes = ''] = /^<\s*(\/\s*)?([a-z\d-]+)([^>]*)/i.exec(piece) ?? [];
  if (!allowed.has(name.toLowerCase())) {
    return '';
  }
  if (slash) {
    return `</${name}>`;
  }
  const end = /\/\s*$/.exec(attributes);
  const text = end ? attributes.slice(0, end.index) : attributes;
  const cleaned = cleanAttributes(text, ALLOWED_STYLEABLE_TAGS.has(name) ? allowedStyles : undefined)
    .join(' ')
    .replace(/[<>]/g, '');

  return `<${name}${cleaned && ` ${cleaned}`}${end ? ' /' : ''}>`;
}

const ATTRIBUTE = /([a-z-]+)(?:\s*=\s*(?:"([^"]*)"|'([^']*)'|([^\s"']+))(?=\s|$)|(?=\s|$))\s*/iy;
/** What nobody understands goes up to the next white space outside of quotes. */
const NONSENSE = /(?:"[^"]*(?:"|$)|'[^']*(?:'|$)|[^\s"'])*\s*/y;

function cleanAttributes(text: string, allowedStyles?: RegExp[]): string[] {
  const cleaned: string[] = [];

  for (let at = 0; at < text.length;) {
    ATTRIBUTE.lastIndex = NONSENSE.lastIndex = at;
    const match = ATTRIBUTE.exec(text);
    if (!match) {
      NONSENSE.exec(text);
      at = Math.max(at + 1, NONSENSE.lastIndex);
      continue;
    }
    at = ATTRIBUTE.lastIndex;
    const [, written, quoted, ...others] = match;
    const name = written.toLowerCase();
    const value = quoted ?? others.find((other) => other !== undefined);

    if (name === 'style') {
      if (quoted !== undefined && allowedStyles?.some((style) => style.test(quoted))) {
        cleaned.push(`style="${quoted}"`);
      }
    } else if (!name.startsWith('on')) {
      cleaned.push(value === undefined ? name : `${name}="${cleanValue(name, value)}"`);
    }
  }

  return cleaned;
}

function cleanValue(name: string, value: string): string {
  const plain = decodeEntities(value);

  return escapeMarkup(SPOKEN.has(name) ? plain : stripDangerousProtocols(plain));
}

export function stripDangerousProtocols(address: string): string {
  let from = 0;
  for (;;) {
    const colon = address.indexOf(':', from);
    const scheme = address.slice(from, colon);
    if (colon <= from || /[/?#]/.test(scheme) || ALLOWED_SCHEMES.has(scheme.toLowerCase())) {
      return address.slice(from);
    }
    from = colon + 1;
  }
}
