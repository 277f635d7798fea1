import type { Injector, Type } from '@angular/core';
import { firstValueFrom, lastValueFrom, toArray } from 'rxjs';
import { afterEach, describe, expect, it, vi } from 'vitest';

import type { DesktopWindow } from '@platform/environment';

import { createServices } from '../../testing/services';
import { BadgeMock } from './providers/badge';
import { GlobalizationMock } from './providers/globalization';
import { InAppBrowserMock } from './providers/in-app-browser';
import { NetworkMock } from './providers/network';
import { PushMock } from './providers/push';

/** The application in a browser, or in a desktop shell that offers what is given. */
function start(desktopShell?: object): Injector {
  vi.stubGlobal('window', { desktopShell });
  vi.stubGlobal('navigator', { language: 'pt-BR' });

  return createServices(
    [BadgeMock, GlobalizationMock, InAppBrowserMock, PushMock].map((service: Type<unknown>) => ({
      provide: service,
      deps: [],
    })),
  );
}

afterEach(() => vi.unstubAllGlobals());

it.each([
  // The clipboard and archives need no plugin.
  ['a device', { cordova: {} }, 2],
  ['the desktop shell', { desktopShell: {} }, 14],
  ['a browser', {}, 13],
])('stands in for the plugins where there is no device: %s', async (_, window, count) => {
  vi.stubGlobal('window', window);
  vi.resetModules();
  const { DEVICE_SERVICES } = await import('./emulator.module');
  const standIns = DEVICE_SERVICES.filter((service) =>
    (service as { useClass?: Type<unknown> }).useClass?.name.endsWith('Mock'),
  );

  expect(DEVICE_SERVICES).toHaveLength(20);
  expect(standIns).toHaveLength(count);
});

it('takes another kind of connection for a new one, but not another speed', () => {
  const window = new EventTarget();
  const connection = Object.assign(new EventTarget(), { type: 'cellular' });
  vi.stubGlobal('window', window);
  vi.stubGlobal('navigator', { onLine: true, connection });
  const connected = vi.fn();
  new NetworkMock().onConnect().subscribe(connected);
  const change = (type: string): void => {
    connection.type = type;
    connection.dispatchEvent(new Event('change'));
  };

  change('cellular');
  expect(connected).not.toHaveBeenCalled();
  change('wifi');
  expect(connected).toHaveBeenCalledTimes(1);
  // A connection that comes back is told of once.
  change('none');
  change('wifi');
  window.dispatchEvent(new Event('online'));
  expect(connected).toHaveBeenCalledTimes(2);
});

describe('the number on the icon', () => {
  it("is the desktop shell's", async () => {
    let shown = 0;
    const invoke = async (message: string, count: number): Promise<unknown> =>
      message === 'setBadgeCount' ? ((shown = count), count < 100) : shown;
    const services = start({ invoke });
    const badge = services.get(BadgeMock);
    const push = services.get(PushMock).init();

    await badge.set(5);
    expect(await push.getApplicationIconBadgeNumber()).toBe(5);
    await expect(badge.set(100)).rejects.toBeUndefined();
    await expect(badge.increase(1)).rejects.toBe('increase is only supported in mobile devices');
  });

  it('is not there in a browser', async () => {
    const services = start();
    const push = services.get(PushMock).init();

    await expect(services.get(BadgeMock).get()).rejects.toBe('get is not supported in browser');
    await expect(push.setApplicationIconBadgeNumber(1)).rejects.toBe(
      'setApplicationIconBadgeNumber is not supported in browser',
    );
    expect(await lastValueFrom(push.on('notification').pipe(toArray()))).toEqual([]);
  });
});

it.each([
  ["the shell's", { locale: 'de-AT' }, 'de-AT'],
  ["the web view's when the shell has none", { locale: '' }, 'pt-BR'],
  [
    "the web view's when the shell fails",
    {
      get locale(): string {
        throw new Error('gone');
      },
    },
    'pt-BR',
  ],
  ["the web view's in a browser", undefined, 'pt-BR'],
])('tells the locale: %s', async (_, shell, value) => {
  const globalization = start(shell).get(GlobalizationMock);

  expect(await globalization.getPreferredLanguage()).toEqual({ value });
  await expect(globalization.getFirstDayOfWeek()).rejects.toMatchObject({ code: 0, message: 'Not supported.' });
});

it('opens pages of sites in windows of the desktop shell, and leaves nobody waiting for one that failed', async () => {
  const opened: DesktopWindow[] = [];
  const invoke = async (_message: string, window: DesktopWindow): Promise<void> => {
    opened.push(window);
    if (!window.url) {
      throw new Error('There is no such page');
    }
  };
  const browser = start({ invoke, on: () => undefined }).get(InAppBrowserMock);
  vi.stubGlobal('screen', { availWidth: 1920, availHeight: 0 });

  browser.create('https://school.example.org/launch.php?service=app&passport=1', '_blank', {
    clearsessioncache: 'yes',
  });
  browser.create('https://school.example.org/launch.php?service=&passport=1', '_blank', 'hidden=yes,location=no');
  expect(opened).toMatchObject([
    { width: 1920, height: 600, state: 'normal', clearCookies: true, userAgent: expect.stringContaining('iPad') },
    { state: 'minimized', clearCookies: false, userAgent: undefined },
  ]);

  await firstValueFrom(browser.create('').on('exit'));
});
