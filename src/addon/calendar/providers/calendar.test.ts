import type { Injector } from '@angular/core';
import dayjs from 'dayjs';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';

import { CoreAppProvider } from '@providers/app';
import { CoreFeaturesProvider } from '@providers/features';
import { CoreOfflineQueue } from '@providers/offline/queue';
import { CoreSitesProvider } from '@providers/sites';
import { CoreSyncProvider } from '@providers/sync';
import { PracticeSite } from '@site/server';

import { createServices, useKeysAsTexts } from '../../../testing/services';
import { AddonCalendarModule } from '../calendar.module';
import { type AddonCalendarEventRecord, newFilter } from '../classes/events';
import { toSubmitData } from '../classes/form';
import { weekRuleOf, weeksOf } from '../classes/month';
import type { AddonCalendarSubmitEventData } from '../server';
import { saveEvent } from '../testing/save-event';
import { AddonCalendarProvider } from './calendar';
import { AddonCalendarHelperProvider } from './helper';
import { AddonCalendarOfflineProvider } from './offline';
import { AddonCalendarReminders } from './reminders';
import { AddonCalendarSentEvents } from './sent-events';
import { AddonCalendarSyncProvider } from './sync';

let site: PracticeSite;
let services: Injector;
let calendar: AddonCalendarProvider;

beforeAll(async () => {
  vi.stubEnv('TZ', 'Europe/Berlin');
  site = await PracticeSite.start({ content: ['addon/calendar'] });
});
afterAll(() => site.stop());

beforeEach(async () => {
  site.faults.clear();
  site.calls.length = 0;
  await signIn('mina');
});

async function signIn(username: string): Promise<void> {
  services = createServices();
  useKeysAsTexts(services);
  services.get(CoreFeaturesProvider).add([AddonCalendarModule]);
  calendar = services.get(AddonCalendarProvider);
  const sites = services.get(CoreSitesProvider);
  const { siteUrl, token } = await sites.getUserToken(site.url, username, 'practice');
  await sites.newSite(siteUrl, token);
}

const at = (text: string): number => dayjs(text).unix();

function form(name: string, start: string, more: Partial<AddonCalendarSubmitEventData> = {}) {
  return {
    name,
    eventtype: 'user',
    timestart: at(start),
    description: { text: '', format: 1 },
    location: '',
    duration: 0,
    repeat: false,
    ...more,
  } as AddonCalendarSubmitEventData;
}

async function eventsIn(month: number): Promise<AddonCalendarEventRecord[]> {
  const start = dayjs(`2030-${month}-01`);

  return (await calendar.getEvents(start.unix(), start.add(1, 'month').unix())).events;
}

/** Days and times of the events with a name, in a month of 2030. */
async function timesIn(month: number, name: string): Promise<string[]> {
  return (await eventsIn(month))
    .filter((event) => event.name === name)
    .map(({ timestart }) => dayjs.unix(timestart).format('DD HH:mm'));
}

test('a moved event leaves its old month and stands in the new one, also without a connection', async () => {
  const { event, sent } = await saveEvent(services, undefined, form('Exam', '2030-05-31 23:30'));
  expect(sent).toBe(true);
  expect(await timesIn(5, 'Exam')).toEqual(['31 23:30']);
  expect(await timesIn(6, 'Exam')).toEqual([]);

  await saveEvent(services, event.id, form('Exam', '2030-06-01 00:00'));
  site.faults.set('core_calendar_get_month', { kind: 'lost' });
  expect(await timesIn(5, 'Exam')).toEqual([]);
  expect(await timesIn(6, 'Exam')).toEqual(['01 00:00']);
});

test('an event whose answer was lost is changed by its first id, and the site has it once', async () => {
  site.faults.set('core_calendar_save_event', { kind: 'lost' });
  const { event, sent } = await saveEvent(services, undefined, form('Trip', '2030-07-01 10:00'));
  expect(sent).toBe(false);
  expect(event.id).toBeLessThan(0);

  site.faults.clear();
  await saveEvent(services, event.id, form('Trip', '2030-07-02 10:00'));
  // The form was still open, and knows the event by its first id only.
  await saveEvent(services, event.id, form('Trip', '2030-07-03 10:00'));
  expect(await timesIn(7, 'Trip')).toEqual(['03 10:00']);
  const { events } = await site.callAs('mina', 'core_calendar_get_month', { year: 2030, month: 7 });
  expect(events.map(({ name }) => name)).toEqual(['Trip']);
});

