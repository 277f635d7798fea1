import { expect, test } from 'vitest';

import { PracticeSite } from '@site/server';

import { walkOffline } from '../../../testing/offline-walk';
import { AddonNotesModule } from '../notes.module';
import { AddonNotesOfflineProvider } from './offline';

test(
  'whatever goes wrong, each note stands there once, and a deleted one stays away',
  { timeout: 120000 },
  async () => {
    const site = await PracticeSite.start({ content: ['addon/notes'] });
    const course = site.world.courses.find(({ fullname }) => fullname === 'Swimming')!;
    const userid = site.world.getUser('mina')!.id;
    const about = { courseid: course.id, userid, publishstate: 'course' as const };
    const wanted = new Set<string>();
    let number = 0;

    const left = await walkOffline({
      site,
      users: ['ada', 'jonas'],
      seed: Number(process.env['OFFLINE_SEED'] ?? 1),
      steps: Number(process.env['OFFLINE_STEPS'] ?? 200),
      features: [AddonNotesModule],
      act: async ({ services, siteId, random, pick }) => {
        const offline = services.get(AddonNotesOfflineProvider);
        const { notes } = await site.callAs('ada', 'core_notes_get_notes', about);
        const old = random() < 0.3 ? pick(notes.filter(({ content }) => wanted.has(content))) : undefined;
        if (old) {
          wanted.delete(old.content);
          await offline.keep({ ...about, text: old.content, noteid: old.id }, {}, siteId);
        } else {
          const text = `Note ${++number}`;
          wanted.add(text);
          await offline.keep({ ...about, text }, {}, siteId);
        }
      },
    });

    expect(left).toEqual([]);
    const { notes } = await site.callAs('ada', 'core_notes_get_notes', about);
    const written = notes.map(({ content }) => content).filter((content) => content.startsWith('Note '));
    expect(written.sort()).toEqual([...wanted].sort());
    await expect(site.callAs('mina', 'core_notes_get_notes', about)).rejects.toThrow();
    await site.stop();
  },
);
