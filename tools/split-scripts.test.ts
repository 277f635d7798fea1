import { mkdtempSync, readFileSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';

import { afterEach, beforeEach, expect, test, vi } from 'vitest';

import { splitScripts } from './split-scripts';

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'calvenor-scripts-'));
  writeFileSync(join(folder, 'package.json'), '{"type":"module"}');
});

afterEach(() => {
  vi.restoreAllMocks();
  rmSync(folder, { recursive: true });
});

test.each([
  ['each step gets what it uses', ''],
  // Whatever the next version of the build may write there.
  ['a script that says something unknown stays whole', 'export default 1;'],
])('%s, and all still say the same', async (_, unknown) => {
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const scripts = {
    'main.js': `import{a as t,c}from"./shared.js";globalThis.said=[t(),c()];export{t as first};`,
    'menu.js': `import{b as n,c}from"./shared.js";var e=n;export{e as menu,c as count};${unknown}`,
    'page.js': `import{d,c}from"./shared.js";export{d as page,c as count};`,
    // What a variable is set to is known in its own file only; a name inside a function is another one.
    'shared.js': `var o=0,s="rare",r=class{static text=s};function i(){return++o}function l(s){return s??"first"}
      var m=()=>"menu",p=(()=>{class r{static text="page"}return r})();export{l as a,m as b,i as c,p as d,r as e};`,
  };
  Object.entries(scripts).forEach(([name, code]) => writeFileSync(join(folder, name), code));

  const [start, menu] = splitScripts(
    folder,
    Object.keys(scripts),
    [new Set(['main.js', 'shared.js']), new Set(['menu.js', 'shared.js'])],
    ['main.js', 'menu.js', 'page.js'],
  );

  expect(warn).toHaveBeenCalledTimes(unknown ? 1 : 0);
  const contentOf = (names: Iterable<string>): string =>
    [...names].map((name) => readFileSync(join(folder, name), 'utf8')).join('\n');
  expect(contentOf(start)).not.toMatch(/rare|"menu"|"page"/);
  expect(contentOf(menu)).toContain('"menu"');
  expect(contentOf(menu)).not.toContain('"page"');
  expect(contentOf(readdirSync(folder))).toContain('"rare"');

  const load = (name: string): Promise<any> => import(/* @vite-ignore */ pathToFileURL(join(folder, name)).href);
  expect((await load('main.js')).first()).toBe('first');
  const opened = await load('menu.js');
  const page = await load('page.js');
  expect([opened.menu(), page.page.text, opened.count(), page.count()]).toEqual(['menu', 'page', 2, 3]);
});
