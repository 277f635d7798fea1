// @vitest-environment jsdom
import { runInInjectionContext } from '@angular/core';
import { expect, it } from 'vitest';

import type { CoreSitePluginsHandlerRecord } from '@core/siteplugins/classes/handler';

import { createServices } from '../../../../testing/services';
import type { AddonWorkshopAssessmentStrategyHandler } from '../providers/strategy-delegate';
import { registerWorkshopAssessmentStrategyHandler } from './strategy';

it('saves no answers to criteria that are not on the screen', async () => {
  const record = { name: 'faces', plugin: {}, handlerSchema: { tarnelcomponent: 'workshopform_faces' } };
  let handler!: AddonWorkshopAssessmentStrategyHandler;
  runInInjectionContext(createServices(), () =>
    registerWorkshopAssessmentStrategyHandler(
      record as CoreSitePluginsHandlerRecord,
      (_delegate, made) => (handler = made as AddonWorkshopAssessmentStrategyHandler),
    ),
  );
  await expect(handler.prepareAssessmentData([{ face: 1 }], {} as never)).rejects.toThrow();
});