test('a new series that is corrected after it was sent stands there once, and its events can be opened', async () => {
  const offline = services.get(AddonCalendarOfflineProvider);
  const { work } = await calendar.getWork(undefined, services.get(CoreSitesProvider).getCurrentSiteId());
  const write = (name: string) => ({ ...work, data: form(name, '2030-11-04 10:00', { repeat: true, repeats: 2 }) });
  const { localId } = await offline.keep(write('Cohir'));
  await services.get(CoreOfflineQueue).sendAll();
  const sent = (await eventsIn(11)).filter(({ name }) => name === 'Cohir');
  expect(sent).toHaveLength(2);

  services.get(CoreAppProvider).isOnline = () => false;
  await offline.save(write('Choir'), { localId });
  expect([await timesIn(11, 'Cohir'), await timesIn(11, 'Choir')]).toEqual([[], ['04 10:00', '11 10:00']]);
  expect(await calendar.getEvent(sent[1].id)).toMatchObject({ name: 'Choir', timestart: sent[1].timestart });
});

test('an event that is sent and corrected behind an old list is not taken for deleted', async () => {
  const offline = services.get(AddonCalendarOfflineProvider);
  const siteId = services.get(CoreSitesProvider).getCurrentSiteId();
  const { work } = await calendar.getWork(undefined, siteId);
  const write = (name: string) => ({ ...work, data: form(name, '2031-10-04 10:00') });
  const list = await calendar.readMonths(at('2031-10-01'), at('2031-10-31'), siteId);
  const { localId } = await offline.keep(write('Diner'));
  await services.get(CoreOfflineQueue).sendAll();
  const { id } = (await offline.answerTo(localId))!.events![0];

  services.get(CoreAppProvider).isOnline = () => false;
  await offline.save(write('Dinner'), { localId });
  // What the device remembers of all events may come later.
  await services.get(AddonCalendarReminders).forget([id], siteId);
  expect(await calendar.getEvent(id)).toMatchObject({ name: 'Dinner' });
  await calendar.joinEvents(list, await offline.getItems(), siteId);
  await calendar['remembering'];
  const event = await calendar.getEvent(id);
  expect(event).toMatchObject({ id, name: 'Dinner', canedit: true });
  expect(event.deleted).toBeFalsy();
});

test('a new event is deleted with its refused correction', async () => {
  const offline = services.get(AddonCalendarOfflineProvider);
  const { work } = await calendar.getWork(undefined, services.get(CoreSitesProvider).getCurrentSiteId());
  const { localId } = await offline.keep({ ...work, data: form('Sale', '2030-12-01 10:00') });
  await services.get(CoreOfflineQueue).sendAll();
  const [{ id }] = await eventsIn(12);
  const refused = { ...work, data: form('Sales', '2030-12-01 10:00', { repeat: true, repeats: 1000 }) };
  await expect(offline.save(refused, { localId })).rejects.toMatchObject({ errorcode: 'invalidrepeats' });

  site.calls.length = 0;
  await calendar.deleteEvent(id);
  await services.get(CoreOfflineQueue).sendAll();
  expect([await offline.getItems(), await eventsIn(12)]).toEqual([[], []]);
  expect(site.calls.filter((name) => name === 'core_calendar_delete_event')).toHaveLength(1);
});

test('who was correcting an event when the site got it finds the correction by both ids', async () => {
  const offline = services.get(AddonCalendarOfflineProvider);
  const siteId = services.get(CoreSitesProvider).getCurrentSiteId();
  const { work } = await calendar.getWork(undefined, siteId);
  const saved = { ...work, data: form('Tiro', '2030-02-04 10:00') };
  const { localId } = await offline.keep(saved);
  await offline.inForm(saved).write({ ...saved, data: { ...saved.data, name: 'Trio' } }, { localId });
  await services.get(CoreOfflineQueue).sendAll();
  const sent = (await eventsIn(2)).find(({ name }) => name === 'Tiro')!;

  expect(await calendar.getWork(sent.id, siteId)).toMatchObject({ localId });
  expect(await calendar.getWork(saved.eventid, siteId)).toMatchObject({
    localId,
    answer: { events: [{ id: sent.id }] },
  });
});

