// @vitest-environment jsdom
import type { Injector } from '@angular/core';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

import { CoreCourseModulePrefetchDelegate } from '@core/course/providers/module-prefetch-delegate';
import type { CoreCourseModuleRecord } from '@core/course/server';
import { CoreAppProvider } from '@providers/app';
import { CoreFeaturesProvider } from '@providers/features';
import { CoreFilepoolProvider } from '@providers/filepool';
import { CoreListLoader } from '@providers/loader/list-loader';
import { CoreOfflineQueue } from '@providers/offline/queue';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { walkOffline } from '../../../../testing/offline-walk';
import { createServices, inServices, useKeysAsTexts } from '../../../../testing/services';
import { AddonModForumReplyForm } from '../classes/reply-form';
import { AddonModForumModule } from '../forum.module';
import { type PracticeDiscussion, addDiscussion, addPost } from '../practice/forums';
import type { AddonModForumDiscussionRecord } from '../server';
import { AddonModForumProvider } from './forum';
import {
  AddonModForumOfflineProvider,
  type AddonModForumReplyWork,
  AddonModForumViewsOfflineProvider,
  type AddonModForumWork,
} from './offline';
import { AddonModForumPrefetchHandler } from './prefetch-handler';

let site: PracticeSite;
let services: Injector;
let siteId: string;
let forums: AddonModForumProvider;
let offline: AddonModForumOfflineProvider;

beforeEach(async () => {
  site = await PracticeSite.start({ content: ['addon/mod/forum'] });
  services = createServices();
  useKeysAsTexts(services);
  services.get(CoreFeaturesProvider).add([AddonModForumModule]);
  await signInAs('mina');
  forums = services.get(AddonModForumProvider);
  offline = services.get(AddonModForumOfflineProvider);
});
afterEach(() => site.stop());

async function signInAs(username: string): Promise<void> {
  const sites = services.get(CoreSitesProvider);
  siteId = await sites.newSite(site.url, (await sites.getUserToken(site.url, username, 'practice')).token);
}

const findForum = (name: string) => site.world.getModules('forum').find((module) => module.name === name)!;

async function openDiscussion(forumName: string, subject: string) {
  const { instance } = findForum(forumName);
  const { discussions } = await forums.getDiscussions(instance, 1, 0, 100, siteId);
  const { discussion } = discussions.find((candidate) => candidate.subject === subject)!;

  return forums.getDiscussion(discussion, siteId);
}

const replyTo = ({ forum, discussion, id }: { forum: number; discussion: number; id: number }) =>
  ({
    kind: 'reply',
    forumid: forum,
    discussionid: discussion,
    parent: id,
    subject: 'Re',
    message: '<p>Salt</p>',
    isprivatereply: false,
  }) satisfies AddonModForumReplyWork;

const sendAll = () =>
  services
    .get(CoreOfflineQueue)
    .sendAll()
    .catch(() => undefined);

test.each(['drop', 'lost'] as const)('a reply stands there once when its connection breaks (%s)', async (kind) => {
  const { discussion, posts } = await openDiscussion('Questions about week 3', 'Why does salt draw water out?');
  site.faults.set('mod_forum_add_post', { kind });
  expect(await offline.save(replyTo(discussion), {}, siteId)).toBeUndefined();
  site.faults.clear();
  await sendAll();

  const after = await forums.getDiscussion(discussion.discussion, siteId);
  expect(after.posts).toHaveLength(posts.length + 1);
  expect(after.posts.at(-1)).toMatchObject({ parent: discussion.id, message: '<p>Salt</p>', postread: true });
  expect(await offline.getItems()).toEqual([]);
});

