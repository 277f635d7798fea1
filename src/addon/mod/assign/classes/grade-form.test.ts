import { expect, test } from 'vitest';

import { describeGrading, entriesOf, entriesOfWork } from './grade-form';

// An empty scale is none. Taken for one, "no grade" became 0, and 12.5 was read as another number in German.
test.each([
  [null, ''],
  [0, '0'],
  [12.5, '12,5'],
])('a grade that waits shows as it was typed where the scale is an empty list: %s', (grade, shown) => {
  const grading = { method: 'simple', maxgrade: 20, scale: [], timemodified: 0, cansave: true };
  const site = describeGrading({ grading: { ...grading, grade } }, 'de', '');
  expect(entriesOf(site.grade, site.gradeInfo).grade).toBe(shown);
  expect(entriesOfWork({ grade }, grading, 'de').grade).toBe(shown);
});
