import { buildSync } from 'esbuild';
import { join } from 'node:path';

import { expect, test } from '../../../testing/e2e';

test('the rules of a site style only what they are meant for', async ({ page }) => {
  // The web view reads the rules, so only there can be seen what it makes of them.
  const { outputFiles } = buildSync({
    entryPoints: [join(import.meta.dirname, '../limit-rules.ts')],
    bundle: true,
    write: false,
    format: 'iife',
    globalName: 'tried',
  });
  await page.setContent(`<style></style><p class="a">Outside</p>
    <div class="entries-1"><p class="a">One</p><p id="b" title="x, y">Two</p></div><div class="entries-2"><p class="a">Three</p></div>`);
  await page.addScriptTag({ content: outputFiles[0].text });

  const colours = (css: string): Promise<string[]> =>
    page.evaluate((rules) => {
      document.querySelector('style')!.textContent = (window as any).tried.limitRules(rules, '.entries-1');

      return Array.from(document.querySelectorAll('p'), (element) => getComputedStyle(element).color);
    }, css);
  const [black, red] = ['rgb(0, 0, 0)', 'rgb(255, 0, 0)'];

  for (const [css, expected] of [
    ['.a, [title="x, y"] { color: red }', [black, red, red, black]],
    ['body { color: red }', [black, red, red, black]],
    ['@media (min-width: 1px) { p:is(.a, .b) { color: red } }', [black, red, black, black]],
    ['.a { color: red } } p { color: red } /*', [black, red, black, black]],
    ['@import "https://evil.example/x.css"; @layer x { p { color: red } }', [black, red, red, black]],
    ['.a { & { color: red } } p { @media all { :is(:not(&)) { color: red } } }', [black, red, black, black]],
    [':root ~ p, body + div p, body ~ .entries-2 p { color: red }', [black, black, black, black]],
    ['body { ~ .entries-2 p { color: red } & + div p { color: red } p { color: red } }', [black, red, red, black]],
    ['body { @scope (& + div) { p { color: red } } }', [black, black, black, black]],
    ['@scope (.entries-1) { ~ div p { color: red } :scope + div p { color: red } }', [black, black, black, black]],
    ['', [black, black, black, black]],
  ] as const) {
    expect(await colours(css), css).toEqual(expected);
  }
});
