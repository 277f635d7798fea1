import { expect, test } from 'vitest';

import { createServices, inServices, useKeysAsTexts } from '../../../../testing/services';
import type { AddonModWorkshopCriterionRecord } from '../server';
import { strategyHandlers } from './handlers';

const grades = [10, 5, 0].map((value) => ({ value, label: `${value} out of 10` }));
const fields = [3, 4].map((levelid) => ({ levelid, definition: `Level ${levelid}` }));

test.each<[strategy: string, criterion: Partial<AddonModWorkshopCriterionRecord>, answer: string, given: unknown]>([
  // The worst grade is a grade.
  ['accumulative', { grades }, 'grade', 0],
  ['comments', {}, 'peercomment', 'a &lt; b<br>c'],
  ['numerrors', { grade0: 'No', grade1: 'Yes' }, 'grade', -1],
  // Some sites have empty lists where others have none.
  ['numerrors', { grade0: 'No', grade1: 'Yes', grades: [] }, 'grade', -1],
  ['rubric', { fields }, 'chosenlevelid', 4],
])(
  '%s: what is missing is said at its place, and what was answered comes back',
  async (strategy, criterion, answer, given) => {
    const services = createServices();
    useKeysAsTexts(services);
    const handler = inServices(services, strategyHandlers).find(({ strategyName }) => strategyName === strategy)!;
    const criteria = [{ dimtitle: 'One', ...criterion }, { dimtitle: 'Two', ...criterion }, { dimtitle: 'Not shown' }];
    const form = { fields: criteria, dimenssionscount: 2 };

    const original = await handler.getOriginalValues(form, 1);
    expect(original).toHaveLength(2);
    const values = structuredClone(original);
    values[0][answer] = given;
    expect(handler.hasDataChanged(original, values)).toBe(true);
    await expect(handler.prepareAssessmentData(values, form)).rejects.toEqual({ [`${answer}_1`]: expect.any(String) });

    values[1][answer] = given;
    const data = await handler.prepareAssessmentData(values, form);
    // Some sites send numbers as texts.
    const texts = Object.fromEntries(Object.entries(data).map(([name, value]) => [name, String(value)]));
    const again = await handler.getOriginalValues({ ...form, data: texts }, 1);
    expect(again.map((known) => known[answer])).toEqual([given, given]);
    expect(handler.hasDataChanged(values, again)).toBe(false);
  },
);
