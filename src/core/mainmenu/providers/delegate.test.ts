import { expect, it, vi } from 'vitest';

import { CoreSitesProvider } from '@providers/sites';

import { createServices } from '../../../testing/services';
import { CoreMainMenuDelegate, type CoreMainMenuHandlerData } from './delegate';

it('shows every entry that it can, though one of them is broken', async () => {
  const services = createServices();
  vi.spyOn(services.get(CoreSitesProvider), 'getCurrentSiteId').mockReturnValue('a');
  const delegate = services.get(CoreMainMenuDelegate);
  const good = { title: 'good' } as CoreMainMenuHandlerData;
  const broken = (): never => {
    throw new Error('Broken');
  };
  delegate.registerHandler({ name: 'broken', priority: 1, getDisplayData: broken });
  delegate.registerHandler({ name: 'good', getDisplayData: () => good });
  await delegate.updateEnabledHandlers();

  let shown: CoreMainMenuHandlerData[] = [];
  delegate.getHandlers().subscribe((entries) => (shown = entries));
  expect(shown).toEqual([good]);
});

it('keeps an entry whose plugin has changed, with what is open in its tab', async () => {
  const services = createServices();
  vi.spyOn(services.get(CoreSitesProvider), 'getCurrentSiteId').mockReturnValue('a');
  const delegate = services.get(CoreMainMenuDelegate);
  let shown: CoreMainMenuHandlerData[] = [];
  delegate.getHandlers().subscribe((entries) => (shown = entries));
  const change = async (title: string): Promise<void> => {
    delegate.registerHandler({ name: 'lab', getDisplayData: () => ({ title }) as CoreMainMenuHandlerData });
    await delegate.updateEnabledHandlers();
  };
  await change('Lab');
  const [entry] = shown;
  await change('Laboratory');
  expect(shown[0]).toBe(entry);
  expect(entry.title).toBe('Laboratory');
});
