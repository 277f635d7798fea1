import { expect, test } from 'vitest';

import { addEntry } from '@addon/blog/practice';
import { AddonBlogProvider } from '@addon/blog/providers/blog';
import { CoreFeaturesProvider } from '@providers/features';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { walkOffline } from '../../../testing/offline-walk';
import { createServices } from '../../../testing/services';
import { CoreCommentsModule } from '../comments.module';
import { CoreCommentsProvider, areaOf } from './comments';
import { CoreCommentsOfflineProvider } from './offline';

test('whatever goes wrong, each comment stands there once, as it was written last', async () => {
  const site = await PracticeSite.start();
  const { id, userid } = addEntry(site.world, 'ada', { subject: 'Talk to one another' });
  const area = {
    contextlevel: 'user',
    instanceid: userid,
    component: AddonBlogProvider.COMPONENT,
    itemid: id,
    area: 'format_blog',
  };
  interface Written {
    content: string;
    /** Nobody changes and removes a comment in the same moment. */
    isBusy?: boolean;
  }
  const written = new Map<string, Written>();
  let number = 0;

  const left = await walkOffline({
    site,
    users: ['mina', 'omar'],
    steps: 400,
    features: [CoreCommentsModule],
    act: async ({ services, siteId, random, pick }) => {
      const offline = services.get(CoreCommentsOfflineProvider);
      const item = random() < 0.6 ? pick(await offline.getItems(offline.syncIdOf(area), siteId)) : undefined;
      const own = written.get(item?.work.content ?? '');
      const content = `Comment ${++number}`;
      if (own?.isBusy) {
        return;
      }
      if (!item || !own) {
        written.set(content, { content });
        await offline.keep({ ...area, content }, {}, siteId);

        return;
      }

      const before = own.content;
      const isRemoved = random() < 0.5;
      Object.assign(own, { isBusy: true, content: isRemoved ? '' : content });
      written.set(content, own);
      const isDone = isRemoved
        ? await offline.remove(item)
        : // Sent before the application was started: the user is told to open it again.
          await offline.save({ ...area, content }, { localId: item.localId }, siteId).then(
            () => true,
            () => false,
          );
      Object.assign(own, { isBusy: false, content: isDone ? own.content : before });
    },
  });

  expect(left).toEqual([]);
  const { comments } = await site.callAs('ada', 'core_comment_get_comments', { ...area, from: 0, count: 10000 });
  const wanted = [...new Set(written.values())].map(({ content }) => content).filter(Boolean);
  expect(comments.map(({ content }) => content).sort()).toEqual(wanted.sort());
  await site.stop();
});

test('what the site refuses stays, and is sent once when it has been mended', async () => {
  const site = await PracticeSite.start();
  const { id, userid } = addEntry(site.world, 'ada', { subject: 'Say something' });
  const services = createServices();
  services.get(CoreFeaturesProvider).add([CoreCommentsModule]);
  const sites = services.get(CoreSitesProvider);
  const { siteUrl, token } = await sites.getUserToken(site.url, 'mina', 'practice');
  const siteId = await sites.newSite(siteUrl, token);
  const offline = services.get(CoreCommentsOfflineProvider);
  const area = areaOf('user', userid, AddonBlogProvider.COMPONENT, id, 'format_blog');

  await expect(offline.save({ ...area, content: ' ' }, {}, siteId)).rejects.toMatchObject({
    errorcode: 'emptycomment',
  });
  const [{ localId, isRefused }] = await offline.getItems(undefined, siteId);
  expect(isRefused).toBe(true);
  await offline.save({ ...area, content: 'Something' }, { localId }, siteId);
  const { comments } = await site.callAs('mina', 'core_comment_get_comments', { ...area, from: 0, count: 9 });
  expect(comments.map(({ content }) => content)).toEqual(['Something']);
  expect(await offline.getItems(undefined, siteId)).toEqual([]);

  // The list is right as well when it can't be read again.
  const provider = services.get(CoreCommentsProvider);
  const list = async () => (await provider.getComments(area, 0, 20, siteId)).items.map(({ content }) => content);
  const [{ id: commentid }] = (await provider.getComments(area, 0, 20, siteId)).items;
  site.faults.set('core_comment_get_comments', { kind: 'error', errorcode: 'busy', message: 'Later' });
  await offline.save({ ...area, content: 'More' }, {}, siteId);
  expect(await list()).toEqual(['More', 'Something']);
  await offline.save({ ...area, content: '', commentid }, {}, siteId);
  expect(await list()).toEqual(['More']);
  await site.stop();
});
