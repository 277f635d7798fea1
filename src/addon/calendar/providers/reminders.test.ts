import type { Injector } from '@angular/core';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';

import { CoreLoginHelperProvider } from '@core/login/providers/helper';
import { CoreAppProvider } from '@providers/app';
import { CoreCustomURLSchemesProvider } from '@providers/custom-url-schemes';
import { CoreFeaturesProvider } from '@providers/features';
import { CoreLocalNotificationsProvider, type CoreLocalNotificationRecord } from '@providers/local-notifications';
import { CoreOfflineQueue } from '@providers/offline/queue';
import { CoreOfflineStore } from '@providers/offline/store';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { createServices, useKeysAsTexts } from '../../../testing/services';
import { AddonCalendarModule } from '../calendar.module';
import { addEvent, calendarOf } from '../practice';
import type { AddonCalendarServerEvent } from '../server';
import { AddonCalendarProvider } from './calendar';
import { AddonCalendarReminders } from './reminders';

const HOUR = 3600;
const now = Math.floor(Date.now() / 1000);

let site: PracticeSite;
let services: Injector;
let reminders: AddonCalendarReminders;
/** What the device would show, by account and id. */
let device: Map<string, CoreLocalNotificationRecord>;

beforeAll(async () => {
  site = await PracticeSite.start({ content: [] });
});
afterAll(() => site.stop());

beforeEach(() => {
  device = new Map();
  services = createServices([
    {
      provide: CoreLocalNotificationsProvider,
      useValue: {
        isAvailable: () => true,
        schedule: async (record: CoreLocalNotificationRecord, _component: string, siteId: string) =>
          device.set(`${siteId} ${record.id}`, record),
        isScheduled: async (id: number, _component: string, siteId: string) => device.has(`${siteId} ${id}`),
        cancel: async (id: number, _component: string, siteId: string) => device.delete(`${siteId} ${id}`),
      },
    },
  ]);
  useKeysAsTexts(services);
  reminders = services.get(AddonCalendarReminders);
});

async function signIn(username: string): Promise<string> {
  const sites = services.get(CoreSitesProvider);
  const { siteUrl, token } = await sites.getUserToken(site.url, username, 'practice');

  return sites.newSite(siteUrl, token) as Promise<string>;
}

const makeEvent = (id: number, hours: number): AddonCalendarServerEvent =>
  ({ id, name: `Event ${id}`, timestart: now + hours * HOUR, timeduration: 0 }) as AddonCalendarServerEvent;
const shown = (): string[] =>
  [...device.values()].sort((a, b) => a.at - b.at).map(({ title, at }) => `${title} ${(at / 1000 - now) / HOUR}`);

test('a coming event gets its usual reminder once, which follows the event and the usual time', async () => {
  const siteId = await signIn('mina');
  await reminders.learn([makeEvent(1, 5), makeEvent(2, -5), makeEvent(3, 8)], siteId);
  expect(shown()).toEqual(['Event 1 4', 'Event 3 7']);

  // One that was over when it was first seen is put off.
  await reminders.learn([makeEvent(2, 7)], siteId);
  expect(shown()).toEqual(['Event 1 4', 'Event 2 6', 'Event 3 7']);
  await reminders.forget([2], siteId);

  const [reminder] = await reminders.getOf(3, siteId);
  await reminders.remove(reminder.id, siteId);
  await reminders.learn([makeEvent(1, 6), makeEvent(3, 9)], siteId);
  expect(shown()).toEqual(['Event 1 5']);

  await reminders.setDefaultTime(120, siteId);
  expect(shown()).toEqual(['Event 1 4']);
  await reminders.setDefaultTime(0, siteId);
  expect(shown()).toEqual([]);
  await reminders.setDefaultTime(60, siteId);
  await reminders.replaceId(1, 100, siteId);
  await reminders.learn([makeEvent(100, 6)], siteId);
  expect(shown()).toEqual(['Event 100 5']);
  // Somebody else deletes it, and thinks better of it.
  await reminders.learn([], siteId, [now, now + 10 * HOUR]);
  expect(shown()).toEqual([]);
  await reminders.learn([makeEvent(100, 6)], siteId, [now, now + 10 * HOUR]);
  expect(shown()).toEqual(['Event 100 5']);
  // A screen that was late has brought back the id that the event had before it was sent.
  await reminders.learn([makeEvent(-5, 6)], siteId);
  await reminders.learn([makeEvent(100, 6)], siteId, [now, now + 10 * HOUR]);
  expect(shown()).toEqual(['Event 100 5']);
  await reminders.forget([100], siteId);
  expect(shown()).toEqual([]);
});

test('reminders follow what others do, though nobody opens the calendar, and come back after a reload', async () => {
  const siteId = await signIn('mina');
  const follow = () => services.get(AddonCalendarProvider).followReminders([siteId]);
  const shownExam = () => shown().filter((text) => /^Exam \d/.test(text));
  const exam = addEvent(site.world, 'mina', { name: 'Exam', timestart: now + 40 * 24 * HOUR });
  await follow();
  await vi.waitFor(() => expect(shownExam()).toEqual([`Exam ${40 * 24 - 1}`]));

  exam.timestart += HOUR;
  await follow();
  await vi.waitFor(() => expect(shownExam()).toEqual([`Exam ${40 * 24}`]));
  device.clear();
  await follow();
  await vi.waitFor(() => expect(shownExam()).toEqual([`Exam ${40 * 24}`]));

  calendarOf(site.world).splice(calendarOf(site.world).indexOf(exam), 1);
  await follow();
  await vi.waitFor(() => expect(shownExam()).toEqual([]));
});

