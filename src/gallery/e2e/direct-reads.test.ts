import type { Page } from '@playwright/test';

import { expect, galleryTest as test } from '../../testing/e2e';

/** As learning packages do it that were written before there was another way. */
const SCRIPT = `
const read = (method, url, view = window) => {
  const request = new view.XMLHttpRequest();
  request.open(method, url, false);
  request.setRequestHeader('X-Requested-With', 'XMLHttpRequest');
  request.send();
  return request;
};
const page = read('GET', 'inner.html?x=1#y');
const text = page.responseText;
const known = read('GET', 'style.css');
const missing = read('HEAD', 'nothing.xml').status;
page.open('GET', 'icons/lesson.svg', false);
page.send();
const empty = document.body.appendChild(document.createElement('iframe')).contentWindow;
const results = [
  text, known.status, known.getResponseHeader('Content-Type'), read('HEAD', 'style.css').status, missing,
  page.responseXML.documentElement.localName, read('GET', '../lesson/index.html').status,
  read('GET', 'icons/..%2F..%2F..%2Findex.html').status, document.compatMode, document.scripts.length,
  read('GET', 'style.css', empty).status,
];
document.querySelector('pre').textContent = JSON.stringify(results);`;

test('pages of a package, also those inside others, read its files while they wait', async ({ app, open, site }) => {
  const addFile = (name: string, content: string, type: string): unknown =>
    site.world.addFile(`gallery/game/${name}`, content, type);
  const inner = '<!-- Ü --> <!doctype html><meta charset="utf-8"><pre>reads</pre><script src="script.js"></script>';
  addFile('index.html', `${inner}<iframe src="inner.html"></iframe>`, 'text/html');
  addFile('inner.html', inner, 'text/html');
  addFile('style.css', 'p {}', 'text/css');
  addFile('script.js', SCRIPT, 'text/javascript; charset=utf-8');
  await open('Packages');
  await app.getByRole('button', { name: 'Game' }).click();

  const results = [inner, 200, 'text/css; charset=utf-8', 200, 404, 'svg', 404, 404, 'CSS1Compat', 1, 200];
  const outer = packageOf(app);
  await expect(outer.locator('pre')).toHaveText(JSON.stringify(results));
  await expect(outer.frameLocator('iframe[src]').locator('pre')).toHaveText(JSON.stringify(results));
});

const packageOf = (app: Page) => app.frameLocator('core-iframe iframe').frameLocator('iframe');
