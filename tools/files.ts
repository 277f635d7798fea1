import { readdirSync } from 'node:fs';
import { join, relative, sep } from 'node:path';

export const ROOT = join(import.meta.dirname, '..');
export const WWW = join(ROOT, 'dist/www');
/** The application with the gallery of its screen parts in place of its features. */
export const GALLERY = join(ROOT, 'dist/gallery');
/** An empty application, which ours is compared with. */
export const EMPTY = join(ROOT, 'dist/empty');
/** The files of the origin on which packages run, beside those of the application. */
export const packagesOf = (www: string): string => `${www}-packages`;

/** Paths of the files below a folder, relative to the project, with "/" between their parts. */
export function filesBelow(folder: string): string[] {
  return readdirSync(join(ROOT, folder), { withFileTypes: true, recursive: true })
    .filter((entry) => entry.isFile())
    .map((entry) => relative(ROOT, join(entry.parentPath, entry.name)).split(sep).join('/'))
    .sort();
}
