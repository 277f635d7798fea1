import { expect, test } from 'vitest';

import { CoreTranslateProvider } from '@providers/translate';

import { createServices } from '../../../../testing/services';
import { AddonModLessonHelperProvider } from './helper';

test.each([
  ['en', '33.3'],
  ['de', '33,3'],
])('a grade reads as numbers do in "%s"', (language, grade) => {
  const services = createServices();
  services.get(CoreTranslateProvider).use({ 'core.percentagenumber': '{{$a}}' }, {}, language);

  expect(services.get(AddonModLessonHelperProvider).formatShare(100 / 3)).toBe(grade);
});
