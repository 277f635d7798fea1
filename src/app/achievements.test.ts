import type { Injector } from '@angular/core';
import { afterEach, beforeEach, expect, test } from 'vitest';

import { AddonBadgesProvider } from '@addon/badges/providers/badges';
import { AddonCourseCompletionProvider } from '@addon/coursecompletion/providers/coursecompletion';
import { AddonBadgesModule } from '@addon/badges/badges.module';
import { AddonCompetencyModule } from '@addon/competency/competency.module';
import { AddonCourseCompletionModule } from '@addon/coursecompletion/coursecompletion.module';
import { CoreUserDelegate } from '@core/user/providers/user-delegate';
import { CoreFeaturesProvider } from '@providers/features';
import { CoreSitesProvider } from '@providers/sites';
import { PracticeSite } from '@site/server';

import { createServices, useKeysAsTexts } from '../testing/services';

let site: PracticeSite;
let services: Injector;
let completion: AddonCourseCompletionProvider;

beforeEach(async () => {
  site = await PracticeSite.start({ content: ['addon/badges', 'addon/competency', 'addon/coursecompletion'] });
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

test.each([
  { viewer: 'mina', user: 'mina', ways: ['addon.competency.userplans', 'addon.badges.badges'] },
  { viewer: 'mina', user: 'lea', ways: [] },
  { viewer: 'omar', user: 'mina', ways: ['addon.badges.badges'] },
  { viewer: 'ada', user: 'mina', ways: ['addon.competency.userplans', 'addon.badges.badges'] },
  {
    viewer: 'ada',
    user: 'mina',
    course: 'Rules of the laboratory',
    ways: ['addon.coursecompletion.coursecompletion', 'addon.competency.userplans'],
  },
  { viewer: 'ada', user: 'jonas', course: 'Rules of the laboratory', ways: [] },
  {
    viewer: 'ada',
    user: 'lea',
    course: 'Working in the laboratory',
    ways: ['addon.competency.competencies'],
  },
  { viewer: 'omar', user: 'lea', course: 'Working in the laboratory', ways: [] },
])('$viewer finds on the profile of $user (course: $course) only what there is to see: $ways', async (row) => {
  await signIn(row.viewer);
  const { id, firstname: fullname } = site.world.getUser(row.user)!;
  const courseId = site.world.courses.find(({ fullname: name }) => name === row.course)?.id;
  services.get(CoreFeaturesProvider).add([AddonBadgesModule, AddonCompetencyModule, AddonCourseCompletionModule]);
  const delegate = services.get(CoreUserDelegate);
  await delegate.updateEnabledHandlers();

  const ways = await new Promise((resolve) =>
    delegate
      .getProfileHandlersFor({ id, fullname, profileimageurl: '' }, courseId)
      .subscribe((entries) => delegate.areHandlersLoaded(id) && resolve(entries.map(({ data }) => data.title))),
  );
  expect(ways).toEqual(row.ways);
});
