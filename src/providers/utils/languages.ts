import { type MarkupPart, splitMarkup } from './html';

const CLASS = /\bclass\s*=\s*(?:"[^"]*\bmultilang\b|'[^']*\bmultilang\b|multilang\b)/i;
const LANGUAGE = /\blang\s*=\s*["']?([\w-]+)/i;

/** One of several versions of the same words. */
interface Version {
  language: string;
  parts: MarkupPart[];
}

/**
 * Texts may hold the same words in several languages, each in a `<span lang="…" class="multilang">`. Only one of those
 * that follow one another stays: the one in the given language or, without it, the first.
 */
export function chooseLanguage(text: string, language: string): string {
  if (!text.includes('multilang')) {
    return text;
  }
  const parts = splitMarkup(text);
  const result: string[] = [];
  let versions: Version[] = [];
  let space = '';

  const show = (): void => {
    if (versions.length) {
      result.push(...choose(versions, language.toLowerCase()).parts.map(({ source }) => source), space);
      versions = [];
      space = '';
    }
  };

  for (let index = 0; index < parts.length; index++) {
    const { source, tag, isEnd } = parts[index];
    const named = tag === 'span' && !isEnd && CLASS.test(source) ? LANGUAGE.exec(source)?.[1] : undefined;
    const end = named ? endOfSpan(parts, index) : 0;

    if (named && end) {
      versions.push({ language: named.toLowerCase(), parts: parts.slice(index + 1, end) });
      space = '';
      index = end;
    } else if (named) {
      // Nothing closes it: better all languages than half of the words.
      show();
      result.push(...parts.slice(index).map((part) => part.source));
      break;
    } else if (versions.length && !tag && !source.trim()) {
      space = source;
    } else {
      show();
      result.push(source);
    }
  }
  show();

  return result.join('');
}

function choose(versions: Version[], current: string): Version {
  const [family] = current.split('-');

  return (
    versions.find(({ language }) => language === current) ??
    versions.find(({ language }) => language.split(/[-_]/)[0] === family) ??
    versions[0]
  );
}

function endOfSpan(parts: MarkupPart[], start: number): number {
  let depth = 0;
  for (let index = start; index < parts.length; index++) {
    if (parts[index].tag === 'span') {
      depth += parts[index].isEnd ? -1 : 1;
      if (!depth) {
        return index;
      }
    }
  }

  return 0;
}
