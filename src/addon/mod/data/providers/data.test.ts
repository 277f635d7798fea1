// @vitest-environment jsdom
import type { Injector } from '@angular/core';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

import type { CoreCourseModuleRecord } from '@core/course/server';
import { CoreAppProvider } from '@providers/app';
import { CoreFileProvider } from '@providers/file';
import { CoreOfflineQueue } from '@providers/offline/queue';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { walkOffline } from '../../../../testing/offline-walk';
import { createSignedIn } from '../../../../testing/services';
import { AddonModDataModule } from '../data.module';
import practice from '../practice';
import type { AddonModDataEntriesQuery } from '../server';
import { AddonModDataProvider, NO_SEARCH } from './data';
import { type AddonModDataItem, AddonModDataOfflineProvider, type AddonModDataWork } from './offline';
import { AddonModDataPrefetchHandler } from './prefetch-handler';

/**
 * The site gives at most 50 entries for this, so a test that counts longer lists has to look at
 * total and not at the length of entries.
 */
const ALL: Omit<AddonModDataEntriesQuery, 'databaseid'> = {
  groupid: 0,
  search: '',
  advsearch: [],
  sort: '0',
  order: 'DESC',
  from: 0,
  count: 50,
};

/**
 * Shared by the tests and new for each of them. A test that stops it has to put a running one in
 * its place, since the teardown stops it once more.
 */
let site: PracticeSite;

beforeEach(async () => {
  site = await PracticeSite.start({ content: ['addon/mod/data'] });
});

afterEach(async () => {
  // The spy of giveAtOnce sits on the imported practice module, which outlives a single site.
  // Without this, the tests that follow would get short answers too.
  vi.restoreAllMocks();
  await site.stop();
});

/**
 * This is the live record of the practice site, not a copy: what a test changes in its data is
 * what the site serves from then on. A wrong name gives undefined, and the caller fails as it
 * takes the record apart.
 */
function place(name: string) {
  return site.world.getModules('data').find((module) => module.name === name)!;
}

function download(services: Injector, siteId: string): Promise<void> {
  const { id, instance, name, course } = place('Herbarium');
  const module = { id, instance, name, modname: 'data' } as CoreCourseModuleRecord;

  return services.get(AddonModDataPrefetchHandler).prefetch(module, course, true, undefined, siteId);
}

/**
 * Work for a new entry, so entryid is 0. Only the one control gets a value; a test can rely on
 * other fields being absent from values.
 */
function workFor(name: string, control: string, tree: string): AddonModDataWork {
  const { id: cmid, instance: databaseid } = place(name);

  return {
    databaseid,
    cmid,
    action: 'add',
    entryid: 0,
    groupid: 0,
    name,
    values: { [control]: tree },
    files: [],
  };
}