test.each([
  ['length', { duration: 2, timedurationminutes: 30 }, { timedurationminutes: 45 }, [2700]],
  ['number', { repeat: true, repeats: 2 }, { repeats: 3 }, [0, 0, 0]],
] as const)('a new event whose answer was lost can be given another %s', async (name, first, change, durations) => {
  site.faults.set('core_calendar_save_event', { kind: 'lost' });
  const { event } = await saveEvent(services, undefined, form(name, '2030-11-01 10:00', first));
  site.faults.clear();
  await saveEvent(services, event.id, form(name, '2030-11-01 10:00', { ...first, ...change }));
  const { events } = await site.callAs('mina', 'core_calendar_get_month', { year: 2030, month: 11 });
  const own = events.filter((other) => other.name === name);
  expect(own.map(({ timeduration }) => timeduration)).toEqual(durations);
});

test('a series keeps its time of day across summer time, and is changed and deleted as a whole', async () => {
  const series = form('Choir', '2030-03-18 18:00', { repeat: true, repeats: 4 });
  const { event } = await saveEvent(services, undefined, series);
  expect(await timesIn(3, 'Choir')).toEqual(['18 18:00', '25 18:00']);
  expect(await timesIn(4, 'Choir')).toEqual(['01 18:00', '08 18:00']);

  site.faults.set('core_calendar_save_event', { kind: 'lost' });
  const change = { repeatid: event.repeatid, repeateditall: 1 } as const;
  await saveEvent(services, event.id, form('Choir', '2030-03-19 19:30', change));
  const moved = ['02 19:30', '09 19:30'];
  expect(await timesIn(4, 'Choir')).toEqual(moved);
  site.faults.clear();
  await services.get(AddonCalendarSyncProvider).sync(event.id);
  expect(await timesIn(4, 'Choir')).toEqual(moved);

  // One of them is moved without a connection, and then, in the same form, all of them.
  site.faults.set('core_calendar_save_event', { kind: 'drop' });
  await saveEvent(services, event.id, form('Choir', '2030-03-20 19:30', { ...change, repeateditall: 0 }));
  await saveEvent(services, event.id, form('Choir', '2030-03-21 19:30', change));
  const shown = await timesIn(4, 'Choir');
  site.faults.clear();
  await services.get(AddonCalendarSyncProvider).sync(event.id);
  expect(shown).toEqual(['04 19:30', '11 19:30']);
  expect(await timesIn(4, 'Choir')).toEqual(shown);

  expect(await calendar.deleteEvent(event.id, true)).toBe(true);
  site.faults.set('core_calendar_get_month', { kind: 'lost' });
  expect([...(await timesIn(3, 'Choir')), ...(await timesIn(4, 'Choir'))]).toEqual([]);
});

test('an event that reaches the site in the moment in which it is deleted goes there too', async () => {
  site.faults.set('core_calendar_save_event', { kind: 'drop' });
  const { event } = await saveEvent(services, undefined, form('Swim', '2030-09-01 10:00'));
  site.faults.clear();
  vi.spyOn(services.get(AddonCalendarSentEvents), 'getRealId').mockImplementationOnce(async (id) => {
    await services.get(AddonCalendarSyncProvider).sync(id);

    return id;
  });
  await calendar.deleteEvent(event.id);
  const { events } = await site.callAs('mina', 'core_calendar_get_month', { year: 2030, month: 9 });
  expect(events).toEqual([]);
});

test('an event deleted without a connection can be restored, and a deletion is sent once', async () => {
  const { event } = await saveEvent(services, undefined, form('Party', '2030-08-05 20:00'));
  const app = services.get(CoreAppProvider);
  const marks = async (): Promise<unknown[]> => (await eventsIn(8)).map(({ name, deleted }) => [name, !!deleted]);
  await marks();

  app.isOnline = () => false;
  expect(await calendar.deleteEvent(event.id)).toBe(false);
  expect(await marks()).toEqual([['Party', true]]);
  expect(await calendar.undeleteEvent(event.id)).toBe(true);
  expect(await marks()).toEqual([['Party', false]]);
  await calendar.deleteEvent(event.id);

  app.isOnline = () => true;
  await services.get(AddonCalendarSyncProvider).sync(event.id);
  expect(await marks()).toEqual([]);
});