test.each(['reply', 'discussion'] as const)(
  'a new %s that its writer changes while its answer is lost replaces nothing that a teacher has written in it',
  async (kind) => {
    const { discussion } = await openDiscussion('Questions about week 3', 'Why does salt draw water out?');
    const content = { forumid: discussion.forum, subject: 'Mine', message: '<p>First</p>' };
    const work: AddonModForumWork =
      kind === 'reply'
        ? { ...replyTo(discussion), ...content }
        : { kind, ...content, timecreated: 1, groupids: [0], subscribe: true, pinned: false };
    const { discussions }: { discussions: PracticeDiscussion[] } = findForum('Questions about week 3').data;
    const find = () => discussions.flatMap(({ posts }) => posts).find(({ subject }) => subject.startsWith('Mine'))!;
    site.faults.set(kind === 'reply' ? 'mod_forum_add_post' : 'mod_forum_save_discussions', { kind: 'lost' });
    await offline.save(work, {}, siteId);
    site.faults.clear();
    const correction = { postid: find().id, subject: 'Mine', message: '<p>Ada</p>', itemid: 0 };
    await site.callAs('ada', 'mod_forum_update_post', correction);

    const [{ localId }] = await offline.getItems(discussion.forum, siteId);
    const change = { ...work, subject: 'Mine, too', message: '<p>Second</p>' };
    await expect(offline.save(change, { localId }, siteId)).rejects.toThrow('changed elsewhere');
    expect(find()).toMatchObject({ subject: 'Mine', message: '<p>Ada</p>' });
    const [{ problem }] = await offline.getItems(discussion.forum, siteId);
    expect(problem?.theirs).toEqual({ message: '<p>Ada</p>' });

    // Giving up one's own version deletes nothing of hers, also after another try without a connection.
    const queue = services.get(CoreOfflineQueue);
    const [item] = await offline.getItems(discussion.forum, siteId);
    site.faults.set('*', { kind: 'drop' });
    await queue.sendItem(item);
    site.faults.clear();
    expect(await offline.getItems(discussion.forum, siteId)).toMatchObject([{ isRefused: false, problem: undefined }]);
    await queue.remove(item);
    await sendAll();
    expect(find()).toMatchObject({ subject: 'Mine', message: '<p>Ada</p>' });
  },
);

test.each(['drop', 'lost'] as const)(
  'a discussion for three groups stands there once for each when its connection breaks (%s)',
  async (kind) => {
    await signInAs('ada');
    const { instance, course } = findForum('Plans of the groups');
    const groupids = site.world.getCourse(course)!.groups.map(({ id }) => id);
    expect(groupids).toHaveLength(3);
    const discussion = {
      kind: 'discussion' as const,
      forumid: instance,
      timecreated: Date.now(),
      subject: 'Lab coats',
      message: '<p>Bring one.</p>',
      groupids,
      subscribe: true,
      pinned: false,
    };
    site.faults.set('mod_forum_save_discussions', { kind });
    expect(await offline.save(discussion, {}, siteId)).toBeUndefined();
    // The user opens it again and changes it.
    const changed = { ...discussion, message: '<p>Bring a white one.</p>' };
    const [{ localId }] = await offline.getNewDiscussions(instance, siteId);
    await offline.save(changed, { localId }, siteId);
    site.faults.clear();
    await sendAll();

    const { discussions } = await forums.getDiscussions(instance, 1, 0, 100, siteId);
    const posted = discussions.filter(({ subject }) => subject === 'Lab coats');
    expect(posted.map(({ groupid }) => groupid).sort()).toEqual([...groupids].sort());
    expect(posted.map(({ message }) => message)).toEqual(Array(3).fill('<p>Bring a white one.</p>'));
    expect(await offline.getItems()).toEqual([]);
  },
);

test('what a locked discussion refuses stays on the device, with the reason', async () => {
  const { discussion } = await openDiscussion('Questions about week 3', 'Who has my apron?');
  await expect(offline.save(replyTo(discussion), {}, siteId)).rejects.toThrow('locked');

  const [item] = await offline.getReplies(discussion.forum, discussion.discussion, siteId);
  expect(item).toMatchObject({ isRefused: true, work: { message: '<p>Salt</p>' } });
  expect(item.problem?.message).toContain('locked');
});

test('what was read counts as read, also after a time without a connection', async () => {
  const whole = await openDiscussion('Questions about week 3', 'Why does salt draw water out?');
  expect(whole.discussion.numunread).toBe(3);
  site.faults.set('*', { kind: 'drop' });
  await forums.markAsRead(whole, siteId);
  site.faults.clear();
  await sendAll();

  const { discussion } = await openDiscussion('Questions about week 3', 'Why does salt draw water out?');
  expect(discussion.numunread).toBe(0);
});

