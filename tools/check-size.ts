import { readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { gzipSync } from 'node:zlib';

import { WWW } from './files';
import { MENU } from './join-scripts';

/** What a browser has to load before the application starts, compressed and without the database engine. */
export const FIRST_LOAD_BUDGET = 220_000;
/** What one feature may add to it. */
export const FEATURE_BUDGET = 1000;
/** It stands in for the device, which the start needs. */
const EXEMPT = 'src/core/emulator';

interface Import {
  path: string;
  kind: string;
}

/** What the build tells of its files. */
export interface Stats {
  inputs: Record<string, { imports: Import[] }>;
  outputs: Record<
    string,
    { entryPoint?: string; imports: Import[]; inputs: Record<string, { bytesInOutput: number }> }
  >;
}

export function firstLoad(): { total: number; files: { name: string; size: number }[] } {
  const page = readFileSync(join(WWW, 'index.html'), 'utf8');
  const list: Record<string, string> = JSON.parse(/<script type="importmap">(.*?)<\/script>/.exec(page)![1]).imports;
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
          wanted.push(list[`./${part}`].slice(2));
        }
      }
    }
  }

  const files = [...sizes].map(([name, size]) => ({ name, size })).sort((a, b) => b.size - a.size);

  return { total: files.reduce((sum, { size }) => sum + size, 0), files };
}

/** What the first load would lose without each feature, compressed. Whatever other features need too counts for none. */
export function featureSizes({ inputs, outputs }: Stats, total: number): { name: string; size: number }[] {
  const weights = new Map<string, number>();
  for (const output of Object.values(outputs)) {
    for (const [file, { bytesInOutput }] of Object.entries(output.inputs)) {
      weights.set(file, (weights.get(file) ?? 0) + bytesInOutput);
    }
  }

  const importsOf = (file: string): string[] =>
    (inputs[file]?.imports ?? []).filter(({ kind }) => kind === 'import-statement').map(({ path }) => path);
  const weigh = (without = ''): number => {
    const found = new Set(['src/main.ts', ...MENU.filter((source) => typeof source === 'string')]);
    for (const file of found) {
      importsOf(file).forEach((path) => path !== without && found.add(path));
    }

    return [...found].reduce((sum, file) => sum + (weights.get(file) ?? 0), 0);
  };
  const all = weigh();

  return importsOf('src/app/features.ts')
    .map((file) => ({ name: dirname(file), size: ((all - weigh(file)) * total) / all }))
    .filter(({ name }) => name !== EXEMPT)
    .sort((a, b) => b.size - a.size);
}
