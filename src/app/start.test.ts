import { Subject } from 'rxjs';
import { afterEach, expect, it, vi } from 'vitest';

import { LocalNotifications } from '@platform/plugins';
import { CoreEventsProvider } from '@providers/events';
// Whoever asks for it while it is on its way gets half of it from the test runner.
import '@providers/offline/queue';

import { createServices, inServices } from '../testing/services';
import { AppModule } from './app.module';

// They need a device.
vi.mock('./features', () => ({ FEATURES: [] }));
afterEach(() => vi.unstubAllGlobals());

it('takes the reminders of a deleted account from the device, though no feature has asked for any', async () => {
  const plugin = {
    on: () => new Subject(),
    getAll: vi.fn(async () => [
      { id: 1, data: '{"siteId":"a"}' },
      { id: 2, data: '{"siteId":"b"}' },
    ]),
    cancel: vi.fn(async () => undefined),
  };
  vi.stubGlobal('Notification', {});
  const services = createServices([{ provide: LocalNotifications, useValue: plugin }]);
  inServices(services, () => new AppModule());

  await vi.waitFor(() => {
    services.get(CoreEventsProvider).trigger(CoreEventsProvider.SITE_DELETED, {}, 'b');
    expect(plugin.cancel).toHaveBeenCalledWith([2]);
  });
});
