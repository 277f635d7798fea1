import { expect, test, vi } from 'vitest';

import { CoreNetworkError } from '@classes/errors';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavParams } from '@providers/nav/page-view';

import { createServices, inServices } from '../../../../testing/services';
import { CoreCourseProvider } from '../../providers/course';
import { CoreCourseSectionPage } from './section';

test('a course that can not be loaded says why', async () => {
  const services = createServices([
    { provide: CoreNavParams, useValue: new CoreNavParams({ course: { id: 2 } }) },
    { provide: CoreNavController, useValue: {} },
  ]);
  const error = new CoreNetworkError('Too slow');
  vi.spyOn(services.get(CoreCourseProvider), 'getSections').mockRejectedValue(error);
  const page = inServices(services, () => new CoreCourseSectionPage());
  await page.ngOnInit();

  expect(page).toMatchObject({ dataLoaded: true, contents: { loaded: true, error } });
});
