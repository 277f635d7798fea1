// @vitest-environment jsdom
import type { Injector, StaticProvider, Type } from '@angular/core';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

import { AddonModAssignModule } from '@addon/mod/assign/assign.module';
import { AddonModAssignEditPage } from '@addon/mod/assign/pages/edit/edit';
import { AddonModAssignOfflineProvider } from '@addon/mod/assign/providers/offline';
import { AddonModForumModule } from '@addon/mod/forum/forum.module';
import { AddonModForumEditPostPage } from '@addon/mod/forum/pages/edit-post/edit-post';
import { AddonModWikiModule } from '@addon/mod/wiki/wiki.module';
import { AddonModWikiEditPage } from '@addon/mod/wiki/pages/edit/edit';
import { replaceAt, valueAt } from '@classes/versions';
import type { CoreForm } from '@components/form/core-form';
import { type CoreFeature, CoreFeaturesProvider } from '@providers/features';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreModalRef } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreOfflineQueue } from '@providers/offline/queue';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { createServices, inServices, useKeysAsTexts } from '../testing/services';

interface Case {
  content: string;
  feature: CoreFeature;
  page: Type<object>;
  /** Where the text stands in the work. */
  path: string;
  /** What the user changes, and how the same user changes it on another device. */
  prepare(site: PracticeSite): Promise<{ params: object; writeElsewhere(text: string): Promise<unknown> }>;
}

const CASES: Record<string, Case> = {
  'a submission': {
    content: 'addon/mod/assign',
    feature: AddonModAssignModule,
    page: AddonModAssignEditPage,
    path: 'typed.onlinetext_editor_text',
    prepare: async (site) => {
      const diary = site.world.getModules('assign').find(({ name }) => name === 'Reading diary')!;
      const edit = { assignid: diary.instance!, editid: 'computer', submit: true, acceptstatement: false };

      return {
        params: { moduleId: diary.id, courseId: diary.course },
        writeElsewhere: (onlinetext) =>
          site.callAs('mina', 'mod_assign_save_submission', {
            ...edit,
            timemodified: site.world.time,
            plugindata: { onlinetext },
          }),
      };
    },
  },
  'a forum post': {
    content: 'addon/mod/forum',
    feature: AddonModForumModule,
    page: AddonModForumEditPostPage,
    path: 'message',
    prepare: async (site) => {
      const { instance: forumid } = site.world.getModules('forum').find(({ name }) => name === 'Without end')!;
      const subject = 'Bubbles';
      const discussion = {
        forumid,
        subject,
        message: 'One',
        groupids: [0],
        itemid: 0,
        subscribe: false,
        pinned: false,
      };
      const { discussionids } = await site.callAs('mina', 'mod_forum_save_discussions', discussion);
      const { discussion: post } = await site.callAs('mina', 'mod_forum_get_discussion', {
        discussionid: discussionids[0],
      });

      return {
        params: { post, component: 'AddonModForum', forum: { id: forumid }, discussionId: discussionids[0] },
        writeElsewhere: (message) =>
          site.callAs('mina', 'mod_forum_update_post', { postid: post.id, subject, message, itemid: 0 }),
      };
    },
  },
  'a page of a wiki': {
    content: 'addon/mod/wiki',
    feature: AddonModWikiModule,
    page: AddonModWikiEditPage,
    path: 'content',
    prepare: async (site) => {
      const module = site.world.getModules('wiki').find(({ name }) => name === 'Handbook')!;
      const pageid = module.data.subwikis[0].pages[0].id;

      return {
        params: { module, courseId: module.course, wikiId: module.instance, userId: 0, groupId: 0, pageId: pageid },
        writeElsewhere: (content) => site.callAs('mina', 'mod_wiki_edit_page', { pageid, content }),
      };
    },
  },
};

let site: PracticeSite;

beforeEach(() => void vi.stubGlobal('matchMedia', () => ({ matches: false })));
afterEach(async () => {
  vi.useRealTimers();
  await site.stop();
});

async function signIn(feature: CoreFeature, params: object, ...providers: StaticProvider[]): Promise<Injector> {
  const services = createServices([
    { provide: CoreNavParams, useValue: new CoreNavParams(params as any) },
    { provide: CoreNavController, useValue: {} },
    ...providers,
  ]);
  useKeysAsTexts(services);
  services.get(CoreFeaturesProvider).add([feature]);
  const sites = services.get(CoreSitesProvider);
  await sites.newSite(site.url, (await sites.getUserToken(site.url, 'mina', 'practice')).token);

  return services;
}

test.each(Object.entries(CASES).flatMap(([name, it]) => [false, true].map((isBegun) => ({ name, isBegun, ...it }))))(
  'who has written on elsewhere finds the newest text in the open form of $name, begun here, too: $isBegun',
  async ({ isBegun, content, feature, page: Page, path, prepare }) => {
    site = await PracticeSite.start({ content: [content] });
    const { params, writeElsewhere } = await prepare(site);
    const services = await signIn(feature, params, { provide: CoreModalRef, useValue: {} });
    const page = inServices(services, () => new Page()) as { form: CoreForm<any>; ngOnInit?(): void };
    page.ngOnInit?.();
    const { form } = page;
    await form.beginWithOptions();
    await vi.waitFor(() => expect(form.isOpen).toBe(true));
    if (isBegun) {
      form.value = replaceAt(form.value, path, 'Here');
      form.noticeChanges();
      await vi.waitFor(() => expect(form['isDraftStored']).toBe(true));
    }

    await writeElsewhere('<p>At the computer</p>');
    // After a moment only, what was just read still counts.
    vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 5000 });
    document.dispatchEvent(new Event('visibilitychange'));
    await vi.waitFor(() =>
      expect(isBegun ? form.problem?.theirs?.[path] : valueAt(form.value, path)).toContain('At the computer'),
    );
    expect(form.isChanged).toBe(isBegun);
  },
);

test('a submission that waits is sent by another window or given up: its page closes', async () => {
  const { content, feature, prepare } = CASES['a submission'];
  site = await PracticeSite.start({ content: [content] });
  const services = await signIn(feature, (await prepare(site)).params);
  const page = inServices(services, () => new AddonModAssignEditPage());
  const close = vi.spyOn(page.form, 'close').mockReturnValue();
  const { instance: assignid, course: courseid } = site.world
    .getModules('assign')
    .find(({ name }) => name === 'Reading diary')!;
  const work = { assignid, courseid, timemodified: 0, submitted: true, accepted: false };
  const offline = services.get(AddonModAssignOfflineProvider);
  await offline.keep((await offline.describeSubmission(work, page.form.siteId, { onlinetext: 'Waits' })).work);
  page.ngOnInit();
  await vi.waitFor(() => expect(page.form.isWaiting).toBe(true));
  await services.get(CoreOfflineQueue).remove((await offline.getSubmission(assignid))!);
  await vi.waitFor(() => expect(close).toHaveBeenCalled());
});
