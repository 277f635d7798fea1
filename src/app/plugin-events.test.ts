// @vitest-environment jsdom
import 'zone.js';
import { type Injector, NgZone } from '@angular/core';
import { InAppBrowser } from '@awesome-cordova-plugins/in-app-browser/ngx';
import { Subject } from 'rxjs';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';

import { CorePushNotificationsProvider } from '@core/pushnotifications/providers/pushnotifications';
import { Device, LocalNotifications, Network, Push, SQLite } from '@platform/plugins';
import { CoreAppProvider } from '@providers/app';
import { CoreEventsProvider } from '@providers/events';
import { CoreLocalNotificationsProvider } from '@providers/local-notifications';
import { CoreSiteBrowser } from '@providers/site-browser';
import { CoreSitesProvider } from '@providers/sites';

import { MemoryDatabases } from '../testing/memory-databases';
import { createServices } from '../testing/services';

/** What a plugin tells, from outside the framework's zone as on a device. */
let told: Subject<any>;
let services: Injector;
let wereInZone: boolean[];

function heard(): Promise<never> {
  wereInZone.push(NgZone.isInAngularZone());

  // What would follow is no matter of this test.
  return new Promise(() => undefined);
}

/** Each calls `heard` with the first that it does when the plugin tells something. */
const FOLLOWERS: Record<string, () => unknown> = {
  'the connection changes': () => services.get(CoreAppProvider).onlineChanges.subscribe(heard),
  'a window of the site is closed': async () =>
    (await services.get(CoreSiteBrowser).openInApp('https://school.example.org/')).on('exit').subscribe(heard),
  'a reminder is tapped': async () => {
    vi.spyOn(services.get(CoreAppProvider).getDB(), 'getAllRecords').mockImplementation(heard);
    services.get(CoreLocalNotificationsProvider);
    // The plugin is not there before.
    await new Promise((resolve) => setTimeout(resolve));
  },
  'a notification is pushed': () => {
    vi.spyOn(services.get(CoreSitesProvider), 'createSiteId').mockImplementation(heard);
    services.get(CorePushNotificationsProvider).watch();
    services.get(CoreEventsProvider).trigger(CoreEventsProvider.LOGIN, {}, 'a');
  },
};

beforeEach(() => {
  told = new Subject();
  wereInZone = [];
  window.cordova = { plugins: { notification: { local: {} } } };
  const plugin = {
    on: (event: string) => (event === 'error' ? new Subject() : told),
    fireQueuedEvents: async () => undefined,
    setApplicationIconBadgeNumber: async () => undefined,
  };
  services = createServices([
    { provide: NgZone, useValue: new NgZone({}) },
    { provide: InAppBrowser, useValue: { create: () => plugin } },
    { provide: LocalNotifications, useValue: plugin },
    { provide: Network, useValue: { onConnect: () => told, onDisconnect: () => new Subject() } },
    { provide: SQLite, useValue: new MemoryDatabases() },
    { provide: Device, useValue: {} },
    { provide: Push, useValue: { init: () => plugin } },
  ]);
});
afterEach(() => delete window.cordova);

it.each(Object.entries(FOLLOWERS))('screens follow when %s', async (_name, follow) => {
  await follow();
  told.next({ additionalData: {} });
  expect(wereInZone).toEqual([true]);
});
