import type { DestroyableInjector } from '@angular/core';
import { expect, test, vi } from 'vitest';

import { CoreNetworkError } from '@classes/errors';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { createServices, inServices } from '../../../../testing/services';
import { CoreCourseProvider } from '../../providers/course';
import { CoreCourseSectionPage } from './section';

test.each([
  ['says so', false, 1],
  ['leaves those alone who have gone on to something else', true, 0],
])('a course that can not be loaded %s', async (_, isLeft, dialogs) => {
  const services = createServices([
    { provide: CoreNavParams, useValue: new CoreNavParams({ course: { id: 2 } }) },
    { provide: CoreNavController, useValue: {} },
  ]);
  const { showErrorModalDefault } = services.get(CoreDomUtilsProvider);
  vi.spyOn(services.get(CoreCourseProvider), 'getSections').mockImplementation(async () => {
    if (isLeft) {
      (services as DestroyableInjector).destroy();
    }
    throw new CoreNetworkError('Too slow');
  });
  await inServices(services, () => new CoreCourseSectionPage()).ngOnInit();
  expect(showErrorModalDefault).toHaveBeenCalledTimes(dialogs);
});