test('a download reads 20 discussions at once, and the next one only what has changed', async () => {
  const { id, course, instance } = findForum('Questions about week 3');
  const module = { id, instance, modname: 'forum' } as CoreCourseModuleRecord;
  const download = async (): Promise<number> => {
    site.calls.length = 0;
    await services.get(AddonModForumPrefetchHandler).prefetch(module, course, true, undefined, siteId);

    return site.calls.filter((name) => name === 'mod_forum_get_posts').length;
  };
  const { discussions } = await forums.getDiscussions(instance, 1, 0, 100, siteId);
  expect(await download()).toBe(Math.ceil(discussions.length / 20));
  expect(site.calls.filter((name) => name === 'mod_forum_get_discussions')).toHaveLength(1);
  expect(await download()).toBe(0);

  const { id: parent, discussion } = discussions.at(-1)!;
  const text = { subject: 'Re', message: '<p>Late</p>', itemid: 0 };
  await site.callAs('omar', 'mod_forum_add_post', { ...text, parent, isprivatereply: false });
  const read = vi.spyOn(forums, 'downloadDiscussions');
  expect(await download()).toBe(1);
  expect(read).toHaveBeenCalledExactlyOnceWith([discussion], siteId);

  // So is what has changed around the posts.
  const { data } = findForum('Questions about week 3');
  const salt = data.discussions.find(({ posts }: PracticeDiscussion) => posts[0].subject.startsWith('Why does salt'));
  const place = { contextlevel: 'module', instanceid: id, component: 'mod_forum', area: 'post' };
  await site.callAs('ada', 'mod_forum_set_discussion_state', { discussionid: salt.id, locked: true });
  await site.callAs('ada', 'core_rating_rate_item', { ...place, itemid: salt.posts[0].id, rating: 3 });
  expect(await download()).toBe(1);

  // Who has scrolled on sees what the site has, and not for a moment what was downloaded before.
  await site.callAs('ada', 'mod_forum_set_discussion_state', { discussionid: salt.id, locked: false });
  const shown = await forums.getDiscussions(instance, 1, 0, 40, siteId, { onNewer: () => undefined });
  expect(shown.discussions.find((one) => one.discussion === salt.id)).toMatchObject({ locked: false });
  await site.callAs('ada', 'mod_forum_set_discussion_state', { discussionid: salt.id, locked: true });

  // All of it is there without a connection, in every order.
  site.faults.set('*', { kind: 'drop' });
  expect((await forums.getDiscussion(discussion, siteId)).posts.at(-1)?.message).toBe('<p>Late</p>');
  expect(await forums.getDiscussion(salt.id, siteId)).toMatchObject({
    discussion: { locked: true },
    ratinginfo: { items: expect.arrayContaining([expect.objectContaining({ aggregatestr: 'Excellent' })]) },
  });
  const { discussions: sorted } = await forums.getDiscussions(instance, 5, 0, 3, siteId);
  expect(sorted.map(({ subject }) => subject)).toEqual([
    'Pictures from Tuesday',
    'Why does salt draw water out?',
    expect.any(String),
  ]);
});

test('a download has all discussions, though the site gives only some of them at once', async () => {
  const { id, course, instance, data } = findForum('Questions about week 3');
  const user = site.world.getUser('omar')!.id;
  const add = (number: number) =>
    addDiscussion(
      data,
      { user, parent: 0, subject: `${number}`, message: 'Salt', created: site.world.time + number },
      site.world,
    );
  for (let number = 0; number < 230; number++) {
    add(number);
  }
  const module = { id, instance, modname: 'forum' } as CoreCourseModuleRecord;
  await services.get(AddonModForumPrefetchHandler).prefetch(module, course, true, undefined, siteId);
  const readAll = async (order: number) => {
    const seen: number[] = [];
    for (let from = 0, canloadmore = true; canloadmore; from += 20) {
      const part = await forums.getDiscussions(instance, order, from, 20, siteId);
      seen.push(...part.discussions.map(({ discussion }) => discussion));
      ({ canloadmore } = part);
    }

    return seen;
  };
  const isOnline = vi.spyOn(services.get(CoreAppProvider), 'isOnline').mockReturnValue(false);
  site.faults.set('*', { kind: 'drop' });
  expect(new Set(await readAll(1)).size).toBe(data.discussions.length);

  // The first pages are newer than the others.
  site.faults.clear();
  isOnline.mockRestore();
  await Promise.all([1, 2].map(readAll));
  data.discussions.splice(-5, 1);
  const [oldest]: PracticeDiscussion[] = data.discussions;
  addPost(oldest, { user, parent: oldest.posts[0].id, subject: 'Re', message: 'Late' }, site.world);
  for (let number = 230; number < 240; number++) {
    add(number);
  }
  await (await services.get(CoreSitesProvider).getSite(siteId)).invalidateWsCache();
  await Promise.all([1, 2].map((order) => forums.getDiscussions(instance, order, 0, 20, siteId)));
  vi.spyOn(services.get(CoreAppProvider), 'isOnline').mockReturnValue(false);
  site.faults.set('*', { kind: 'drop' });
  const ids = data.discussions.map((discussion: PracticeDiscussion) => discussion.id);
  expect((await readAll(1)).sort(), 'the deleted one is gone').toEqual([...ids].sort());
  expect(await readAll(2), 'the one with a late reply is there').toContain(oldest.id);
  expect(await readAll(3), 'the newest is there in an order that was never chosen').toContain(
    data.discussions.at(-1).id,
  );
});

