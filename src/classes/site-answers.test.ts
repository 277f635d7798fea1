/*
 * Checks that one oversized value is dropped and that the total stays bounded, while the small
 * fields before the junk survive.
 */
import { expect, it } from 'vitest';

import { readSiteInfo } from './site-answers';

it('keeps nothing of a site that would slow every start', () => {
  const huge = 'x'.repeat(300000);
  // Each fits the limit for one value, but only six fit the limit for all.
  const junk = Object.fromEntries(Array.from({ length: 20 }, (_, index) => [`more${index}`, 'x'.repeat(150000)]));
  const info = readSiteInfo(
    { userid: 2, username: 'mina', sitename: huge, functions: [{ name: 'core_site_get_info' }], ...junk },
    'https://learn.example.org',
  );

  expect(info).toMatchObject({ userid: 2, username: 'mina', functions: [{ name: 'core_site_get_info' }] });
  expect(info!.sitename).toBeUndefined();
  expect(JSON.stringify(info).length).toBeLessThan(1100000);
});
