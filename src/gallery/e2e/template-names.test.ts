import { readFileSync, readdirSync } from 'node:fs';
import { join } from 'node:path';

import type { CoreCompileProvider } from '@core/compile/providers/compile';

import { expect, galleryTest as test } from '../../testing/e2e';

declare const compileProvider: CoreCompileProvider;

/** Parts that only other parts and the application's own lists can use. */
const INNER =
  /core-(context-menu-popover|main-tabs?|offline-(menu|buttons)|placeholder|recaptcha-modal|required-asterisk|rich-text-toolbar)$/;
const SOURCES = join(import.meta.dirname, '../..');

/** What the pattern finds in the files of a folder. */
function find(folder: string, pattern: RegExp): string[] {
  return readdirSync(join(SOURCES, folder), { recursive: true, encoding: 'utf8' })
    .filter((name) => /(?<!\.test)\.ts$/.test(name))
    .flatMap((name) =>
      Array.from(readFileSync(join(SOURCES, folder, name), 'utf8').matchAll(pattern), (found) => found[1]),
    );
}

test('templates find every name that they may use, though a build has no names of classes', async ({ app, open }) => {
  const offered = ['core', 'addon']
    .flatMap((folder) => find(folder, /\.offer\(\s*\[([^\]]+)\]/g))
    .flatMap((list) => list.match(/[\w-]+/g)!);
  const names = {
    selectors: [
      ...['components', 'directives']
        .flatMap((folder) => find(folder, /selector: '([^']+)'/g))
        .flatMap((selector) => (selector.match(/(core|ion)-[\w-]+/g) ?? []).filter((name) => !INNER.test(name))),
      ...'ion-item ion-list ion-card ion-select ion-toggle ngModel formControlName ngIf ngForOf'.split(' '),
      ...offered,
    ],
    pipes: [...find('pipes', /name: '(\w+)'/g), 'async', 'date', 'json', 'slice', 'titlecase'],
    services: [...find('core/compile', /^ {2}(Core\w+):/gm), 'FormControl', 'FormGroup', 'Validators'],
  };
  expect(Math.min(...Object.values(names).map(({ length }) => length))).toBeGreaterThan(8);
  await open('Templates of sites');

  const unknown = await app.evaluate(async ({ selectors, pipes, services }) => {
    const compiled = await compileProvider.compile([...selectors, ...pipes, ...services].join(' '));
    const { directiveDefs, pipeDefs } = (compiled.type as any).ɵcmp;
    const known = new Set([
      ...directiveDefs().flatMap((definition: { selectors: unknown[][] }) => definition.selectors.flat()),
      ...pipeDefs().map(({ name }: { name: string }) => name),
      ...Object.keys(compiled.services),
    ]);

    return [...selectors, ...pipes, ...services].filter((name) => !known.has(name));
  }, names);
  expect(unknown).toEqual([]);
});

test('a template that comes without a connection shows, though none has been shown before', async ({ app, open }) => {
  await open('Patterns');
  await app.goBack();
  await app.waitForFunction(() => !!navigator.serviceWorker.controller);
  await app.context().setOffline(true);
  await app.getByRole('button', { name: 'Templates of sites' }).click();
  await app.getByRole('button', { name: 'Counter' }).click();
  await expect(app.getByText('Count 0, user 2')).toBeVisible();
});