test('whatever goes wrong, the site ends with each entry as its writer wanted it last', async () => {
  const { data } = place('Two of your own first');
  const [{ id }] = data.fields;
  const control = `f_${id}`;
  // Emptied in place, because the site holds this same array. In the end it must contain nothing
  // but what the walk has sent.
  data.entries.length = 0;
  /** By the first text of each entry: its last one, or nothing once it was deleted. */
  const wanted = new Map<string, string | undefined>();
  // Items whose step is still running. Were one saved and removed at the same time, nobody could
  // say which came last, and wanted would hold a guess.
  const busy = new Set<string>();

  const left = await walkOffline({
    site,
    users: ['mina', 'omar'],
    steps: 300,
    features: [AddonModDataModule],
    act: async ({ services, username, siteId, random, pick, device }) => {
      const offline = services.get(AddonModDataOfflineProvider);
      const work = workFor('Two of your own first', control, '');
      // Nobody deletes what they are just changing.
      const idOf = (item: AddonModDataItem): string => `${siteId} ${device} ${item.localId}`;
      const items = (await offline.getItems(work.databaseid, siteId)).filter((item) => !busy.has(idOf(item)));
      const item = items.length && random() < 0.5 ? pick(items) : undefined;
      if (item) {
        busy.add(idOf(item));
      }
      // The name of the work carries the first text through later changes, so an entry is known
      // again whatever it says now. A new one is numbered by wanted.size, as in "mina 0 7".
      // Nothing is awaited before it is entered in the map, so two steps that overlap can't get
      // the same number.
      const first = item?.work.name ?? `${username} ${device} ${wanted.size}`;
      if (item && random() < 0.3) {
        const last = wanted.get(first);
        // The key stays with no value, so that wanted.size never falls and gives a number twice.
        // If remove answers that it did not take the item back, the text from before counts again.
        wanted.set(first, undefined);
        if (!(await offline.remove(item))) {
          wanted.set(first, last);
        }
      } else {
        const text = `${first} ${random()}`;
        wanted.set(first, text);
        // The localId ties the change to the item that was picked; without one, a new item is
        // made. Were a change kept as a second entry, both texts would turn up in the comparison
        // at the end.
        await offline.save({ ...work, name: first, values: { [control]: text } }, { localId: item?.localId }, siteId);
      }
      if (item) {
        busy.delete(idOf(item));
      }
    },
  });

  // Read from the site itself, not through a device. Both sides are sorted, as the order of
  // arrival is chance, and they are compared as lists, so an entry that was sent twice fails as
  // well as one that was lost.
  const texts = data.entries.map(({ contents }: any) => contents[id].content).sort();
  expect(left).toEqual([]);
  expect(texts).toEqual([...wanted.values()].filter(Boolean).sort());
});

test('a site gives and takes only what role, group, limit and hour allow', async () => {
  const see = async (user: string, name: string) =>
    await site.callAs(user, 'mod_data_get_entries', { ...ALL, databaseid: place(name).instance });
  const add = (user: string, name: string, tree: string) =>
    site.callAs(user, 'mod_data_add_entry', {
      databaseid: place(name).instance,
      groupid: 0,
      values: { [`f_${place(name).data.fields[0].id}`]: tree },
    });

  expect((await see('ada', 'Herbarium')).total).toBe(1000);
  // This looks at the first 50 entries only, as ALL asks for no more. The group of the last entry
  // stands for the one omar may see; his own entries may come from elsewhere.
  expect(
    (await see('omar', 'Herbarium')).entries.every(
      ({ groupid, userid }) =>
        groupid === place('Herbarium').data.entries.at(-1).groupid || userid === site.world.getUser('omar')!.id,
    ),
  ).toBe(true);
  expect((await see('mina', 'Herbarium')).total).toBeLessThan(500);

  const name = 'Two of your own first';
  const { access, entries } = await see('mina', name);
  // Mina has to add two before she sees others. After "One" and "Two" her total is 4, while lea
  // still gets 1: what one user adds opens nothing for another.
  expect([entries.length, access.entrieslefttoview]).toEqual([0, 2]);
  await add('mina', name, 'One');
  await add('mina', name, 'Two');
  expect((await see('mina', name)).total).toBe(4);
  expect((await see('lea', name)).total).toBe(1);

  await expect(add('mina', 'Closed last week', 'Late')).rejects.toThrow("can't add");
  await expect(add('mina', 'Opens tomorrow', 'Early')).rejects.toThrow("can't add");
  const [mine] = place('Closed last week').data.entries;
  await expect(site.callAs('mina', 'mod_data_delete_entry', { entryid: mine.id })).rejects.toThrow("can't change");

  const waits = place('Herbarium').data.entries.findLast(({ approved, groupid }: any) => !approved && groupid);
  // A function, since the same question is asked twice: once after the approval and once after the
  // deletion. A single promise would give the first answer again.
  const read = (): Promise<unknown> => site.callAs('lea', 'mod_data_get_entry', { entryid: waits.id, groupid: 0 });
  await expect(site.callAs('mina', 'mod_data_approve_entry', { entryid: waits.id, approve: true })).rejects.toThrow();
  await site.callAs('ada', 'mod_data_approve_entry', { entryid: waits.id, approve: true });
  await expect(read()).resolves.toMatchObject({ entry: { approved: true } });
  await site.callAs('ada', 'mod_data_delete_entry', { entryid: waits.id });
  await expect(read()).rejects.toThrow('no longer there');

  // A picture is as secret as its entry.
  const hidden = place('Herbarium').data.entries.find(({ approved }: any) => !approved);
  // The slash at the end matters: without it, entry 12 would also match the files of entry 123.
  const [path] = [...site.world.files.keys()].filter((file) => file.startsWith(`mod_data/${hidden.id}/`));
  const mayRead = (user: string) => site.mayRead(site.world.files.get(path)!, site.world.getUser(user));
  expect(['ada', 'mina'].map(mayRead)).toEqual([true, false]);
});