test('a list that was scrolled far is there without a connection as it was last seen, and in one piece', async () => {
  const { id: cmid, instance, data } = findForum('Without end');
  const user = site.world.getUser('omar')!.id;
  const changeList = (added: number, deleted: number) => {
    data.discussions.splice(-9, deleted);
    for (let number = 0; number < added; number++) {
      site.world.pass(1);
      const post = { user, parent: 0, subject: 'Salt', message: 'Salt', created: site.world.time };
      addDiscussion(data, post, site.world);
    }
  };
  const openList = async () => {
    const list = inServices(
      services,
      () =>
        new CoreListLoader<AddonModForumDiscussionRecord>({
          fetch: async ({ siteId: account, preSets, from, count }) => {
            const part = await forums.getDiscussions(instance, 1, from, count, account, preSets);

            return { items: part.discussions, canLoadMore: part.canloadmore };
          },
          invalidate: (account) => forums.invalidateForum(cmid, account),
          id: ({ discussion }) => discussion,
          pageSize: 20,
          errorMessage: 'failed',
        }),
    );
    await list.load();

    return list;
  };
  const idsOf = ({ items }: { items: AddonModForumDiscussionRecord[] }) => items.map(({ discussion }) => discussion);
  const readStored = async () => {
    const isOnline = vi.spyOn(services.get(CoreAppProvider), 'isOnline').mockReturnValue(false);
    site.faults.set('*', { kind: 'drop' });
    const list = await openList();
    for (let page = 0; page < 9 && list.canLoadMore; page++) {
      await list.loadMore();
    }
    isOnline.mockRestore();
    site.faults.clear();

    return idsOf(list);
  };
  const untilStored = (newest: number) =>
    vi.waitFor(async () => {
      const { discussions } = await forums.getDiscussions(instance, 1, 0, 20, siteId, { lastKnown: true });
      expect(discussions.map(({ discussion }) => discussion)).toContain(newest);
    });

  // The site gives 100 at once.
  changeList(200, 0);
  const list = await openList();
  for (let page = 0; page < 7; page++) {
    await list.loadMore();
  }
  changeList(5, 2);
  await list.reload(true);
  await untilStored(data.discussions.at(-1).id);
  const seen = idsOf(list);
  expect(seen.length).toBeGreaterThan(120);
  // The last part may have brought more than was shown.
  expect((await readStored()).slice(0, seen.length)).toEqual(seen);

  // The next time only its first page was seen.
  changeList(5, 2);
  await forums.invalidateForum(cmid, siteId);
  await openList();
  await untilStored(data.discussions.at(-1).id);
  const left = data.discussions.map(({ id }: PracticeDiscussion) => id);
  const added = left.slice(-5).reverse();
  const expected = [...added, ...seen.filter((id) => left.includes(id))];
  expect((await readStored()).slice(0, expected.length)).toEqual(expected);
});

