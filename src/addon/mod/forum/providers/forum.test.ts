// @vitest-environment jsdom
import type { Injector } from '@angular/core';
import { afterEach, beforeEach, expect, test } from 'vitest';

import { CoreFeaturesProvider } from '@providers/features';
import { CoreOfflineQueue } from '@providers/offline/queue';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { createServices, useKeysAsTexts } from '../../../../testing/services';
import { AddonModForumModule } from '../forum.module';
import { AddonModForumProvider } from './forum';
import { AddonModForumHelperProvider } from './helper';
import { AddonModForumOfflineProvider, type AddonModForumReplyWork } from './offline';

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

async function openDiscussion(forumName: string, subject: string) {
  const { instance } = site.world.getModules('forum').find(({ name }) => name === forumName)!;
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

test.each(['drop', 'lost'] as const)(
  'a discussion for three groups stands there once for each when its connection breaks (%s)',
  async (kind) => {
    await signInAs('ada');
    const helper = services.get(AddonModForumHelperProvider);
    const { instance, course } = site.world.getModules('forum').find(({ name }) => name === 'Plans of the groups')!;
    const groupids = site.world.getCourse(course)!.groups.map(({ id }) => id);
    expect(groupids).toHaveLength(3);
    const discussion = {
      forumid: instance,
      timecreated: Date.now(),
      subject: 'Lab coats',
      message: '<p>Bring one.</p>',
      groupids,
      subscribe: true,
      pinned: false,
    };
    site.faults.set('mod_forum_save_discussions', { kind });
    expect(await helper.addNewDiscussion(discussion, [], siteId)).toBeUndefined();
    // The user opens it again and changes it.
    const changed = { ...discussion, message: '<p>Bring a white one.</p>' };
    await helper.addNewDiscussion(changed, [], siteId);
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