/** The site gives fewer entries at once than a download asks for. */
function giveAtOnce(most: number): void {
  // The real function is taken out before the spy replaces it; otherwise the mock would call
  // itself without end. Only count is lowered, so total still tells the reader that entries are
  // missing.
  const { mod_data_get_entries: give } = practice.functions!;
  vi.spyOn(practice.functions!, 'mod_data_get_entries').mockImplementation((query, context) =>
    give!({ ...query, count: Math.min(query.count, most) }, context),
  );
}

// A download asks for parts of 50, so 1000 entries take 20 calls. At 20 at once, a part needs 20,
// 20 and 10, which is 3 calls, and 20 parts need 60.
test.each([
  { atOnce: 50, calls: 20 },
  { atOnce: 20, calls: 60 },
])('a thousand entries are there without a connection, also where a site gives $atOnce at once', async (limit) => {
  const { services, siteId } = await createSignedIn(site, 'ada', [AddonModDataModule]);
  const sites = services.get(CoreSitesProvider);
  const databases = services.get(AddonModDataProvider);
  const { id, instance, data } = place('Herbarium');
  const { course } = site.world.getModule(id)!;
  const [group] = course.groups;
  Object.assign(data, { assessed: 1, scale: 5 });
  // Runs once with the site and once without, and both have to give the same. Pages 0, 1 and 19
  // start at entries 0, 25 and 475. The pages stored by the first run don't help the second: the
  // download forgets plain pages whose count is not 50, so they are cut from its parts.
  const walk = async () => {
    const pages = await Promise.all(
      [0, 1, 19].map((page) => databases.getEntries(instance, group.id, { ...NO_SEARCH, page }, siteId)),
    );
    const { id: entryId } = pages[1].entries[3];
    const { entry, previousid, nextid, ratinginfo } = await databases.getEntry(entryId, group.id, siteId);
    const rated = ratinginfo!.items.find((item) => item.id === entryId);

    return [
      pages.map(({ entries, total }) => [total, entries.map((shown) => shown.id)]),
      entry,
      rated,
      previousid,
      nextid,
    ];
  };
  const online = await walk();
  giveAtOnce(limit.atOnce);
  const before = site.calls.length;

  // Its files are downloaded as those of any other activity.
  data.entries.forEach(({ contents }: any) => Object.values<any>(contents).forEach((content) => delete content.files));
  await download(services, siteId);
  const calls = site.calls.slice(before);
  // The short prefix matches calls for single entries as well as for lists, so a download that
  // also fetched entries one by one would fail here.
  expect(calls.filter((call) => call.startsWith('mod_data_get_entr'))).toHaveLength(limit.calls);

  services.get(CoreAppProvider).isOnline = () => false;
  // The stored answers have to serve although they are out of date, for an invalid cache is what a
  // user without a connection may be left with.
  await (await sites.getSite(siteId)).invalidateWsCache();
  await site.stop();
  expect(await walk()).toEqual(online);
  await expect(
    databases.getEntries(instance, 0, { ...NO_SEARCH, text: 'oak', searching: true }, siteId),
    'nobody says "no match" who has not looked',
  ).rejects.toThrow();
  site = await PracticeSite.start();
});

