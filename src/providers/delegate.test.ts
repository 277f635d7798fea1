import { Injectable } from '@angular/core';
import { beforeEach, describe, expect, it, vi } from 'vitest';

import { createServices } from '../testing/services';
import { CoreDelegate, type CoreDelegateHandler } from './delegate';
import { CoreEventsProvider } from './events';
import { CoreSiteHandlersProvider } from './site-handlers';
import { CoreSitesProvider } from './sites';

interface ColourHandler extends CoreDelegateHandler {
  colour: string;
}

@Injectable({ providedIn: 'root' })
class Colours extends CoreDelegate<ColourHandler> {
  protected override readonly handlerKey = 'colour';

  constructor() {
    super('Colours');
  }
}

describe('CoreDelegate', () => {
  let services: ReturnType<typeof createServices>;
  let siteId: string;
  let colours: Colours;
  let events: CoreEventsProvider;
  const found = () => Object.keys(colours.getEnabledHandlers()).sort();

  beforeEach(() => {
    vi.spyOn(console, 'warn').mockImplementation(() => undefined);
    services = createServices();
    const sites = services.get(CoreSitesProvider);
    siteId = '';
    vi.spyOn(sites, 'getCurrentSiteId').mockImplementation(() => siteId);
    vi.spyOn(sites, 'isLoggedIn').mockImplementation(() => !!siteId);
    events = services.get(CoreEventsProvider);
    colours = services.get(Colours);
  });

  const switchTo = (id: string): void => {
    siteId = id;
    events.trigger(id ? CoreEventsProvider.LOGIN : CoreEventsProvider.LOGOUT, {}, id);
  };

  it('knows the handlers that the current site has', async () => {
    colours.registerHandler({ name: 'a', colour: 'red' });
    colours.registerHandler({ name: 'b', colour: 'green', isEnabled: async () => siteId === 'meadow' });
    colours.registerHandler({ name: 'c', colour: 'blue', isEnabled: () => Promise.reject(new Error('broken')) });
    await colours.handlersLoaded();
    expect(found()).toEqual([]);

    switchTo('meadow');
    expect(colours.areHandlersLoaded()).toBe(false);
    await colours.handlersLoaded();
    expect(found()).toEqual(['green', 'red']);
    expect(colours.getEnabledHandler('green')?.name).toBe('b');

    switchTo('desert');
    expect(found(), 'not those of the site before').toEqual([]);
    await colours.handlersLoaded();
    expect(found()).toEqual(['red']);

    switchTo('');
    expect(colours.getEnabledHandler('red')).toBeUndefined();
  });

  it('finds a handler that comes while the others are still being asked', async () => {
    let answer!: (isEnabled: boolean) => void;
    colours.registerHandler({
      name: 'slow',
      colour: 'grey',
      isEnabled: () => new Promise((resolve) => (answer = resolve)),
    });
    switchTo('meadow');
    colours.registerHandler({ name: 'late', colour: 'white' });
    await Promise.resolve();
    answer(true);
    await colours.handlersLoaded();
    expect(found()).toEqual(['grey', 'white']);

    colours.registerHandler({ name: 'late', colour: 'white', isEnabled: () => false });
    await colours.handlersLoaded();
    expect(found()).toEqual(['grey']);
  });

  it('lets a site that answers late not win over the one that is current by then', async () => {
    const answers: Record<string, (isEnabled: boolean) => void> = {};
    colours.registerHandler({
      name: 'slow',
      colour: 'grey',
      isEnabled: () => new Promise((resolve) => (answers[siteId] = resolve)),
    });
    switchTo('meadow');
    switchTo('desert');
    answers['desert'](false);
    await colours.handlersLoaded();
    answers['meadow'](true);
    await new Promise((resolve) => setTimeout(resolve));
    expect(found()).toEqual([]);
  });

  it('waits for what the device has stored of a site, and takes it for that site only', async () => {
    const handlers = [{ name: 'a of the site', colour: 'red' }];
    colours.registerHandler({ name: 'a', colour: 'red' });
    services.get(CoreSiteHandlersProvider).useSource(async (id, delegate) => {
      await new Promise((resolve) => setTimeout(resolve));

      return id === 'desert' && delegate === 'Colours' ? handlers : [];
    });
    switchTo('meadow');
    await colours.handlersLoaded();
    expect(colours.getEnabledHandler('red')?.name).toBe('a');
    switchTo('desert');
    await colours.handlersLoaded();
    expect(colours.getEnabledHandler('red')?.name).toBe('a of the site');

    handlers.push({ name: 'new', colour: 'sand' });
    events.trigger(CoreEventsProvider.SITE_PLUGINS_LOADED, {}, 'desert');
    await colours.handlersLoaded();
    expect(found()).toEqual(['red', 'sand']);
  });
});
