import { expect, test } from 'vitest';

import { CoreFeaturesProvider } from '@providers/features';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { walkOffline } from '../../../../testing/offline-walk';
import { createServices } from '../../../../testing/services';
import { AddonModChoiceModule } from '../choice.module';
import type { AddonModChoiceRecord } from '../server';
import { AddonModChoiceProvider } from './choice';
import { AddonModChoiceOfflineProvider } from './offline';

async function start() {
  const site = await PracticeSite.start({ content: ['addon/mod/choice'] });
  const moduleOf = (name: string) => site.world.getModules('choice').find((module) => module.name === name)!;

  return { site, moduleOf };
}

test('whatever goes wrong, the answer that somebody gave last counts', async () => {
  const { site, moduleOf } = await start();
  const { id: cmid, data } = moduleOf('What shall we bring?');
  const options: number[] = data.options.map(({ id }: { id: number }) => id);
  const wishes = new Map<string, string[]>();

  await walkOffline({
    site,
    users: ['mina', 'omar'],
    steps: 200,
    features: [AddonModChoiceModule],
    act: async ({ services, username, siteId, device, random }) => {
      const chosen = options.filter(() => random() < 0.4);
      const told = wishes.get(username) ?? [];
      told[device] = chosen.join();
      wishes.set(username, told);
      await services
        .get(AddonModChoiceOfflineProvider)
        .save({ cmid, options: chosen, texts: [], name: 'What shall we bring?' }, {}, siteId);
    },
  });

  for (const [username, told] of wishes) {
    const counts: number[] = data.answers.get(site.world.getUser(username)!.id) ?? [];
    expect(told, username).toContain(counts.join());
  }
  await site.stop();
});

test('the site keeps places, dates and names', async () => {
  const { site, moduleOf } = await start();
  const services = createServices();
  services.get(CoreFeaturesProvider).add([AddonModChoiceModule]);
  const sites = services.get(CoreSitesProvider);
  const { siteUrl, token } = await sites.getUserToken(site.url, 'mina', 'practice');
  const siteId = await sites.newSite(siteUrl, token);
  const answer = (name: string, username: string, ...indexes: number[]): Promise<AddonModChoiceRecord> => {
    const { id: cmid, data } = moduleOf(name);

    return site.callAs(username, 'mod_choice_answer', {
      cmid,
      options: indexes.map((index) => data.options[index].id),
    });
  };
  const read = (name: string) => services.get(AddonModChoiceProvider).getChoice(moduleOf(name).id, siteId);

  // Both places are taken, but those who have them may choose them again.
  await expect(answer('Which evening for the lab?', 'mina', 1)).rejects.toThrow(/full/);
  await answer('Which evening for the lab?', 'omar', 1);
  await expect(answer('Where did we go?', 'mina', 0)).rejects.toThrow(/closed/);
  expect((await read('Who speaks first?')).options.map(({ checked }) => checked)).toEqual([false, false]);
  await answer('Who speaks first?', 'mina', 0);
  await expect(answer('Who speaks first?', 'mina', 1)).rejects.toThrow(/no longer be changed/);
  // A device that has heard of neither learns which answer counts.
  const { id: cmid, name, data } = moduleOf('Who speaks first?');
  const late = { cmid, name, options: [data.options[1].id], texts: [] };
  await expect(services.get(AddonModChoiceOfflineProvider).save(late, {}, siteId)).rejects.toThrow(/no longer/);
  expect((await read(name)).options.map(({ checked }) => checked)).toEqual([true, false]);

  expect((await read('What shall we bring?')).results![0]).not.toHaveProperty('userresponses');
  expect(await read('Which evening for the lab?')).not.toHaveProperty('results');
  expect((await read('What comes after the exam?')).options).toEqual([]);
  // Of another group.
  expect((await read('One topic for each group')).results![0].numberofuser).toBe(0);
  await site.stop();
});
