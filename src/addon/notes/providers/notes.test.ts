import { expect, test } from 'vitest';

import { CoreFeaturesProvider } from '@providers/features';
import { isUnfinished } from '@providers/offline/item';
import { CoreOfflineQueue } from '@providers/offline/queue';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { walkOffline } from '../../../testing/offline-walk';
import { createServices } from '../../../testing/services';
import { AddonNotesModule } from '../notes.module';
import { AddonNotesProvider } from './notes';
import { AddonNotesOfflineProvider } from './offline';

test('whatever goes wrong, each note stands there once, and a deleted one stays away', async () => {
  const site = await PracticeSite.start({ content: ['addon/notes'] });
  const course = site.world.courses.find(({ fullname }) => fullname === 'Swimming')!;
  const userid = site.world.getUser('mina')!.id;
  const about = { courseid: course.id, userid, publishstate: 'course' as const };
  const wanted = new Set<string>();
  let number = 0;
  const chains = new WeakMap<object, Promise<void>>();

  const left = await walkOffline({
    site,
    users: ['ada', 'jonas'],
    steps: 200,
    features: [AddonNotesModule],
    // Nobody writes in two forms at once.
    act: async ({ services, siteId, random, pick }) => {
      const before = chains.get(services);
      let done!: () => void;
      chains.set(services, new Promise<void>((resolve) => (done = resolve)));
      await before;
      try {
        const offline = services.get(AddonNotesOfflineProvider);
        const { notes } = await site.callAs('ada', 'core_notes_get_notes', about);
        const old = random() < 0.3 ? pick(notes.filter(({ content }) => wanted.has(content))) : undefined;
        if (old) {
          wanted.delete(old.content);
          await offline.keep({ ...about, text: old.content, noteid: old.id }, {}, siteId);
        } else {
          const form = offline.inForm({ ...about, text: '' }, siteId, siteId);
          const begun = await form.open();
          if (!begun) {
            const text = `Note ${++number}`;
            wanted.add(text);
            await form.write({ ...about, text }, {});
          } else if (random() < 0.5) {
            await form.keep(begun.draft!.work, { localId: begun.localId });
          } else {
            // Saved, and opened again: either version may reach the site first.
            wanted.delete(begun.draft!.work.text);
            const { localId } = await form.keep({ ...about, text: 'Note, the beginning' }, { localId: begun.localId });
            await form.write(begun.draft!.work, { localId });
            wanted.add(begun.draft!.work.text);
            if (random() < 0.5) {
              await new Promise((resolve) => setTimeout(resolve, 5));
            }
            await form.keep(begun.draft!.work, { localId });
          }
        }
      } finally {
        done();
      }
    },
  });

  const drafts = left.filter(isUnfinished);
  drafts.forEach(({ draft }) => wanted.delete(draft!.work.text));
  expect(left.length).toBe(drafts.length);
  const { notes } = await site.callAs('ada', 'core_notes_get_notes', about);
  const written = notes.map(({ content }) => content).filter((content) => content.startsWith('Note '));
  expect(written.sort()).toEqual([...wanted].sort());
  await expect(site.callAs('mina', 'core_notes_get_notes', about)).rejects.toThrow();
  await site.stop();
});

test('a note that is sent while its author keeps it from others is kept from them', async () => {
  const site = await PracticeSite.start({ content: ['addon/notes'] });
  const courseid = site.world.courses.find(({ fullname }) => fullname === 'Swimming')!.id;
  const userid = site.world.getUser('mina')!.id;
  const services = createServices();
  services.get(CoreFeaturesProvider).add([AddonNotesModule]);
  const sites = services.get(CoreSitesProvider);
  const { siteUrl, token } = await sites.getUserToken(site.url, 'ada', 'practice');
  const siteId = await sites.newSite(siteUrl, token);
  const notes = services.get(AddonNotesProvider);
  const find = async (type: 'course' | 'personal') =>
    (await notes.getNotes(courseid, type)).notes.filter(({ content }) => content.includes('afraid'));
  await Promise.all([find('course'), find('personal')]);

  const note = { courseid, userid, publishstate: 'course' as const, text: 'Is afraid' };
  const offline = services.get(AddonNotesOfflineProvider);
  const { localId } = await offline.keep(note, {}, siteId);
  await services.get(CoreOfflineQueue).sendAll();
  await offline.save({ ...note, publishstate: 'personal', text: 'Is afraid of water' }, { localId }, siteId);

  expect(await find('course')).toEqual([]);
  expect(await find('personal')).toMatchObject([{ content: 'Is afraid of water' }]);

  // Nobody has opened the notes about one of them.
  await site.stop();
  const { notes: known } = await notes.getNotes(courseid, 'course', userid, siteId);
  expect(known).toMatchObject([{ userid, content: expect.stringContaining('seal') }]);
});
