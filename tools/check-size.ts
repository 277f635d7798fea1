import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { gzipSync } from 'node:zlib';

import { WWW } from './files';

/** What a browser has to load before the application starts, compressed and without the database engine. */
export const FIRST_LOAD_BUDGET = 350_000;

export function firstLoad(): { total: number; files: { name: string; size: number }[] } {
  const page = readFileSync(join(WWW, 'index.html'), 'utf8');
  const wanted = [...page.matchAll(/(?:src|href)="([^"]+\.(?:js|css))"/g)].map(([, name]) => name);
  const sizes = new Map<string, number>();

  while (wanted.length) {
    const name = wanted.pop()!;
    if (!sizes.has(name)) {
      const content = readFileSync(join(WWW, name));
      sizes.set(name, gzipSync(content, { level: 9 }).length);
      // Parts that are imported outright come with the file; those that are imported when needed don't.
      if (name.endsWith('.js')) {
        for (const [, part] of content.toString().matchAll(/(?:from|import)\s*"\.\/([^"]+\.js)"/g)) {
          wanted.push(part);
        }
      }
    }
  }

  const files = [...sizes].map(([name, size]) => ({ name, size })).sort((a, b) => b.size - a.size);

  return { total: files.reduce((sum, { size }) => sum + size, 0), files };
}
