import type { Injector } from '@angular/core';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';

import { CoreConfigConstants } from '@configconstants';
import { CoreCourseModule } from '@core/course/course.module';
import { CoreCourseProvider } from '@core/course/providers/course';
import { LocalNotificationsMock } from '@core/emulator/providers/local-notifications';
import { LegacyStores } from '@platform/legacy-stores';
import { WebDatabases } from '@platform/database/web-databases';
import { LocalNotifications } from '@platform/plugins';

import { MemoryDatabases } from '../testing/memory-databases';
import { createServices } from '../testing/services';
import { CoreAppProvider } from './app';
import { CoreConfigProvider } from './config';
import { CoreFeaturesProvider } from './features';
import { CoreFileProvider } from './file';
import { CoreFilepoolProvider } from './filepool';
import { CoreLocalNotificationsProvider } from './local-notifications';
import { CoreSitesProvider } from './sites';
import { CoreUpdateManagerProvider } from './update-manager';
import { CoreUpdatesProvider, VERSION_APPLIED } from './updates';

type Stores = Record<string, Record<string, Record<string, any>[]>>;

const info = (username: string, release = '3.9.2') => ({
  username,
  release,
  userid: 5,
  functions: [{ name: 'tool_mobile_get_config' }],
});

/** What the previous generation left for two accounts. */
const fixture = (applied = 2016): Stores => ({
  TarnelMobile: {
    config: [
      { name: VERSION_APPLIED, value: applied },
      { name: 'sound', value: true, $hash: 1 },
      { name: 'filter', value: { a: 1 } },
    ],
    current_site: [{ id: 1, siteid: 'a1' }],
    desktop_local_notifications: [
      { id: 4, title: 'Essay', text: 'Soon', at: 1000, data: { x: 1 }, triggered: false, color: 'red' },
    ],
    files_queue: [
      { siteId: 'a1', fileId: 'f', url: 'u', links: [{ component: 'c' }], isexternalfile: false, sortorder: 3 },
    ],
    sites: [
      {
        id: 'a1',
        siteurl: 'https://one.example',
        token: 'secret-token',
        infos: info('mina'),
        privatetoken: 'secret-private',
        config: { x: 1 },
        loggedout: false,
      },
      {
        id: 'b2',
        siteurl: 'https://two.example',
        token: 'other-token',
        infos: info('omar', '2.9'),
        privatetoken: '',
        loggedout: false,
      },
    ],
  },
  'Site-a1': {
    filepool: [{ fileId: 'f', url: 'u', path: 'p', downloaded: 7, stale: false, isexternalfile: true, gone: 'x' }],
    sync: Array.from({ length: 1200 }, (_, id) => ({ component: 'quiz', id: String(id), time: id, warnings: '[]' })),
    wscache: [
      { id: 'call', key: 'courses', data: { list: [1] }, expirationtime: 9 },
      { id: null, data: {} },
    ],
  },
  'Site-b2': { sync: [{ component: 'forum', id: '1', time: 5 }] },
});