test('an entry that was found by a search has its neighbours before the site has answered', async () => {
  const { services, siteId } = await createSignedIn(site, 'ada', [AddonModDataModule]);
  const databases = services.get(AddonModDataProvider);
  const { id, instance, course } = place('Herbarium');
  // Stores the list of databases. An entry that was found in a stored list takes its course and
  // cmid from there, and without them it is not shown.
  await databases.getDatabase(course, id, siteId);
  // Nothing was downloaded here, so the neighbours come from this list. It is recognised as
  // unsearched by total being equal to all.
  const { entries } = await databases.getEntries(instance, 0, NO_SEARCH, siteId);
  const search = { ...NO_SEARCH, text: 'oak', searching: true };
  // The second hit, so that at least one entry stands before it in the whole list too, and index -
  // 1 exists.
  const [, found] = (await databases.getEntries(instance, 0, search, siteId)).entries;

  site.faults.set('*', { kind: 'drop' });
  const { previousid, nextid } = await databases.getEntry(found.id, 0, siteId);
  const index = entries.findIndex((entry) => entry.id === found.id);
  expect([previousid, nextid]).toEqual([entries[index - 1].id, entries[index + 1].id]);
});

test('what the site has said since a download comes first, and the rest goes on from there', async () => {
  const { services, siteId } = await createSignedIn(site, 'ada', [AddonModDataModule]);
  const sites = services.get(CoreSitesProvider);
  const { instance, data } = place('Herbarium');
  data.entries.splice(0, data.entries.length - 60);
  // Goes straight to the site, past the provider. The device is not told, so its stored lists stay
  // as they were until it asks again.
  const add = () =>
    site.callAs('ada', 'mod_data_add_entry', {
      databaseid: instance,
      groupid: 0,
      values: { [`f_${data.fields[0].id}`]: 'Elm' },
    });
  const onNewer = vi.fn();
  const read = async (page: number) => {
    const { entries } = await services
      .get(AddonModDataProvider)
      .getEntries(instance, 0, { ...NO_SEARCH, page }, siteId, { onNewer });

    return entries.map((entry) => entry.id);
  };

  await download(services, siteId);
  const old = await read(0);
  await read(1);
  // Both pages must have come from the site before it gets new entries. An answer that is still
  // under way could already contain some of them.
  await vi.waitFor(() => expect(onNewer).toHaveBeenCalledTimes(2));
  for (let added = 0; added < 3; added++) {
    await add();
  }
  await (await sites.getSite(siteId)).invalidateWsCache();
  onNewer.mockClear();
  expect(await read(0)).toEqual(old);
  await vi.waitFor(() => expect(onNewer).toHaveBeenCalled());

  site.faults.set('*', { kind: 'drop' });
  const isOnline = vi.spyOn(services.get(CoreAppProvider), 'isOnline').mockReturnValue(false);
  const now = await read(0);
  // Page 0 now holds 3 new entries and the first 22 old ones. Page 1 has to go on with old entries
  // 22 to 24; the stored page 1 starts at 25 and would skip these three.
  expect(now.slice(3)).toEqual(old.slice(0, -3));
  expect((await read(1)).slice(0, 3), 'none is skipped').toEqual(old.slice(-3));

  // A later download is newer than the pages.
  isOnline.mockRestore();
  site.faults.clear();
  await add();
  // The download also forgets the stored page 0. If that stayed, it would still count as the last
  // word of the site, and the newest entry would be missing from the top.
  await download(services, siteId);
  site.faults.set('*', { kind: 'drop' });
  expect((await read(0)).slice(1)).toEqual(now.slice(0, -1));
  site.faults.clear();
});