test('reminders follow at once what the user does without a connection and takes back, whatever page is open', async () => {
  const siteId = await signIn('omar');
  services.get(CoreFeaturesProvider).add([{ offline: AddonCalendarModule.offline }]);
  const calendar = services.get(AddonCalendarProvider);
  const shows = (expected: string[]) =>
    vi.waitFor(() => expect(shown().filter((text) => /^(Rehearsal|Party) /.test(text))).toEqual(expected));
  // Takes back what was done last, as the list of unsent work does.
  const discard = async () => {
    const items = await services.get(CoreOfflineStore).getAll(siteId);
    await services.get(CoreOfflineQueue).remove(items.at(-1)!);
  };
  const { id } = addEvent(site.world, 'omar', { name: 'Rehearsal', timestart: now + 5 * HOUR });
  await calendar.getEvents(now, now + 24 * HOUR, siteId);
  await shows(['Rehearsal 4']);
  services.get(CoreAppProvider).isOnline = () => false;

  await calendar.deleteEvent(id, false, siteId);
  await shows([]);
  await calendar.undeleteEvent(id, siteId);
  await shows(['Rehearsal 4']);

  const { data } = (await calendar.getWork(id, siteId, { lastKnown: true })).work;
  await calendar.submitEvent(id, { ...data, timestart: now + 2000 * HOUR }, siteId);
  await shows(['Rehearsal 1999']);
  await calendar.submitEvent(undefined, { ...data, name: 'Party', timestart: now + 9 * HOUR }, siteId);
  await shows(['Party 8', 'Rehearsal 1999']);
  await discard();
  await shows(['Rehearsal 1999']);
  await discard();
  await shows(['Rehearsal 4']);
  expect(await calendar.getEvent(id, siteId, { lastKnown: true })).toMatchObject({ timestart: now + 5 * HOUR });
});

test('what is taken back leaves the reminders of what others have made of the events meanwhile', async () => {
  const siteId = await signIn('omar');
  services.get(CoreFeaturesProvider).add([{ offline: AddonCalendarModule.offline }]);
  const calendar = services.get(AddonCalendarProvider);
  const isOnline = vi.spyOn(services.get(CoreAppProvider), 'isOnline');
  const read = (days: number) =>
    calendar.getEvents(now + days * 24 * HOUR, now + (days + 1) * 24 * HOUR, siteId, { getFromCache: false });
  const shows = (expected: string[]) =>
    vi.waitFor(() => expect(shown().filter((text) => /^(Moved|Gone|Mine)/.test(text))).toEqual(expected));
  const [moved, ...gone] = ['Moved', 'Gone 1', 'Gone 2'].map((name, index) =>
    addEvent(site.world, 'omar', { name, timestart: now + (5 + index) * HOUR }),
  );
  await read(0);
  await shows(['Moved 4', 'Gone 1 5', 'Gone 2 6']);

  isOnline.mockReturnValue(false);
  for (const { id } of [moved, gone[0]]) {
    const { data } = (await calendar.getWork(id, siteId, { lastKnown: true })).work;
    await calendar.submitEvent(id, { ...data, name: 'Mine' }, siteId);
  }
  await calendar.deleteEvent(gone[1].id, false, siteId);
  await shows(['Mine 4', 'Mine 5']);

  moved.timestart += 4 * HOUR;
  gone.forEach((event) => calendarOf(site.world).splice(calendarOf(site.world).indexOf(event), 1));
  isOnline.mockReturnValue(true);
  await read(0);
  // A month without the event says nothing about it.
  await read(100);
  isOnline.mockReturnValue(false);
  for (const item of await services.get(CoreOfflineStore).getAll(siteId)) {
    await services.get(CoreOfflineQueue).remove(item);
  }
  await shows(['Moved 8']);
});

test('of a thousand events in two accounts the device has the next sixty', async () => {
  const siteIds = [await signIn('mina'), await signIn('omar')];
  for (const [index, siteId] of siteIds.entries()) {
    const events = Array.from({ length: 500 }, (_, number) => makeEvent(number + 1, 1000 - 2 * number + index));
    await reminders.learn(events, siteId);
  }
  expect(device.size).toBe(60);
  expect(shown().map((text) => Number(text.split(' ')[2]))).toEqual(Array.from({ length: 60 }, (_, hour) => hour + 1));
});

test('what one site has sent silences no other account, and leaves it its share', async () => {
  vi.spyOn(console, 'warn').mockReturnValue();
  const [own, other] = [await signIn('mina'), await signIn('omar')];
  const strange = { ...makeEvent(1, 2), name: { toString: 0 } as never };
  await reminders.learn([strange, ...Array.from({ length: 200 }, (_, id) => makeEvent(id + 2, 3))], other);
  await reminders.learn([makeEvent(7, 500)], own);

  expect(device.size).toBe(60);
  expect(shown().at(-1)).toBe('Event 7 499');
});

test('a tap on a reminder opens the event in its account', async () => {
  let tap!: (tap: { siteId: string; data: object }) => void;
  const redirect = vi.fn();
  const module = createServices([
    {
      provide: CoreLocalNotificationsProvider,
      useValue: { registerTap: (_component: string, callback: typeof tap) => (tap = callback) },
    },
    { provide: CoreLoginHelperProvider, useValue: { redirect } },
    { provide: CoreCustomURLSchemesProvider, useValue: { applicationIsOpen: async () => undefined } },
  ]);
  module.get(CoreFeaturesProvider).add([{ start: AddonCalendarModule.start }]);
  tap({ siteId: 'other', data: { eventId: 7 } });
  await vi.waitFor(() => expect(redirect).toHaveBeenCalledWith('AddonCalendarIndexPage', { eventId: 7 }, 'other'));
});