describe('CoreUpdateManagerProvider', () => {
  let databases: MemoryDatabases;
  let services: Injector;
  let stores: Stores;
  /** Called for every portion that is read. */
  let onRead: (store: string, table: string) => Promise<void> | void;

  const start = async (): Promise<void> => {
    const legacy = {
      open: async (name: string) =>
        stores[name] && {
          read: async function* (table: string) {
            const records = stores[name][table] ?? [];
            for (let i = 0; i < records.length; i += 500) {
              await onRead(name, table);
              yield records.slice(i, i + 500);
            }
          },
          close: () => undefined,
        },
    };
    services = createServices([
      { provide: WebDatabases, useValue: databases },
      { provide: LegacyStores, useValue: legacy },
      { provide: LocalNotifications, useClass: LocalNotificationsMock },
    ]);
    services.get(LocalNotifications);
    const sites = services.get(CoreSitesProvider);
    vi.spyOn(sites, 'setSiteLoggedOut');
  };
  const load = () => services.get(CoreUpdateManagerProvider).load();
  const applied = () => services.get(CoreConfigProvider).get(VERSION_APPLIED, 0);
  const rows = (table: string) => services.get(CoreAppProvider).getDB().getAllRecords(table);

  beforeEach(async () => {
    databases = new MemoryDatabases();
    stores = {};
    onRead = () => undefined;
    vi.spyOn(console, 'error').mockImplementation(() => undefined);
    await start();
  });

  afterEach(() => {
    vi.restoreAllMocks();
    vi.unstubAllGlobals();
  });

  it('runs no step on a new installation', async () => {
    await load();
    expect(await applied()).toBe(CoreConfigConstants.versioncode);
    expect(services.get(CoreSitesProvider).setSiteLoggedOut).not.toHaveBeenCalled();
  });

  it('brings everything of the previous generation along', async () => {
    stores = fixture();
    await load();
    const sites = services.get(CoreSitesProvider);

    expect(await applied()).toBe(CoreConfigConstants.versioncode);
    expect(await services.get(CoreConfigProvider).get('sound')).toBe(1);
    expect(await services.get(CoreConfigProvider).get('filter')).toBe('{"a":1}');
    expect(await sites.getStoredCurrentSiteId()).toBe('a1');
    expect(await rows('desktop_local_notifications')).toEqual([
      { id: 4, title: 'Essay', text: 'Soon', at: 1000, data: '{"x":1}', triggered: 0 },
    ]);
    expect(await rows('filepool_files_queue')).toMatchObject([
      { fileId: 'f', links: '[{"component":"c"}]', isexternalfile: 0 },
    ]);

    const site = await sites.getSite('a1');
    expect([
      site.getURL(),
      site.getToken(),
      site.getPrivateToken(),
      site.getInfo()?.username,
      site.isLoggedOut(),
    ]).toEqual(['https://one.example', 'secret-token', 'secret-private', 'mina', false]);
    expect(JSON.stringify(await rows('sites'))).not.toContain('secret-');
    expect(await sites.createSiteId('http://one.example/', 'Mina'), 'a new login finds the account').toBe('a1');
    expect((await sites.getSite('b2')).isLoggedOut(), 'a server that is too old').toBe(true);

    const db = site.getDb();
    expect(await db.getAllRecords('filepool_files')).toMatchObject([
      { fileId: 'f', downloadTime: 7, stale: 0, isexternalfile: 1 },
    ]);
    expect(await db.countRecords('sync')).toBe(1200);
    expect(await db.getRecord('wscache', { id: 'call' })).toMatchObject({ data: '{"list":[1]}', expirationTime: 9 });
    expect(await (await sites.getSiteDb('b2')).countRecords('sync')).toBe(1);
  });

  it('still knows which courses are downloaded, and keeps answers that nothing can send any more, once', async () => {
    stores = fixture();
    const answer = { component: 'quiz', componentId: 7, componentAndAttempt: 'x', $hash: 1 };
    Object.assign(stores['Site-a1'], {
      course_status: [
        { id: 2, status: 'downloaded', previous: 'downloading', downloadtime: 5, previousdownloadtime: 4 },
      ],
      check_updates_times: [{ courseid: 2, time: 6 }],
      question_answers: [
        // More than one portion, and each knows other fields.
        ...Array.from({ length: 600 }, (_, order) => ({ ...answer, order, words: 'An essay' })),
        { ...answer, isLast: true, more: { a: 1 } },
      ],
    });
    const begin = () => {
      services.get(CoreFeaturesProvider).add([CoreCourseModule]);

      return services.get(CoreUpdatesProvider).load();
    };
    const killed = new Promise<void>((resolve) => {
      onRead = (name, table) => {
        const isHalf = table === 'question_answers' && ++portions > 1;

        return isHalf ? (resolve(), new Promise(() => undefined)) : undefined;
      };
    });
    let portions = 0;
    void begin();
    await killed;
    onRead = () => undefined;
    await start();
    await begin();

    expect(await services.get(CoreCourseProvider).getCourseStatus(2, 'a1')).toBe('downloaded');
    const db = await services.get(CoreSitesProvider).getSiteDb('a1');
    expect(await db.getAllRecords('check_updates_times')).toEqual([{ courseId: 2, time: 6 }]);
    const answers = await db.getAllRecords('question_answers');
    expect(answers).toHaveLength(601);
    expect(answers[0]).toEqual({
      component: 'quiz',
      componentid: 7,
      order: 0,
      words: 'An essay',
      isLast: null,
      more: null,
    });
    expect(answers[600]).toMatchObject({ isLast: 1, more: '{"a":1}' });
  });

  it('finds the files of the previous generation, whose ids were others, and does without missing ones', async () => {
    const url = 'https://one.example/pluginfile/5/notes.txt';
    stores = fixture(2012);
    stores['Site-a1']['filepool'] = ['notes', 'missing'].map((name) => ({
      fileId: `old-${name}`,
      url: url.replace('notes', name) + '?token=old',
      path: `sites/a1/filepool/${name}`,
    }));
    stores['Site-a1']['files_links'] = [{ fileId: 'old-notes', component: 'page', componentId: '3' }];
    stores['TarnelMobile']['files_queue'] = [{ siteId: 'a1', fileId: 'old-queued', url: `${url}.zip`, links: [] }];
    await services.get(CoreFileProvider).writeFile('sites/a1/filepool/notes', 'text');
    await load();

    expect(await applied()).toBe(CoreConfigConstants.versioncode);
    const pool = services.get(CoreFilepoolProvider);
    expect(await pool.getInternalUrlByUrl('a1', url)).toBe('sites/a1/filepool/notes.txt');
    expect(await pool.getFilesByComponent('a1', 'page', 3)).toMatchObject([{ url }]);
    expect(await pool.getFileStateByUrl('a1', `${url}.zip`)).toBe('downloading');
  });

  it('begins again after a start that was killed, and loses and doubles nothing', async () => {
    stores = fixture();
    let portions = 0;
    // The application's own store is there, one site's half of it, the other's not at all.
    const killed = new Promise<void>((resolve) => {
      onRead = (name, table) =>
        name.startsWith('Site-') && table === 'sync' && ++portions > 2
          ? (resolve(), new Promise(() => undefined))
          : undefined;
    });
    void load();
    await killed;
    await start();
    expect(await applied()).toBe(0);

    onRead = () => undefined;
    await start();
    // The user has removed an account of the copied store; it must not come back.
    await services.get(CoreAppProvider).getDB().deleteRecords('filepool_files_queue');
    await load();
    const sites = services.get(CoreSitesProvider);
    expect(await applied()).toBe(CoreConfigConstants.versioncode);
    expect(await (await sites.getSiteDb('a1')).countRecords('sync')).toBe(1200);
    expect(await (await sites.getSiteDb('b2')).countRecords('sync')).toBe(1);
    expect(await rows('filepool_files_queue')).toEqual([]);

    await start();
    stores = { TarnelMobile: { config: [{ name: 'sound', value: 'never read again' }] } };
    await load();
    expect(await services.get(CoreConfigProvider).get('sound')).toBe(1);
  });

  it('leaves nothing behind when the device is full', async () => {
    stores = fixture();
    onRead = (name, table) => {
      if (table === 'sync') {
        throw { errorcode: 'diskfull', message: 'full' };
      }
    };
    await expect(load()).rejects.toMatchObject({ errorcode: 'diskfull' });

    onRead = () => undefined;
    await start();
    await load();
    expect(await (await services.get(CoreSitesProvider).getSiteDb('a1')).countRecords('sync')).toBe(1200);
  });

  it('moves reminders once, also when another step fails beside it', async () => {
    vi.stubGlobal('Notification', class {});
    stores = fixture();
    const now = Math.floor(Date.now() / 1000);
    const reminders: { event: number; time: number; siteId: string }[] = [];
    const calendar = {
      defaultNotificationTime: 60,
      getAllEventsFromLocalDb: async (siteId: string) =>
        siteId === 'a1'
          ? [
              { id: 1, timestart: now - 50, notificationtime: 60 },
              { id: 2, timestart: now + 600, notificationtime: 30 },
              { id: 3, timestart: now + 7200, notificationtime: 30 },
              { id: 4, timestart: now + 7200, notificationtime: 0 },
            ]
          : [],
      getEventReminders: async (id: number) => reminders.filter(({ event }) => event === id),
      addEventReminder: async ({ id }: { id: number }, time: number, siteId: string) =>
        reminders.push({ event: id, time, siteId }),
    };
    const expected = [
      { event: 1, time: -1, siteId: 'a1' },
      { event: 3, time: now + 5400, siteId: 'a1' },
    ];

    services.get(CoreUpdateManagerProvider).registerCalendar(calendar);
    vi.mocked(services.get(CoreSitesProvider).setSiteLoggedOut).mockRejectedValueOnce(new Error('once'));
    await load();
    expect(await applied()).toBe(2016);
    expect(reminders).toEqual(expected);

    await start();
    services.get(CoreUpdateManagerProvider).registerCalendar(calendar);
    expect(services.get(CoreLocalNotificationsProvider).isAvailable()).toBe(true);
    await load();
    expect(await applied()).toBe(CoreConfigConstants.versioncode);
    expect(reminders).toEqual(expected);
  });
});
