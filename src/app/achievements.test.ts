import type { Injector } from '@angular/core';
import { afterEach, beforeEach, expect, test } from 'vitest';

import { AddonBadgesProvider } from '@addon/badges/providers/badges';
import { AddonCourseCompletionProvider } from '@addon/coursecompletion/providers/coursecompletion';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { createServices, useKeysAsTexts } from '../testing/services';

let site: PracticeSite;
let services: Injector;
let completion: AddonCourseCompletionProvider;

beforeEach(async () => {
  site = await PracticeSite.start({ content: ['addon/badges', 'addon/coursecompletion'] });
  services = createServices();
  useKeysAsTexts(services);
  completion = services.get(AddonCourseCompletionProvider);
  await signIn('mina');
});
afterEach(() => site.stop());

async function signIn(username: string): Promise<void> {
  const sites = services.get(CoreSitesProvider);
  const { siteUrl, token } = await sites.getUserToken(site.url, username, 'practice');
  await sites.newSite(siteUrl, token);
}

test('whoever has done the activities of a course has completed it and gets its badge, and the teacher sees it', async () => {
  const { id, sections } = site.world.courses.find(({ fullname }) => fullname === 'Rules of the laboratory')!;
  const mina = site.world.getUser('mina')!.id;
  const badges = services.get(AddonBadgesProvider);
  const [wear, eyewash] = sections[1].modules;

  await site.callAs('mina', 'core_completion_set_module_state', { cmid: wear.id, completed: true });
  expect((await completion.getCompletion(id)).completions.map(({ timecompleted }) => !!timecompleted)).toEqual([
    true,
    false,
  ]);
  expect(await badges.getIssuedBadges(id, mina)).toEqual([]);
  await site.callAs('mina', 'core_course_view_module', { cmid: eyewash.id });
  expect(await completion.getCompletion(id)).toMatchObject({ tracked: true, completed: true });
  await badges.invalidateIssuedBadges(id, mina);
  expect(await badges.getIssuedBadges(id, mina)).toMatchObject([{ name: 'Safe in the laboratory' }]);

  await signIn('omar');
  await expect(completion.getCompletion(id, mina)).rejects.toMatchObject({ errorcode: 'nopermissions' });
  await signIn('ada');
  expect(await completion.getCompletion(id, mina)).toMatchObject({ completed: true, canselfcomplete: false });
  expect(await badges.getIssuedBadges(id, mina)).toHaveLength(1);
  expect(await completion.getCompletion(id)).toMatchObject({ tracked: false });
});
