// @vitest-environment jsdom
import type { Injector, Type } from '@angular/core';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';

import { AddonCalendarModule } from '@addon/calendar/calendar.module';
import { AddonCalendarEditEventPage } from '@addon/calendar/pages/edit-event/edit-event';
import { calendarOf } from '@addon/calendar/practice';
import { AddonModForumReplyForm } from '@addon/mod/forum/classes/reply-form';
import { AddonModForumModule } from '@addon/mod/forum/forum.module';
import { AddonModForumEditPostPage } from '@addon/mod/forum/pages/edit-post/edit-post';
import { AddonModForumOfflineProvider, type AddonModForumReplyWork } from '@addon/mod/forum/providers/offline';
import { AddonNotesModule } from '@addon/notes/notes.module';
import { AddonNotesAddPage } from '@addon/notes/pages/add/add';
import type { CoreForm } from '@components/form/core-form';
import { CoreCommentsModule } from '@core/comments/comments.module';
import { CoreCommentsAddPage } from '@core/comments/pages/add/add';
import { type CoreFeature, CoreFeaturesProvider } from '@providers/features';
import { CoreModalRef } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { createServices, inServices, useKeysAsTexts } from '../testing/services';

interface Case {
  content: string;
  feature: CoreFeature;
  username: string;
  page: Type<object>;
  params(site: PracticeSite): Promise<object> | object;
  formOf(page: any): CoreForm<any>;
  write(work: any): void;
  /** From now on the site takes nothing of it. */
  end(site: PracticeSite): void;
}

const forumIn = ({ world }: PracticeSite) =>
  world.getModules('forum').find(({ name }) => name === 'Questions about week 3')!;
const discussionIn = (site: PracticeSite) =>
  forumIn(site).data.discussions.find(({ posts }: any) => posts[0].subject === 'Why does salt draw water out?');
const reply = (site: PracticeSite, message: string) =>
  site.callAs('mina', 'mod_forum_add_post', {
    parent: discussionIn(site).posts[0].id,
    subject: 'Re',
    message,
    isprivatereply: false,
    itemid: 0,
  });

const CASES: Record<string, Case> = {
  'a note': {
    content: 'addon/notes',
    feature: AddonNotesModule,
    username: 'ada',
    page: AddonNotesAddPage,
    params: ({ world }) => ({
      userId: world.getUser('mina')!.id,
      courseId: world.courses.find(({ fullname }) => fullname === 'Swimming')!.id,
    }),
    formOf: ({ form }) => form,
    write: (work) => (work.text = 'Too late'),
    end: ({ rights }) => void rights.set('notes:manage', []),
  },
  'a comment': {
    content: 'addon/mod/data',
    feature: CoreCommentsModule,
    username: 'mina',
    page: CoreCommentsAddPage,
    params: ({ world }) => {
      const { id, data } = world
        .getModules('data')
        .find((module) => module.data.comments && module.data.entries.length)!;

      return {
        contextLevel: 'module',
        instanceId: id,
        componentName: 'mod_data',
        itemId: data.entries[0].id,
        area: 'database_entry',
      };
    },
    formOf: ({ form }) => form,
    write: (work) => (work.content = 'Too late'),
    end: ({ world }) => world.getModules('data').forEach(({ data }) => (data.comments = false)),
  },
  'a post that is changed': {
    content: 'addon/mod/forum',
    feature: AddonModForumModule,
    username: 'mina',
    page: AddonModForumEditPostPage,
    params: async (site) => ({
      post: await reply(site, 'In time'),
      component: 'AddonModForum',
      forum: { id: 1 },
      discussionId: discussionIn(site).id,
    }),
    formOf: ({ form }) => form,
    write: (work) => (work.message = 'Too late'),
    end: ({ world }) => world.pass(3600),
  },
  'an event of a course': {
    content: 'addon/calendar',
    feature: AddonCalendarModule,
    username: 'ada',
    page: AddonCalendarEditEventPage,
    params: ({ world }) => ({ eventId: calendarOf(world).find(({ name }) => name === 'Rehearsal')!.id }),
    formOf: ({ eventForm }) => eventForm,
    write: ({ data }) => (data.name = 'Too late'),
    end: ({ rights }) => void rights.set('calendar:manage', []),
  },
};

let site: PracticeSite;

beforeEach(() => void vi.stubGlobal('matchMedia', () => ({ matches: false })));
afterEach(() => site.stop());

async function signIn(feature: CoreFeature, username: string, params: object): Promise<Injector> {
  const services = createServices([
    { provide: CoreNavParams, useValue: new CoreNavParams(params as any) },
    { provide: CoreModalRef, useValue: { dismiss: vi.fn() } },
  ]);
  useKeysAsTexts(services);
  services.get(CoreFeaturesProvider).add([feature]);
  const sites = services.get(CoreSitesProvider);
  await sites.newSite(site.url, (await sites.getUserToken(site.url, username, 'practice')).token);

  return services;
}

test.each(Object.entries(CASES))('%s that comes too late is locked, and can be read', async (_, it) => {
  site = await PracticeSite.start({ content: [it.content] });
  const services = await signIn(it.feature, it.username, await it.params(site));
  const page = inServices(services, () => new it.page()) as { ngOnInit?(): void };
  page.ngOnInit?.();
  const form = it.formOf(page);
  await form.beginWithOptions();
  await vi.waitFor(() => expect(form.isOpen).toBe(true));
  it.write(form.value);
  it.end(site);

  expect(await form.save()).toBe(false);
  expect(form).toMatchObject({ isLocked: true, canSave: false, problem: { message: expect.any(String) } });
  expect(JSON.stringify(form.value)).toContain('Too late');
});

test('a refused reply is locked when its writer opens it again, until the discussion is open', async () => {
  site = await PracticeSite.start({ content: ['addon/mod/forum'] });
  const services = await signIn(AddonModForumModule, 'mina', {});
  const { id: discussionid, posts } = discussionIn(site);
  const forumid = forumIn(site).instance!;
  const work: AddonModForumReplyWork = {
    kind: 'reply',
    forumid,
    discussionid,
    parent: posts[0].id,
    subject: 'Re',
    message: 'Too late',
    isprivatereply: false,
  };
  discussionIn(site).locked = true;
  const offline = services.get(AddonModForumOfflineProvider);
  await expect(offline.save(work)).rejects.toThrow(/locked/);

  const [{ localId }] = await offline.getItems(forumid);
  const { form } = inServices(services, () => new AddonModForumReplyForm(() => undefined));
  await form.begin({ value: work, localId, about: ['reply', work.parent] });
  await vi.waitFor(() => expect(form).toMatchObject({ isLocked: true, value: { message: 'Too late' } }));
  discussionIn(site).locked = false;
  await form.begin({ value: work, localId, about: ['reply', work.parent] });
  await vi.waitFor(() => expect(form.isLocked).toBe(false));
});
