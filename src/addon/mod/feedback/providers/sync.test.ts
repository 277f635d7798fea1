/*
 * Tests the way through a form, the check of single answers, and the sending of responses that
 * were saved offline. The first two work on items built by hand, without a site. The last one
 * starts a practice site, lets two users save at random, and then looks at what the site has
 * received.
 */
import { expect, test } from 'vitest';

import { PracticeSite } from '@site/server';

import { walkOffline } from '../../../../testing/offline-walk';
import { type AddonModFeedbackAnswers, AddonModFeedbackWay, problemOf } from '../classes/way';
import { AddonModFeedbackModule } from '../feedback.module';
import { question } from '../practice';
import type { AddonModFeedbackItemRecord } from '../server';
import { AddonModFeedbackOfflineProvider } from './offline';

/**
 * The id is set last because conditions and answers refer to items by it.
 */
function item(id: number, typ: AddonModFeedbackItemRecord['typ'], more: Partial<AddonModFeedbackItemRecord> = {}) {
  return { ...question(typ, '', more), id };
}

// Three breaks make four pages, counted from 0. Item 3 needs "No" from item 1, and item 5 needs
// "because" from item 3, so one choice can empty two pages.
test('the way leads past pages that ask for nothing, and forgets answers beside it', () => {
  const way = new AddonModFeedbackWay([
    item(1, 'multichoice', { choices: ['Yes', 'No'], choicekind: 'r' }),
    item(2, 'pagebreak'),
    item(3, 'textfield', { dependitem: 1, dependvalue: 'No' }),
    item(4, 'pagebreak'),
    item(5, 'numeric', { dependitem: 3, dependvalue: 'because' }),
    item(6, 'pagebreak'),
    item(7, 'textarea'),
  ]);
  // The next page from each of the four, going forward.
  const pages = (answers: AddonModFeedbackAnswers): unknown[] =>
    [0, 1, 2, 3].map((page) => way.findPage(page, 1, answers));

  // Choices count from 1, so 1 is "Yes". Pages 1 and 2 then have nothing to ask, and the way leads
  // straight to page 3, after which there is none.
  expect(pages({ 1: 1 })).toEqual([3, 3, 3, undefined]);
  expect(pages({ 1: 2, 3: 'because' })).toEqual([1, 2, 3, undefined]);
  // Going back skips the same two pages.
  expect(way.findPage(3, -1, { 1: 1 })).toBe(0);
  // Item 3 is off the way after "Yes". Item 5 goes too, although the stored "because" matches its
  // condition, since that answer no longer counts. Item 7 holds only a space, which is no answer.
  expect(way.answersOnWay({ 1: 1, 3: 'because', 5: 0, 7: ' ' })).toEqual({ 1: 1 });
});

test('0 is an answer, and numbers stay in their range', () => {
  const hours = item(1, 'numeric', { required: true, rangefrom: 0, rangeto: 20 });
  const stations = item(2, 'multichoice', { required: true, choicekind: 'c', choices: ['A', 'B'] });
  // Each row has an item, an answer and the expected problem. With two choices, 2 is the last
  // valid one and 3 is out of range.
  const cases: [AddonModFeedbackItemRecord, AddonModFeedbackAnswers[string], string | undefined][] = [
    [item(3, 'textfield', { required: true, choices: [] }), 'Text', undefined],
    [hours, 0, undefined],
    [hours, '', 'missing'],
    [hours, null, 'missing'],
    [hours, 20.5, 'range'],
    [stations, [], 'missing'],
    [stations, [2], undefined],
    [stations, [3], 'range'],
  ];

  expect(cases.map(([question, answer]) => problemOf(question, answer))).toEqual(cases.map(([, , problem]) => problem));
});

test('whatever goes wrong, the site has each response once and whole', async () => {
  const site = await PracticeSite.start({ content: ['addon/mod/feedback'] });
  const { id: cmid, data } = site.world.getModules('feedback').find(({ name }) => name === 'Say it without your name')!;
  // Taken by position: the form must begin with a text item and then a numeric one.
  const [text, number]: AddonModFeedbackItemRecord[] = data.items;
  // How many responses each user has finished, counted by the test itself and not read from the
  // site.
  const before = new Map<string, number>();

  await walkOffline({
    site,
    users: ['mina', 'omar'],
    devices: 1,
    steps: 200,
    features: [AddonModFeedbackModule],
    // All saves of one attempt carry the same answers, such as "mina 0" and 0, until one of them
    // finishes it. The next save then starts attempt 1 with a new text.
    act: async ({ services, username, siteId, random }) => {
      const attempt = before.get(username) ?? 0;
      const finish = random() < 0.4;
      if (finish) {
        before.set(username, attempt + 1);
      }
      const answers = { [text.id]: `${username} ${attempt}`, [number.id]: attempt };
      await services
        .get(AddonModFeedbackOfflineProvider)
        .save({ cmid, name: '', attempt, answers, page: 0, finish, captcha: '' }, {}, siteId);
    },
  });

  const given: string[] = data.responses.map(({ answers }: { answers: AddonModFeedbackAnswers }) => answers[text.id]);
  // Each finished attempt has a text of its own, so a response that arrived twice would make the
  // set smaller than the list.
  expect(new Set(given).size).toBe(given.length);
  // Without this, a walk that delivered nothing would pass as well.
  expect(given.length).toBeGreaterThan(0);
  await site.stop();
});