test('a download that breaks off leaves the earlier one whole, with what the user has done meanwhile', async () => {
  const { services, siteId } = await createSignedIn(site, 'ada', [AddonModDataModule]);
  const sites = services.get(CoreSitesProvider);
  const databases = services.get(AddonModDataProvider);
  const { instance: databaseid, data } = place('Herbarium');
  data.entries.splice(0, data.entries.length - 60);
  data.entries.forEach(({ contents }: any) => Object.values<any>(contents).forEach((content) => delete content.files));
  // The 60 entries make parts of 50 and 10. At 20 at once the first part takes three calls, so the
  // second and third call below both fall inside it.
  giveAtOnce(20);
  await download(services, siteId);

  const values = { [`f_${data.fields[0].id}`]: 'Elm' };
  const account = await sites.getSite(siteId);
  // Taken before the spy is set, and called with apply below, since a method that was taken off
  // its object has lost its this.
  const { read } = account;
  let parts = 0;
  vi.spyOn(account, 'read').mockImplementation(async (...call) => {
    parts += call[0] === 'mod_data_get_entries' ? 1 : 0;
    if (parts === 2) {
      const { entry } = await site.callAs('ada', 'mod_data_add_entry', { databaseid, groupid: 0, values });
      // Puts the new entry into the stored part only, not into the answer the download is
      // building. The download therefore has to add its rows to what is stored, and not write its
      // own answer over it.
      await databases.entryAdded(entry, siteId);
    } else if (parts === 3) {
      // By now the stored first part has been replaced by a shorter one. The rows of the earlier
      // download have to be added again, or the entries after the break would be gone.
      site.faults.set('*', { kind: 'drop' });
    }

    return read.apply(account, call);
  });
  await expect(download(services, siteId)).rejects.toThrow();

  const pages = [0, 1, 2].map((page) => databases.getEntries(databaseid, 0, { ...NO_SEARCH, page }, siteId));
  const shown = (await Promise.all(pages)).flatMap(({ entries }) => entries.map((entry) => entry.id));
  // The site keeps the oldest first and lists show the newest first. The pages give 25, 25 and 11:
  // the 60 from before and the new one, none twice.
  expect(shown).toEqual(data.entries.map((entry: any) => entry.id).reverse());
});

test('an approval that was taken back stays so when the site has failed over an earlier change', async () => {
  const { id: cmid, instance: databaseid, data, name } = place('Herbarium');
  const entry = data.entries.find(({ approved }: any) => approved);
  const { services, siteId } = await createSignedIn(site, 'ada', [AddonModDataModule]);
  const queue = services.get(CoreOfflineQueue);
  const act = (action: AddonModDataWork['action'], values = {}) =>
    services
      .get(AddonModDataOfflineProvider)
      .keep({ databaseid, cmid, action, entryid: entry.id, groupid: entry.groupid ?? 0, name, values }, {}, siteId);

  site.faults.set('mod_data_update_entry', { kind: 'error', errorcode: 'dberror', message: 'Too many visitors' });
  await act('edit', { [`f_${data.fields[0].id}`]: 'Oak' });
  // Only the update fails, so this one could get through alone. As an edit by a teacher also
  // approves, the edit sent later would then undo it. It has to wait behind the edit.
  await act('disapprove');
  await queue.sendAll(siteId);
  site.faults.clear();
  await queue.sendAll(siteId);

  expect(entry).toMatchObject({ approved: false, contents: { [data.fields[0].id]: { content: 'Oak' } } });
});

