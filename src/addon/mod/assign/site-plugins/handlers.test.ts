/*
 * Checks the submission handler without any screen, by catching what the registration passes on
 * and calling its methods directly. The steps build on one another: data is filled by the copy and
 * then reused for saving, and the fields count as not shown until rememberFields is called.
 */
import { runInInjectionContext } from '@angular/core';
import { expect, it, vi } from 'vitest';

import type { CoreSitePluginsHandlerRecord } from '@core/siteplugins/classes/handler';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { createServices } from '../../../../testing/services';
import type { AddonModAssignSubmissionHandler } from '../providers/submission-delegate';
import { rememberFields } from './fields';
import { registerAssignSubmissionHandler } from './handlers';

it('takes texts over into a new attempt, saves nothing past a part that is not shown, and takes no choices for files', async () => {
  const services = createServices();
  // A rejected confirmation stands for a user who cancels.
  const ask = vi.spyOn(services.get(CoreDomUtilsProvider), 'showConfirm').mockRejectedValue(undefined);
  const record = { name: 'weblink', plugin: { component: 'assignsubmission_weblink' }, handlerSchema: {} };
  let handler!: AddonModAssignSubmissionHandler;
  // Registering injects its services, which works in an injection context only.
  runInInjectionContext(services, () =>
    registerAssignSubmissionHandler(
      record as CoreSitePluginsHandlerRecord,
      (_delegate, made) => (handler = made as AddonModAssignSubmissionHandler),
    ),
  );
  const plugin = { type: 'weblink', name: 'Web address', texts: [{ name: 'weblink_text', text: 'a & b' }] };
  const data = {};
  await handler.copyPreviousAttemptData!({} as never, plugin, data);
  expect(data).toEqual({ weblink_text: 'a & b' });

  const saving = handler.prepareSubmissionData!({} as never, {} as never, plugin, {}, {}, false);
  await expect(saving).rejects.toBeUndefined();
  expect(ask).toHaveBeenCalledOnce();

  // Even an empty set of fields marks the part as shown, so the next call asks nothing; if it did,
  // the rejection would fail the test.
  rememberFields(plugin, {});
  // The list becomes the text 'a,b', and other is dropped since its name doesn't begin with
  // weblink_. The text copied before stays, as new fields are merged into data.
  const chosen = { weblink_tags: ['a', 'b'], other: 'c' };
  await handler.prepareSubmissionData!({} as never, {} as never, plugin, chosen, data, false);
  expect(data).toEqual({ weblink_text: 'a & b', weblink_tags: 'a,b' });
});
