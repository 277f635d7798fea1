import { afterEach, beforeEach, expect, it, vi } from 'vitest';

import { createServices } from '../../../../testing/services';
import type { AddonModUrlRecord } from '../server';
import { AddonModUrlHelperProvider } from './helper';

beforeEach(() => {
  vi.stubGlobal('location', new URL('https://app.example.org/'));
  vi.stubGlobal('navigator', { pdfViewerEnabled: false });
});
afterEach(() => vi.unstubAllGlobals());

it.each<[url: string, more: Partial<AddonModUrlRecord>, shown: string]>([
  ['https://example.org/page', { display: 'frame' }, 'frame'],
  ['https://example.org/page', { display: 'frame', refusesframes: true }, 'button'],
  // The browser shows nothing of it in a page that came safely.
  ['http://example.org/page', { display: 'frame' }, 'button'],
  ['https://example.org/plan.pdf', { display: 'frame' }, 'button'],
  ['https://example.org/plan', { display: 'embed', mimetype: 'application/pdf' }, 'button'],
  ['https://example.org/film.mp4?start=5', { display: 'embed' }, 'video'],
  ['https://example.org/page', { display: 'embed' }, 'frame'],
  ['javascript:alert(1)', { display: 'frame' }, 'button'],
  ['https://example.org/film.mp4', {}, 'button'],
])('%s with %o is shown as: %s', (externalurl, more, shown) => {
  const helper = createServices().get(AddonModUrlHelperProvider);
  const record = { id: 1, cmid: 1, course: 1, name: 'Address', externalurl, ...more };
  const { shouldIframe, shouldEmbed, kind } = helper.getView(record, undefined);

  expect(shouldIframe || (shouldEmbed && !kind) ? 'frame' : shouldEmbed ? kind : 'button').toBe(shown);
});
