import type { CoreSiteFile } from '@classes/attachment';

import { decodeEntities, escapeMarkup } from './html';

/** How a text of the server speaks of a file that is sent along with it: `pluginfile:/folder/picture.png`. */
const NAME = /pluginfile:\/*([^"'<>?#\n]+)/g;
/** An address that `addressFiles` has put before a name. */
const ADDRESS_OF_NAME = /https?:\/\/[^\s"'<>#\\]+#(?=pluginfile:\/)/g;
/**
 * In any place among the parameters of an address, which markup writes with `&amp;`. The address may stand in a sentence: a
 * dot within the key belongs to it, and one behind it doesn't.
 */
const KEY = /([?&](?:amp;)?)filekey=(?:[\w%~-]|[.*+]+(?=[\w%~-]))*(&(?:amp;)?(?=[^\s"'<>&#;=\\]+=))?/g;

/** Names the attribute with the address on the site, for an element that shows its file from elsewhere. */
export const SITE_ADDRESS = 'data-core-address';

/** The files of a record, and where they stand in it. */
type Files = [field: string, files: CoreSiteFile[]];

/**
 * Puts the address of each file in place of its name.
 *
 * @param keepNames The names stay, as the fragments of the addresses: see `nameFiles`.
 */
export function replaceFileNames(text: string, files: CoreSiteFile[], keepNames = false): string {
  const addresses = new Map<string, string>();
  for (const { filepath, filename, fileurl } of files) {
    const path = `${(filepath ?? '').replace(/^\/|\/$/g, '')}/${filename ?? ''}`.replace(/^\//, '');
    if (fileurl && filename && !addresses.has(path)) {
      addresses.set(path, fileurl);
    }
  }

  return addresses.size
    ? text.replace(NAME, (placeholder, name: string) => {
        const address = addresses.get(decodeEntities(decoded(name)));
        if (!address) {
          return placeholder;
        }

        return keepNames
          ? `${escapeMarkup(address.replace(/#.*/, '').replace(/'/g, '%27').replace(/\s/g, '%20'))}#${placeholder}`
          : escapeMarkup(address);
      })
    : text;
}

/**
 * Gives an answer of a site in which the texts hold the addresses of their files. A file lies in the same record as the
 * text, or further out.
 */
export function addressFiles<T>(value: T, outer: Files[] = []): T {
  if (Array.isArray(value)) {
    return value.map((part) => addressFiles(part, outer)) as T;
  }
  if (!value || typeof value !== 'object') {
    return value;
  }
  const all = [...Object.entries(value).flatMap(findFiles), ...outer];

  return Object.fromEntries(
    Object.entries(value).map(([field, part]) => {
      if (typeof part !== 'string' || !part.includes('pluginfile:')) {
        return [field, addressFiles(part, all)];
      }
      // An introduction and its attachments may have files of the same name.
      const own = all.filter(([name]) => name.startsWith(field) && !name.includes('attachment'));
      const files = [...own, ...all].flatMap(([, list]) => list);

      return [field, replaceFileNames(part, files, true)];
    }),
  ) as T;
}

/** Turns back what `addressFiles` did, in a text of any kind: where its files lie next is up to the site. */
export function nameFiles(text: string): string {
  return text.includes('#pluginfile:/') ? text.replace(ADDRESS_OF_NAME, '') : text;
}

/**
 * Pictures are shown from addresses with a key, which come along when a text is copied. Whoever reads it there could open
 * all files of the user.
 */
export function forgetFileKeys(text: string): string {
  return text.includes('filekey=') ? text.replace(KEY, (_, before, next) => (next ? before : '')) : text;
}

/**
 * For a text that goes where its files are not: they stay where they are.
 *
 * @param beside The text that it goes into, which may be where they are.
 */
export function forgetFileNames(text: string, beside = ''): string {
  return text.replace(/(https?:\/\/[^\s"'<>#]+)#pluginfile:\/[^"'<>?#\n]+/g, (named, address) =>
    beside.includes(named) ? named : address,
  );
}

/** Lists of files, also those that stand in areas of their own. */
function findFiles([field, value]: [string, unknown]): Files[] {
  const files = (Array.isArray(value) ? value : []).flatMap((entry) =>
    isFile(entry) ? [entry] : Array.isArray(entry?.files) ? (entry.files as unknown[]).filter(isFile) : [],
  );

  return files.length ? [[field, files]] : [];
}

function isFile(value: unknown): value is CoreSiteFile {
  return !!(value as CoreSiteFile | null)?.fileurl && !!(value as CoreSiteFile).filename;
}

/** Broken encodings stay as they are. */
function decoded(name: string): string {
  try {
    return decodeURIComponent(name);
  } catch {
    return name;
  }
}
