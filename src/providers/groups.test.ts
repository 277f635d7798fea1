import type { Injector } from '@angular/core';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';

import { PracticeSite } from '@site/server';

import { createServices } from '../testing/services';
import { CoreGroupsProvider } from './groups';
import { CoreSitesProvider } from './sites';

const BIOLOGY = 2;

describe('CoreGroupsProvider', () => {
  let site: PracticeSite;
  let services: Injector;
  let groups: CoreGroupsProvider;
  let cmid: number;

  const signIn = async (username: string): Promise<void> => {
    const sites = services.get(CoreSitesProvider);
    const { siteUrl, token } = await sites.getUserToken(site.url, username, 'practice');
    await sites.newSite(siteUrl, token);
  };
  const useGroups = (groupmode: 0 | 1 | 2): void => {
    cmid = site.world.addModule(BIOLOGY, 1, { modname: 'forum', name: 'Cells', groupmode }).id;
  };

  beforeEach(async () => {
    site = await PracticeSite.start();
    services = createServices();
    groups = services.get(CoreGroupsProvider);
  });

  afterEach(() => site.stop());

  it.each([
    ['mina', 0, false, false, []],
    ['mina', 1, true, false, [22, 23]],
    ['mina', 2, false, true, [0, 21, 22, 23]],
    ['ada', 1, true, false, [0, 21, 22, 23]],
  ] as const)(
    'offers %s in group mode %d what may be chosen',
    async (username, mode, separateGroups, visibleGroups, ids) => {
      await signIn(username);
      useGroups(mode);
      const info = await groups.getActivityGroupInfo(cmid);

      expect(info).toMatchObject({ separateGroups, visibleGroups });
      expect(info.groups.map(({ id }) => id)).toEqual(ids);
      expect(groups.validateGroupId(999, info)).toBe(ids[0] ?? 0);
    },
  );

  it('asks the site again after a refresh, and keeps the last answer for the way without a connection', async () => {
    await signIn('mina');
    useGroups(2);
    const [course] = [await groups.getUserGroupsInCourse(BIOLOGY)];
    expect(course.map(({ name }) => name)).toContain('Evening group');
    await groups.getActivityGroupInfo(cmid);

    site.world.getModule(cmid)!.module.groupmode = 0;
    expect((await groups.getActivityGroupInfo(cmid)).visibleGroups).toBe(true);
    await groups.invalidateActivityGroupInfo(cmid);
    site.faults.set('*', { kind: 'drop' });
    expect((await groups.getActivityGroupInfo(cmid)).visibleGroups).toBe(true);
    site.faults.clear();
    expect(await groups.getActivityGroupInfo(cmid)).toEqual({
      groups: [],
      separateGroups: false,
      visibleGroups: false,
    });
  });
});