test('a file arrives whose field was added while its form was open', async () => {
  const { data } = place('Herbarium');
  const { services, siteId } = await createSignedIn(site, 'ada', [AddonModDataModule]);
  const [name, drawing] = [data.fields[0], data.fields.at(-1)];
  const file = await services.get(CoreFileProvider).writeFile('tmp/leaf.jpg', 'leaf');

  // The values know only the first field, as in a form that was opened before the drawing field
  // existed. The file is then the only thing that names the new field.
  const work = workFor('Herbarium', `f_${name.id}`, 'Elm');
  const files = [{ ...file, field: `f_${drawing.id}` }];
  await services.get(AddonModDataOfflineProvider).save(work, { files }, siteId);

  expect(data.entries.at(-1).contents[drawing.id].files).toMatchObject([{ filename: 'leaf.jpg' }]);
});

test('whatever goes wrong, what was done last with an entry holds', async () => {
  const { id: cmid, instance: databaseid, data, name } = place('Herbarium');
  // The site's array is emptied in place and gets six entries back, few enough for the devices to
  // meet often. This second array keeps deleted ones too, so later steps still pick them and send
  // work that comes too late.
  const entries = data.entries.splice(0, Infinity).slice(0, 6);
  data.entries.push(...entries);
  const [{ id: field }] = data.fields;
  /** By entry: what each device was told last. */
  const told = new Map<number, { texts: string[]; approvals: boolean[]; isDeleted?: boolean }>();
  let number = 0;

  const left = await walkOffline({
    site,
    users: ['ada'],
    steps: 200,
    features: [AddonModDataModule],
    act: async ({ services, siteId, device, random, pick }) => {
      const { id: entryid, groupid = 0 } = pick<any>(entries);
      const own = told.get(entryid) ?? { texts: [], approvals: [] };
      told.set(entryid, own);
      // No text is used twice, so the content of an entry tells which change has won.
      const text = `Text ${++number}`;
      const action: AddonModDataWork['action'] =
        random() < 0.03 ? 'delete' : pick(['edit', 'approve', 'disapprove'] as const);
      if (action === 'delete') {
        own.isDeleted = true;
      } else if (action === 'edit') {
        // By device, so a later change replaces an earlier one from the same device. Between
        // devices no order is known, and the last word of either may hold.
        own.texts[device] = text;
        // What a teacher changes is approved with that.
        own.approvals[device] = true;
      } else {
        own.approvals[device] = action === 'approve';
      }
      const values: AddonModDataWork['values'] = action === 'edit' ? { [`f_${field}`]: text } : {};
      const work = { databaseid, cmid, action, entryid, groupid, name, values };
      await services.get(AddonModDataOfflineProvider).keep(work, {}, siteId);
    },
  });

  for (const [id, { texts, approvals, isDeleted }] of told) {
    const entry = data.entries.find((candidate: any) => candidate.id === id);
    // A deletion holds whatever other devices did with the entry, before or after it.
    expect(!entry, `entry ${id} is deleted`).toBe(!!isDeleted);
    if (entry && texts.length) {
      expect(texts).toContain(entry.contents[field].content);
    }
    if (entry && approvals.length) {
      expect(approvals).toContain(entry.approved);
    }
  }
  // Only what came too late for its entry.
  expect(left.filter(({ isRefused, work }) => !isRefused || !told.get(work.entryid)?.isDeleted)).toEqual([]);
});

test('a database opens that was added since the list of its course was stored', async () => {
  const { services, siteId } = await createSignedIn(site, 'mina', [AddonModDataModule]);
  const databases = services.get(AddonModDataProvider);
  const { id, course, data } = place('Herbarium');
  await databases.getDatabase(course, id, siteId);

  // The stored list of the course does not have this one. The data is cloned, so that the two
  // databases don't share their fields.
  const added = site.world.addModule(course, 1, {
    modname: 'data',
    name: 'Birds',
    data: structuredClone({ ...data, entries: [] }),
  });

  // With this, a stored list may be shown first and a newer one reported later. That is no help
  // for a database the stored list lacks: the call itself has to wait for the site.
  const preSets = { onNewer: () => undefined };
  await expect(databases.getDatabase(course, added.id, siteId, preSets)).resolves.toMatchObject({ name: 'Birds' });
});