test.each(['Pacific/Kiritimati', 'Pacific/Pago_Pago', 'Europe/Berlin'])(
  'every view has an event on the same day in %s, and once however many months it touches',
  async (zone) => {
    vi.stubEnv('TZ', zone);
    try {
      await saveEvent(services, undefined, form(zone, '2030-10-31 23:30', { duration: 2, timedurationminutes: 2880 }));
      await calendar.invalidateEvents();
      expect(await timesIn(9, zone)).toEqual([]);
      expect(await timesIn(10, zone)).toEqual(['31 23:30']);
      expect(await timesIn(11, zone)).toEqual(['31 23:30']);
      const daysWith = async (year: number, month: number): Promise<number[]> =>
        weeksOf(year, month, await eventsIn(month), 'en', weekRuleOf('en'), dayjs())
          .flatMap(({ days }) => days)
          .filter(({ filteredEvents }) => filteredEvents.some(({ name }) => name === zone))
          .map(({ mday }) => mday);
      expect([await daysWith(2030, 10), await daysWith(2030, 11)]).toEqual([[31], [1, 2]]);
      const { events } = await calendar.getEvents(at('2030-10-01'), at('2030-12-01'));
      expect(events.filter(({ name }) => name === zone)).toHaveLength(1);
      const { id } = events.find(({ name }) => name === zone)!;
      await vi.waitFor(async () => expect(await calendar.getEventReminders(id)).toMatchObject([{ time: -1 }]));
    } finally {
      vi.stubEnv('TZ', 'Europe/Berlin');
    }
  },
);

test('events of the whole site belong to no course, and stand beside those of any', async () => {
  const from = dayjs().startOf('day');
  const { events } = await calendar.getEvents(from.unix(), from.add(7, 'day').unix());
  const { courseid } = events.find(({ name }) => name === 'Rehearsal')!;
  const filter = { ...newFilter(), filtered: true, courseId: String(courseid) };
  const openDay = services
    .get(AddonCalendarHelperProvider)
    .getFilteredEvents(events, filter)
    .find(({ name }) => name === 'Open day');
  expect(openDay).toMatchObject({ eventtype: 'site', contextLevel: 'system' });
  expect(openDay!.course).toBeUndefined();
});

test('an event waits while it is being edited, and others are sent', async () => {
  const app = services.get(CoreAppProvider);
  app.isOnline = () => false;
  const [edited, other] = [
    await saveEvent(services, undefined, form('Edited', '2030-12-01 10:00')),
    await saveEvent(services, undefined, form('Other', '2030-12-02 10:00')),
  ];
  app.isOnline = () => true;
  const block = services.get(CoreSyncProvider);
  block.blockOperation(AddonCalendarProvider.COMPONENT, edited.event.id);
  const result = await services.get(AddonCalendarSyncProvider).syncEvents();
  expect(result.events.map(({ name }) => name)).toEqual(['Other']);
  const namesOnSite = async (): Promise<string[]> =>
    (await site.callAs('mina', 'core_calendar_get_month', { year: 2030, month: 12 })).events.map(({ name }) => name);
  expect(await namesOnSite()).toEqual(['Other']);

  block.unblockOperation(AddonCalendarProvider.COMPONENT, edited.event.id);
  await services.get(AddonCalendarSyncProvider).syncEvents();
  // A row that was drawn before still has the first ids.
  const { work } = await calendar.getWork(other.event.id, services.get(CoreSitesProvider).getCurrentSiteId());
  expect(work.eventid).toBeGreaterThan(0);
  await saveEvent(services, other.event.id, form('Other one', '2030-12-02 10:00'));
  expect(await namesOnSite()).toEqual(['Edited', 'Other one']);
  // Discarded in a form that was opened before it was sent.
  await calendar.deleteEvent(edited.event.id, true);
  expect(await namesOnSite()).toEqual(['Other one']);
});

test('a series that was deleted without a connection can be restored from any of its events', async () => {
  await saveEvent(services, undefined, form('Yoga', '2031-03-03 18:00', { repeat: true, repeats: 2 }));
  const read = async () => (await calendar.getEvents(at('2031-03-01'), at('2031-04-01'))).events;
  const [first, second] = await read();
  services.get(CoreAppProvider).isOnline = () => false;
  await calendar.deleteEvent(first.id, true);
  expect((await read()).map(({ deleted }) => deleted)).toEqual([true, true]);
  expect(await calendar.undeleteEvent(second.id)).toBe(true);
  expect((await read()).map(({ deleted }) => !!deleted)).toEqual([false, false]);
});

test('a refused change goes with its event', async () => {
  const { event } = await saveEvent(services, undefined, form('Chess', '2031-04-01 18:00'));
  await expect(saveEvent(services, event.id, form(' ', '2031-04-02 18:00'))).rejects.toBeTruthy();
  const read = async () => (await calendar.getEvents(at('2031-04-01'), at('2031-05-01'))).events;
  expect(await read()).toMatchObject([{ id: event.id, refused: true }]);
  await calendar.deleteEvent(event.id);
  expect(await read()).toEqual([]);
});

