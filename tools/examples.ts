import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';

import { ROOT, filesBelow } from './files';

const EXAMPLES = '.cache/examples';
const BLOCK = /<!-- (?<surroundings>src\/[^]*?)-->|```(?<language>ts|html)\n(?<code>[^]*?)```/g;

/**
 * Makes files of the examples in the documentation, so that they are compiled with the application. An example begins
 * with the path of its file. For a part of one, a comment before it in the document holds the path and the rest, with
 * `…ts` or `…html` where the example belongs.
 *
 * @returns Examples that can't be compiled.
 */
export function writeExamples(): string[] {
  const problems: string[] = [];
  rmSync(join(ROOT, EXAMPLES), { recursive: true, force: true });

  for (const document of filesBelow('docs').filter((path) => path.endsWith('.md'))) {
    const text = readFileSync(join(ROOT, document), 'utf8');
    let file = '';
    for (const { groups, index } of text.matchAll(BLOCK)) {
      const { surroundings, language, code } = groups!;
      const place = `…${language}`;
      if (surroundings) {
        file = `// ${surroundings}`;
      } else if (code.startsWith('// src/')) {
        write(code);
      } else if (file.includes(place)) {
        file = file.replace(place, () => code);
        write(file);
      } else {
        problems.push(
          `${document}:${text.slice(0, index).split('\n').length} this example names no file: see tools/examples.ts`,
        );
      }
    }
  }

  // Who has copied a feature goes on with the copy, and what the example declares differs from that then.
  for (const record of filesBelow(EXAMPLES).filter((path) => path.endsWith('.module.ts'))) {
    if (existsSync(join(ROOT, relative(EXAMPLES, record)))) {
      rmSync(dirname(join(ROOT, record)), { recursive: true });
    }
  }

  return problems;
}

/** The files of the examples that were written last, except for tests and practice sites. */
export function findExamples(): string[] {
  return (existsSync(join(ROOT, EXAMPLES)) ? filesBelow(EXAMPLES) : []).filter(
    (path) => !/\.test\.ts$|\/practice\.ts$/.test(path),
  );
}

function write(text: string): void {
  const path = join(ROOT, EXAMPLES, /^\/\/ (\S+)/.exec(text)![1]);
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text.replace(/…(ts|html)/g, ''));
}