test('a riddle shows the answers of others after the own one, and the next riddle in its time', async () => {
  const { instance } = findForum('Riddles');
  const titles = async () =>
    (await forums.getDiscussions(instance, 1, 0, 9, siteId)).discussions.map((one) => one.subject);
  expect(await titles()).toEqual(['Why does milk boil over?']);
  const [{ discussion, id }] = (await forums.getDiscussions(instance, 1, 0, 9, siteId)).discussions;
  expect((await forums.getDiscussion(discussion, siteId)).posts).toEqual([]);

  const work = { forumid: instance, discussionid: discussion, parent: id!, subject: 'Re', message: 'Foam' };
  await offline.save({ ...work, kind: 'reply', isprivatereply: false }, {}, siteId);
  expect((await forums.getDiscussion(discussion, siteId)).posts.map(({ message }) => message)).toEqual([
    '<p>It has a skin.</p>',
    'Foam',
  ]);
  site.world.pass(2 * 86400);
  await forums.invalidateDiscussion(instance, discussion, siteId);
  expect(await titles()).toContain('What makes bread rise?');
});

test('a download brings the files that were deleted on the device', async () => {
  const { id, course, instance, data } = findForum('Questions about week 3');
  site.world.addFile('potato.txt', 'Soft', 'text/plain');
  data.discussions[0].posts[0].files = [{ filename: 'potato.txt', fileurl: site.fileUrl('potato.txt') }];
  const module = { id, instance, modname: 'forum' } as CoreCourseModuleRecord;
  const files = services.get(CoreFilepoolProvider);
  const download = async (): Promise<number> => {
    await services.get(AddonModForumPrefetchHandler).prefetch(module, course, true, undefined, siteId);

    return (await files.getFilesByComponent(siteId, AddonModForumProvider.COMPONENT, id)).length;
  };
  expect(await download()).toBe(1);
  await services.get(CoreCourseModulePrefetchDelegate).removeModuleFiles(module, course, siteId);
  expect(await download()).toBe(1);
});

test('the practice site lets only those who may post, change, delete, lock, pin and read private replies', async () => {
  const { discussion, posts } = await openDiscussion('Questions about week 3', 'Why does salt draw water out?');
  const { discussion: discussionid, id: parent } = discussion;
  const text = { subject: 'Re', message: '<p>Mine</p>', itemid: 0 };
  const isPrivate = (user: string) =>
    site
      .callAs(user, 'mod_forum_get_discussion', { discussionid })
      .then((whole) => whole.posts.some(({ isprivatereply }) => isprivatereply));
  expect(await Promise.all(['mina', 'ada', 'omar', 'lea'].map(isPrivate))).toEqual([true, true, false, false]);

  const groups = findForum('Plans of the groups');
  const [, sugar] = site.world.getCourse(groups.course)!.groups;
  const start = { ...text, subscribe: false, pinned: false };
  const refused = [
    site.callAs('omar', 'mod_forum_update_post', { ...text, postid: posts[0].id! }),
    site.callAs('omar', 'mod_forum_delete_post', { postid: posts[0].id! }),
    site.callAs('omar', 'mod_forum_add_post', { ...text, parent, isprivatereply: true }),
    site.callAs('omar', 'mod_forum_set_discussion_state', { discussionid, locked: true }),
    site.callAs('omar', 'mod_forum_set_discussion_state', { discussionid, pinned: true }),
    site.callAs('lea', 'mod_forum_save_discussions', { ...start, forumid: groups.instance, groupids: [sugar.id] }),
    site.callAs('mina', 'mod_forum_save_discussions', { ...start, forumid: groups.instance, groupids: [-1] }),
    site.callAs('mina', 'mod_forum_save_discussions', {
      ...start,
      forumid: findForum('Ideas for the report').instance,
      groupids: [0],
    }),
  ];
  const outcomes = await Promise.allSettled(refused);
  expect(outcomes.map(({ status }) => status)).toEqual(refused.map(() => 'rejected'));
});

