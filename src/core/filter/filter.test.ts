/*
 * Tests the filters through the real providers, with only the site replaced. Each test gets a new
 * injector, while the `read` mock, which plays the site's answer about active filters, is shared
 * and reset before each one. Most tests go through `format`, so they cover the choice of filters
 * for a place as well as the handlers themselves.
 */
import type { Injector } from '@angular/core';
import { beforeEach, describe, expect, it, vi } from 'vitest';

import { CoreFeaturesProvider } from '@providers/features';
import { CoreFilterDelegate } from '@providers/filter/delegate';
import { CoreFilterProvider } from '@providers/filter/filter';
import { CoreFilterHelperProvider } from '@providers/filter/helper';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';

import { createServices } from '../../testing/services';
import { CoreFilterModule } from './filter.module';

/**
 * The inner `<span>` is there on purpose: its closing tag must not be taken for the end of the
 * English part.
 */
const GREETING =
  '<p><span lang="en" class="multilang">Good <span>day</span></span> <span class="multilang" lang="de">Guten Tag</span>, Mina</p>';

describe('filters', () => {
  let services: Injector;
  const read = vi.fn();

  beforeEach(async () => {
    // The reset also drops recorded calls, which the tests that count them rely on. Module 7 has
    // every filter off, course 3 has only links, and any other place falls back on the site's
    // list. No handler is called `unknown` until a test registers one.
    read.mockReset().mockResolvedValue({
      filters: ['multilang', 'links', 'unknown'],
      contexts: [
        { contextlevel: 'module', instanceid: 7, filters: [] },
        { contextlevel: 'course', instanceid: 3, filters: ['links'] },
      ],
    });
    const site = { wsAvailable: () => true, read };
    services = createServices([
      {
        provide: CoreSitesProvider,
        useValue: {
          getSite: async () => site,
          getCurrentSiteId: () => 'site',
          getCurrentSite: () => site,
          isLoggedIn: () => true,
        },
      },
    ]);
    services.get(CoreFeaturesProvider).add([CoreFilterModule]);
    // Has to follow `add`, since handlers must be registered before they can be enabled.
    await services.get(CoreFilterDelegate).updateEnabledHandlers();
  });

  const format = (...args: Parameters<CoreFilterHelperProvider['formatTextInContext']>): Promise<string> =>
    services.get(CoreFilterHelperProvider).formatTextInContext(...args);

  it('shows one language: the current one, a relative of it, or the first', async () => {
    const translate = services.get(CoreTranslateProvider);
    const results: string[] = [];
    // `de` matches exactly, `de-at` falls back on its relative `de`, and `ar` has no match, so the
    // first language, English, is shown.
    for (const language of ['de', 'de-at', 'ar']) {
      translate.use({}, {}, language);
      results.push(await format(GREETING, 'course', 2));
    }
    expect(results).toEqual(['<p>Guten Tag, Mina</p>', '<p>Guten Tag, Mina</p>', '<p>Good <span>day</span>, Mina</p>']);
  });

  it('sorts by what the reader sees', async () => {
    const both = (en: string, de: string): string =>
      `<span lang="en" class="multilang">${en}</span><span lang="de" class="multilang">${de}</span>`;
    // In German the first name reads "Zellsaft" and goes last, though its markup begins with
    // "Osmosis". The others show that accents and tags don't count, and that 9 comes before 10.
    const names = [both('Osmosis', 'Zellsaft'), 'École', '<b>Ethik</b>', 'Part 10', 'Part 9', 'Ökologie', 'Orbit'];
    services.get(CoreTranslateProvider).use({}, {}, 'de');
    const sorted = await services.get(CoreFilterHelperProvider).sortByText(names, (name) => name, 'course', 2);

    expect(sorted.map(({ text, letter }) => `${letter}: ${text}`)).toEqual([
      'E: École',
      'E: Ethik',
      'O: Ökologie',
      'O: Orbit',
      'P: Part 9',
      'P: Part 10',
      'Z: Zellsaft',
    ]);
  });

  it('keeps every word of languages that are not closed', async () => {
    const broken = '<span lang="en" class="multilang">Hello <span lang="de" class="multilang">Hallo';
    expect(await format(broken, 'course', 2)).toBe(broken);
  });

  it('asks the site only for texts that a filter may change, and applies what is on in their place', async () => {
    expect(await format('Plain', 'module', 7, { courseId: 2 })).toBe('Plain');
    expect(read).not.toHaveBeenCalled();
    // In order: the module's own record turns everything off; module 8 has no record, so course 3
    // counts and allows only links; in course 2 the site's list applies; and user 3 must not be
    // mistaken for course 3.
    const places = [
      ['module', 7, 2],
      ['module', 8, 3],
      ['module', 8, 2],
      ['user', 3, undefined],
    ] as const;
    const shown = await Promise.all(places.map(([level, id, courseId]) => format(GREETING, level, id, { courseId })));
    expect(shown.map((text) => text === GREETING)).toEqual([true, true, false, false]);
    // The four texts are formatted at the same time and still share one request.
    expect(read).toHaveBeenCalledOnce();
  });

  it('shows a text when the site is silent or out of reach', async () => {
    read.mockRejectedValueOnce(new Error('offline'));
    // `<p>Good` is not in the raw text, where a language tag follows the `<p>`. Finding it proves
    // that a language was chosen even without the site's answer.
    expect(await format(GREETING)).toContain('<p>Good');
    // This promise never settles, so the test ends only if formatting stops waiting by itself.
    read.mockReturnValueOnce(new Promise(() => undefined));
    expect(await format(GREETING, 'system', 0, {}, 'other')).toContain('<p>Good');
  });

  it('makes links only in texts that the server has not filtered', async () => {
    // Module 9 has no record and no course is given, so the site's list, which includes links,
    // applies to both calls. Only `wsNotFiltered` makes the difference.
    expect(await format('https://a.example', 'module', 9, { wsNotFiltered: true })).toContain('<a href');
    expect(await format('https://a.example', 'module', 9)).toBe('https://a.example');
  });

  it('gives plain text on one line, and chooses a language also when the filters are off', async () => {
    const options = { clean: true, singleLine: true, filter: false };
    expect(
      await services
        .get(CoreFilterProvider)
        .formatText('<p>Fish &amp;\n chips</p><p>5 &lt; 6</p>', options, ['multilang']),
    ).toBe('Fish & chips 5 < 6');
    // `filter: false` doesn't stop the choice of a language. The address stays plain, as the links
    // handler declines texts with `clean` even when `wsNotFiltered` is set.
    expect(await format(`${GREETING} https://a.example`, 'course', 2, { ...options, wsNotFiltered: true })).toBe(
      'Good day, Mina https://a.example',
    );
  });

  it('says a text of any site in plain words at once, whatever is open', async () => {
    const filters = services.get(CoreFilterProvider);
    services.get(CoreTranslateProvider).use({}, {}, 'de');
    services.get(CoreFilterDelegate)['enabledSiteId'] = '';
    // `plain` gives its result directly, not as a promise, so nothing is awaited here. A null text
    // becomes an empty one.
    expect([GREETING, 'Salt &amp; pepper', ' 5 \n < 6', null].map((text) => filters.plain(text))).toEqual([
      'Guten Tag, Mina',
      'Salt & pepper',
      '5 < 6',
      '',
    ]);
    // The second argument keeps the line break between paragraphs, which otherwise turns into a
    // space.
    expect(filters.plain('<p>One</p><p>Two</p>', false)).toBe('One\nTwo');
  });

  it('leaves a text as it is when a filter fails', async () => {
    // Takes the name `unknown` because the mocked site lists it as on, so the filter that throws
    // really is run in course 2.
    services.get(CoreFilterDelegate).registerHandler({
      name: 'unknown',
      appliesTo: () => true,
      filter: () => {
        throw new Error('broken');
      },
    });
    vi.spyOn(console, 'warn').mockImplementation(() => undefined);
    await services.get(CoreFilterDelegate).updateEnabledHandlers();
    expect(await format('Text', 'course', 2)).toBe('Text');
  });
});
