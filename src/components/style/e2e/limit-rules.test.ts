import { buildSync } from 'esbuild';
import { join } from 'node:path';

import type { Page } from '@playwright/test';

import { expect, test } from '../../../testing/e2e';

/** The web view reads the rules, so only there can be seen what it makes of them. */
const prepare = async (page: Page, content: string): Promise<void> => {
  const { outputFiles } = buildSync({
    entryPoints: [join(import.meta.dirname, '../limit-rules.ts')],
    bundle: true,
    write: false,
    format: 'iife',
    globalName: 'tried',
  });
  await page.setContent(content);
  await page.addScriptTag({ content: outputFiles[0].text });
};

test('the rules of a site style only what they are meant for', async ({ page }) => {
  await prepare(
    page,
    `<style></style><p class="a">Outside</p>
    <div class="entries-1"><p class="a">One</p><p id="b" title="x, y">Two</p></div><div class="entries-2"><p class="a">Three</p></div>`,
  );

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

test('rules load files of their site alone, and learn no addresses', async ({ page }) => {
  const loaded: string[] = [];
  const findFiles = (): string[] => loaded.filter((url) => /(x|own)\d+$/.test(url));
  let number = 0;
  await page.route('**/*', (route) => {
    loaded.push(route.request().url());
    const isPage = route.request().isNavigationRequest();

    return route.fulfill(
      isPage
        ? { contentType: 'text/html', body: '' }
        : { contentType: 'image/svg+xml', body: '<svg xmlns="http://www.w3.org/2000/svg"/>' },
    );
  });
  await page.goto('https://app.example/');
  await prepare(
    page,
    `<style></style><div class="entries"><p>One</p><a href="https://school.example/x?filekey=4f0"
      style="background: url(https://school.example/s)">Two</a><img src="https://school.example/a?filekey=4f0"></div>`,
  );
  /** @returns What the rules load. */
  const load = async (css: string, mayLoad = false): Promise<string[]> => {
    loaded.length = 0;
    // Nothing is loaded twice.
    const fresh = css.replaceAll(/(?<=example\/)(x|own)\b/g, `$1${++number}`);
    const rules = await page.evaluate(async (text) => {
      const limited = (window as any).tried.limitRules(text, '.entries', 'https://school.example');
      document.querySelector('style')!.textContent = limited;
      // Files are asked for once the page is drawn, and this after them.
      await new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
      await fetch('/end');

      return limited;
    }, fresh);
    if (mayLoad) {
      await expect.poll(() => findFiles().length, rules).toBeGreaterThan(0);
    }

    return findFiles();
  };
  const evil = 'https://evil.example/x';
  for (const css of [
    `p { background: url(${evil}) }`,
    `@import "${evil}"; @import url(https://school.example/x.css);`,
    `@font-face { font-family: own; src: url(${evil}) } p { font-family: own }`,
    `p { background: image-set("${evil}" 1x) }`,
    `p { --a: "${evil}"; background: image-set(var(--a) 1x) }`,
    `p { --a: u\\72l("h\\74tps:evil.example/x"); background: var(--a) }`,
    `p { --a: url("\\5c\\5c evil.example/x"); background: var(--a) }`,
    `p { --a: url("ht\\9 tps:\\\n//evil.example/x"); background: var(--a) }`,
    `p { --b: red; background: url(//evil.example/x) var(--b) }`,
    `p { --a: url("https://school.example@evil.example/x"); background: var(--a) }`,
    `p { --a: url("https://school.example.evil.example/x"); background: var(--a) }`,
    `p { background: url("data:image/png;base64,AAAA"), url(${evil}) }`,
    `p { & { background: url(${evil}) } @media all { background: url(${evil}) } }`,
    `@container style(--none) { p { color: red } } @supports (color: red) { p { list-style: url(${evil}) inside; display: list-item } }`,
    `@keyframes go { from { background: url(${evil}) } } p { animation: go 1s infinite }`,
    `@counter-style own { system: cyclic; symbols: url(${evil}) } p { list-style: own; display: list-item }`,
    `@property --p { syntax: "<image>"; inherits: true; initial-value: url(${evil}) } p { background: var(--p) }`,
    `p { cursor: url(${evil}), auto; filter: url(${evil}#f); mask: url(${evil}); clip-path: url(${evil}#c) }`,
    `p::before { content: url(${evil}) }`,
  ]) {
    expect(await load(css), css).toEqual([]);
  }

  const own = 'url(https://school.example/own)';
  for (const css of [
    `[src*="filekey=4"] { background: ${own} }`,
    `[\\73 RC*="4"], [*|src*="4"], [href*='4' i], a[ style ], [HREF|="4"] { background: ${own} }`,
    `div:has([src*="4"]), :is(a, :not([href^="4"])) { background: ${own} }`,
    `p { &:has(~ [src*="4"]) { background: ${own} } }`,
    `body { [src*="4"] { background: ${own} } @media all { & [src*="4"] { background: ${own} } } }`,
    `@scope ([src*="4"]) { :scope { background: ${own} } } @scope (div) to ([src*="4"]) { p { background: ${own} } }`,
  ]) {
    expect(await load(css), css).toEqual([]);
  }

  for (const css of [
    `p { background: ${own} }`,
    `p[title="[src]"], p:not([data-id]) { --a: ${own}; background: var(--a) }`,
    `p::before { content: "Author: " ${own} }`,
  ]) {
    expect(await load(css, true), css).toHaveLength(1);
  }
  const picture = `url("data:image/svg+xml,<svg xmlns='http://www.w3.org/2000/svg'/>")`;
  expect(
    await page.evaluate(
      (css) => (window as any).tried.limitRules(css, '.entries'),
      `p { background-image: ${picture} }`,
    ),
  ).toContain('<svg');
});