test('what was written without a connection stands in a month that the device has never read', async () => {
  services.get(CoreAppProvider).isOnline = () => false;
  site.faults.set('core_calendar_get_month', { kind: 'lost' });
  await saveEvent(services, undefined, form('Picnic', '2031-06-15 12:00'));
  expect(await calendar.getEvents(at('2031-06-01'), at('2031-07-01'))).toMatchObject({
    events: [{ name: 'Picnic' }],
    isPartial: true,
  });
  await expect(calendar.getEvents(at('2031-07-01'), at('2031-08-01'))).rejects.toBeTruthy();
});

test('an event that was opened before its month gets its reminder', async () => {
  const { events } = await site.callAs('mina', 'core_calendar_save_event', {
    event: form('From a link', '2031-08-01 10:00'),
    timezone: 'UTC',
  });
  const { id } = await calendar.getEvent(events[0].id);
  expect(await calendar.getEventReminders(id)).toMatchObject([{ time: -1 }]);
});

test('an event that the site refuses stays in the calendar, marked, until its form is saved again', async () => {
  const refused = form('Too much', '2031-01-01 10:00', { repeat: true, repeats: 1000 });
  await expect(saveEvent(services, undefined, refused)).rejects.toMatchObject({ errorcode: 'invalidrepeats' });
  const read = async () => (await calendar.getEvents(at('2031-01-01'), at('2031-01-08'))).events;
  const events = await read();
  expect(events).toMatchObject([{ name: 'Too much', offline: true, refused: true }]);

  await saveEvent(services, events[0].id, form('Enough', '2031-01-01 10:00'));
  expect((await read()).map(({ name, offline }) => [name, !!offline])).toEqual([['Enough', false]]);
});

test('a program that submits an event hears whether the site has it, and keeps itself what is refused', async () => {
  expect(await calendar.submitEvent(undefined, form('Walk', '2033-01-01 10:00'))).toMatchObject({
    sent: true,
    event: { name: 'Walk' },
  });
  const refused = form('Walks', '2033-01-02 10:00', { repeat: true, repeats: 1000 });
  await expect(calendar.submitEvent(undefined, refused)).rejects.toMatchObject({ errorcode: 'invalidrepeats' });
  const { events } = await calendar.getEvents(at('2033-01-01'), at('2033-02-01'));
  expect(events.map(({ name }) => name)).toEqual(['Walk']);
});

test('users see and make the events that are theirs to see and make', async () => {
  const access = await Promise.all(
    ['mina', 'ada', 'admin'].map((name) => site.callAs(name, 'core_calendar_get_access', {})),
  );
  expect(access.map(({ types }) => types.length)).toEqual([1, 3, 5]);

  const [course] = access[1].courses;
  const rehearsal = form('Extra rehearsal', '2030-09-01 10:00', { eventtype: 'course', courseid: course.id });
  await expect(
    site.callAs('mina', 'core_calendar_save_event', { event: rehearsal, timezone: 'UTC' }),
  ).rejects.toMatchObject({ errorcode: 'nopermissions' });
  await site.callAs('ada', 'core_calendar_save_event', { event: rehearsal, timezone: 'UTC' });
  await calendar.invalidateEvents();
  expect(await timesIn(9, 'Extra rehearsal')).toEqual(['01 10:00']);
});

test('a corrected name leaves an event where somebody has moved it, and its writer hears of another hour', async () => {
  const { event } = await saveEvent(services, undefined, form('Rehersal', '2032-09-02 18:00'));
  const siteId = services.get(CoreSitesProvider).getCurrentSiteId();
  const { work } = await calendar.getWork(event.id, siteId);
  const moved = { ...toSubmitData(work.data), timestart: at('2032-09-02 19:00') };
  await site.callAs('mina', 'core_calendar_save_event', { eventid: event.id, event: moved, timezone: work.timezone });
  const offline = services.get(AddonCalendarOfflineProvider);
  const change = (data: Partial<AddonCalendarSubmitEventData>) =>
    offline.save({ ...work, data: { ...work.data, ...data } }, { base: { work } }, siteId);

  await change({ name: 'Rehearsal' });
  const read = () => site.callAs('mina', 'core_calendar_get_event', { eventid: event.id });
  expect(await read()).toMatchObject({ name: 'Rehearsal', timestart: moved.timestart });
  await expect(change({ name: 'Rehearsal', timestart: at('2032-09-02 20:00') })).rejects.toBeTruthy();
  expect((await offline.getForm(event.id, siteId))!.problem!.theirs).toEqual({ 'data.timestart': moved.timestart });
});