test('whatever goes wrong, replies stand there once, and discussions once for each group', async () => {
  const { instance: forumid, course, data } = findForum('Plans of the groups');
  const [{ id: discussionid, posts }] = data.discussions;
  const groups = site.world.getCourse(course)!.groups.map(({ id }) => id);
  const before = data.discussions.length;
  /** By every message that was written: what its writer wanted last, and where. */
  const written = new Map<string, { message: string; places: number[]; isBusy?: boolean }>();

  const left = await walkOffline({
    site,
    users: ['ada'],
    steps: 400,
    features: [AddonModForumModule],
    act: async ({ services, siteId, random, pick }) => {
      const offline = services.get(AddonModForumOfflineProvider);
      const item = random() < 0.6 ? pick(await offline.getItems(forumid, siteId)) : undefined;
      const own = written.get(item?.work.message ?? '');
      const message = `<p>${written.size + 1}</p>`;
      const groupids = groups.filter((_, index) => !index || random() < 0.5);
      if (own?.isBusy) {
        return;
      }
      if (!item || !own) {
        const isReply = random() < 0.5;
        written.set(message, { message, places: isReply ? [discussionid] : groupids });
        const work: AddonModForumWork = isReply
          ? { ...replyTo({ forum: forumid, discussion: discussionid, id: posts[0].id }), message }
          : {
              kind: 'discussion',
              forumid,
              subject: 'New',
              message,
              timecreated: written.size,
              groupids,
              subscribe: true,
              pinned: false,
            };
        await offline.keep(work, {}, siteId).catch(() => written.delete(message));

        return;
      }

      const { message: oldMessage, places: oldPlaces } = own;
      own.isBusy = true;
      if (random() < 0.3) {
        own.message = '';
        own.message = (await offline.remove(item)) ? '' : oldMessage;
      } else {
        const isReply = item.work.kind === 'reply';
        Object.assign(own, { message, places: isReply ? oldPlaces : groupids });
        written.set(message, own);
        const work = { ...item.work, message, ...(!isReply && { groupids }) } as AddonModForumWork;
        await offline
          .save(work, { localId: item.localId }, siteId)
          .catch(() => Object.assign(own, { message: oldMessage, places: oldPlaces }));
      }
      own.isBusy = false;
    },
  });

  expect(left).toEqual([]);
  const [first, ...others]: PracticeDiscussion[] = data.discussions;
  const found = [
    ...first.posts.slice(1).map((post) => [post.message, discussionid]),
    ...others.slice(before - 1).map(({ group, posts: [{ message }] }) => [message, group]),
  ];
  const wanted = [...new Set(written.values())]
    .filter(({ message }) => message)
    .flatMap(({ message, places }) => places.map((place) => [message, place]));
  expect(found.length).toBeGreaterThan(50);
  expect(found.map(String).sort()).toEqual(wanted.map(String).sort());
});

test('whatever goes wrong, the site knows how far each user has read', async () => {
  const { instance: forumid, data } = findForum('Questions about week 3');
  const discussions: PracticeDiscussion[] = data.discussions;
  discussions.forEach(({ posts }) => posts.forEach(({ readBy }) => readBy.clear()));
  const told = new Map<string, number[]>();
  const left = await walkOffline({
    site,
    users: ['mina', 'omar'],
    steps: 200,
    features: [AddonModForumModule],
    act: async ({ services: device, siteId: account, username, pick }) => {
      const { id: discussionid, posts } = pick(discussions);
      const { id: lastpostid } = pick(posts);
      const key = `${username} ${discussionid}`;
      told.set(key, [...(told.get(key) ?? []), lastpostid]);
      await device.get(AddonModForumViewsOfflineProvider).keep({ forumid, discussionid, lastpostid }, {}, account);
    },
  });

  expect(left).toEqual([]);
  for (const [key, ids] of told) {
    const [username, id] = key.split(' ');
    const { posts } = discussions.find((discussion) => discussion.id === Number(id))!;
    const read = posts.filter(({ readBy }) => readBy.has(site.world.getUser(username)!.id));
    expect(ids, key).toContain(Math.max(...read.map((post) => post.id)));
  }
});

test('whoever answers the next post while a reply is still being stored keeps the new form', async () => {
  vi.stubGlobal('matchMedia', () => ({ matches: false }));
  const { discussion, posts } = await openDiscussion('Questions about week 3', 'Why does salt draw water out?');
  const reply = inServices(services, () => new AddonModForumReplyForm(() => undefined));
  await reply.open(discussion.id, { ...replyTo(discussion), message: '' });
  reply.form.value.message = 'Pepper';
  const saving = reply.form.save();
  await reply.open(posts[0].id, replyTo({ ...discussion, id: posts[0].id }));
  expect(await saving).toBe(true);
  expect(reply.place).toBe(posts[0].id);
  expect(reply.form.isOpen).toBe(true);
});
