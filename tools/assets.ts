import { copyFileSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';

import { ROOT, filesBelow } from './files';

const ASSETS = join(ROOT, '.cache/assets');
const ICONS = 'node_modules/ionicons/dist/svg';

/** Makes the assets that come from elsewhere: the features' texts, one file a language, and the icons by name. */
export function makeAssets(): void {
  rmSync(ASSETS, { recursive: true, force: true });
  const problems = makeTexts();
  makeIcons();

  if (problems.length) {
    throw new Error(problems.join('\n'));
  }
}

function makeTexts(): string[] {
  const problems: string[] = [];
  const languages = new Map<string, Record<string, string>>();

  for (const file of filesBelow('src').filter((path) => /\/lang\/[\w-]+\.json$/.test(path))) {
    const code = basename(file, '.json');
    const texts = languages.get(code) ?? {};
    languages.set(code, texts);

    for (const [key, text] of Object.entries(JSON.parse(readFileSync(join(ROOT, file), 'utf8')))) {
      if (key in texts) {
        problems.push(`${file}: "${key}" has a text already`);
      }
      texts[key] = text as string;
    }
  }

  const english = languages.get('en') ?? {};
  problems.push(...findMissingTexts(english));

  for (const [code, texts] of languages) {
    for (const [key, text] of Object.entries(texts)) {
      if (!(key in english)) {
        problems.push(`The text "${key}" in "${code}" has no English counterpart`);
      } else if (placeholdersOf(text) !== placeholdersOf(english[key])) {
        problems.push(`The text "${key}" in "${code}" has other placeholders than the English one`);
      }
    }
    const lacking = Object.keys(english).filter((key) => !(key in texts));
    if (lacking.length) {
      console.warn(`"${code}" shows ${lacking.length} texts in English: ${lacking.join(', ')}`);
    }
    write(`lang/${code}.json`, JSON.stringify(Object.fromEntries(Object.entries(texts).sort())));
  }

  return problems;
}

function placeholdersOf(text: string): string {
  return [...new Set(text.match(/{{[^}]*}}/g))].sort().join();
}

/** Keys that the code names but no file has a text for. A key that ends in a dot or an underscore is put together. */
function findMissingTexts(texts: Record<string, string>): string[] {
  const missing: string[] = [];

  for (const file of filesBelow('src').filter(
    (path) => /\.(ts|html)$/.test(path) && !/\.test\.ts$|\/(e2e|practice|testing)\/|\/practice\.ts$/.test(path),
  )) {
    for (const [, key] of readFileSync(join(ROOT, file), 'utf8').matchAll(/['"`]((?:core|addon)\.[\w.-]*\w)['"`]/g)) {
      if (!(key in texts)) {
        missing.push(`${file}: there is no text for "${key}"`);
      }
    }
  }

  return [...new Set(missing)];
}

function makeIcons(): void {
  const aliases: Record<string, string> = JSON.parse(
    readFileSync(join(ROOT, 'src/components/icon/aliases.json'), 'utf8'),
  );
  mkdirSync(join(ASSETS, 'ionicons/svg'), { recursive: true });

  for (const file of filesBelow(ICONS)) {
    copyFileSync(join(ROOT, file), join(ASSETS, 'ionicons/svg', basename(file)));
  }
  for (const [alias, name] of Object.entries(aliases)) {
    for (const variant of ['', '-outline']) {
      const source = join(ROOT, ICONS, `${name}${variant}.svg`);
      if (existsSync(source)) {
        copyFileSync(source, join(ASSETS, 'ionicons/svg', `${alias}${variant}.svg`));
      }
    }
  }
}

function write(path: string, text: string): void {
  const target = join(ASSETS, path);
  mkdirSync(join(target, '..'), { recursive: true });
  writeFileSync(target, text);
}
