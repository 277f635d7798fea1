import { copyFileSync, existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';

import { ROOT, filesBelow } from './files';

const ASSETS = join(ROOT, '.cache/assets');
const ICONS = 'node_modules/ionicons/dist/svg';
/** Sites name icons of this set with "fa-" in front. */
const SITE_ICONS = 'node_modules/@iconify-json/fa';

interface IconSet {
  width: number;
  height: number;
  icons: Record<string, { body: string; width?: number; height?: number }>;
  aliases: Record<string, { parent: string; hFlip?: boolean; vFlip?: boolean }>;
}

/** Makes the assets that come from elsewhere: the features' texts, one file a language, their pictures, and the icons by name. */
export function makeAssets(): void {
  rmSync(ASSETS, { recursive: true, force: true });
  const problems = makeTexts();
  makeIcons();
  makeActivityIcons();

  if (problems.length) {
    throw new Error(problems.join('\n'));
  }
}

/** @returns What is wrong with them. */
export function makeTexts(assets = ASSETS): string[] {
  const { problems, languages } = readTexts();
  mkdirSync(join(assets, 'lang'), { recursive: true });
  languages.forEach((texts, code) => writeFileSync(join(assets, 'lang', `${code}.json`), JSON.stringify(texts)));

  return problems;
}

/** The features' texts by language, and what is wrong with them. */
export function readTexts(): { problems: string[]; languages: Map<string, Record<string, string>> } {
  const problems: string[] = [];
  const languages = new Map<string, Record<string, string>>();

  for (const file of filesBelow('src').filter((path) => /\/lang\/[\w-]+\.json$/.test(path))) {
    const code = basename(file, '.json');
    const texts = languages.get(code) ?? {};
    languages.set(code, texts);

    for (const [key, text] of Object.entries(readJson<object>(file))) {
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
    languages.set(code, Object.fromEntries(Object.entries(texts).sort()));
  }

  return { problems, languages };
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
    for (const [, key] of readFileSync(join(ROOT, file), 'utf8').matchAll(
      /['"`]((?:core|addon)\.[\w.-]*[^\W_])['"`]/g,
    )) {
      if (!(key in texts)) {
        missing.push(`${file}: there is no text for "${key}"`);
      }
    }
  }

  return [...new Set(missing)];
}

function makeIcons(): void {
  const aliases: Record<string, string> = readJson('src/components/icon/aliases.json');
  mkdirSync(join(ASSETS, 'ionicons/svg'), { recursive: true });
  makeSiteIcons();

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

/** By the names of their types, as sites and the course call them. */
function makeActivityIcons(): void {
  for (const file of filesBelow('src').filter((path) => /^src\/addon\/mod\/\w+\/icon\.svg$/.test(path))) {
    write(`img/mod/${basename(dirname(file))}.svg`, readFileSync(join(ROOT, file), 'utf8'));
  }
}

/** Where the application has an icon of its own for a name, that one takes the place of the site's. */
function makeSiteIcons(): void {
  const set: IconSet = readJson(`${SITE_ICONS}/icons.json`);
  const names = Object.keys({ ...set.icons, ...set.aliases });

  for (const name of names) {
    const { parent = name, hFlip, vFlip } = set.aliases[name] ?? {};
    const { body, width = set.width, height = set.height } = set.icons[parent];
    const turn = `translate(${hFlip ? width : 0} ${vFlip ? height : 0}) scale(${hFlip ? -1 : 1} ${vFlip ? -1 : 1})`;
    // In a square with a margin they are as large as the other icons.
    const size = Math.max(width, height) * 1.15;
    const box = [(width - size) / 2, (height - size) / 2, size, size].map(Math.round).join(' ');
    write(
      `ionicons/svg/fa-${name}.svg`,
      `<svg xmlns="http://www.w3.org/2000/svg" viewBox="${box}"><g transform="${turn}">${body}</g></svg>`,
    );
  }
  // Says who has drawn them, and under which licence.
  copyFileSync(join(ROOT, SITE_ICONS, 'info.json'), join(ASSETS, 'ionicons/fa.json'));
}

function readJson<T>(path: string): T {
  return JSON.parse(readFileSync(join(ROOT, path), 'utf8'));
}

function write(path: string, text: string): void {
  const target = join(ASSETS, path);
  mkdirSync(join(target, '..'), { recursive: true });
  writeFileSync(target, text);
}
