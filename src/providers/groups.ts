import { Injectable, inject } from '@angular/core';

import type { CoreGroupRecord } from '@classes/server';
import type { CoreSiteWSPreSets } from '@classes/site';

import { CoreSitesProvider } from './sites';
import { CoreTranslateProvider } from './translate';

export type { CoreGroupRecord } from '@classes/server';

export enum CoreGroupMode {
  None = 0,
  Separate = 1,
  Visible = 2,
}

/** How an activity uses groups. Screens start with an empty record until the answer arrives. */
export interface CoreGroupInfoRecord {
  /** What the user may choose, in this order. Id 0 stands for all participants. */
  groups: CoreGroupRecord[];
  separateGroups: boolean;
  visibleGroups: boolean;
}

/** Answers which groups the user belongs to or may choose. */
@Injectable({ providedIn: 'root' })
export class CoreGroupsProvider {
  private readonly sites = inject(CoreSitesProvider);
  private readonly translate = inject(CoreTranslateProvider);

  async getUserGroupsInCourse(
    courseId: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<CoreGroupRecord[]> {
    const site = await this.sites.getSite(siteId);
    const { groups } = await site.read(
      'core_group_get_course_user_groups',
      { courseid: courseId, userid: site.getUserId() },
      preSets,
    );

    return groups;
  }

  /** Everything that a screen needs to offer a choice of groups. */
  async getActivityGroupInfo(
    cmId: number,
    siteId = this.sites.getCurrentSiteId(),
    preSets: CoreSiteWSPreSets = {},
  ): Promise<CoreGroupInfoRecord> {
    const mode = await this.getActivityGroupMode(cmId, siteId, preSets);
    const info = {
      groups: [] as CoreGroupRecord[],
      separateGroups: mode === CoreGroupMode.Separate,
      visibleGroups: mode === CoreGroupMode.Visible,
    };

    if (mode !== CoreGroupMode.None) {
      const { groups, canaccessallgroups } = await this.readAllowedGroups(cmId, siteId, preSets);
      const all = { id: 0, name: this.translate.instant('core.allparticipants') };
      info.groups = info.visibleGroups || canaccessallgroups || !groups.length ? [all, ...groups] : groups;
    }

    return info;
  }

  async getActivityGroupMode(cmId: number, siteId?: string, preSets: CoreSiteWSPreSets = {}): Promise<CoreGroupMode> {
    const site = await this.sites.getSite(siteId);
    const { groupmode } = await site.read('core_group_get_activity_groupmode', { cmid: cmId }, preSets);

    return groupmode;
  }

  async getActivityAllowedGroups(
    cmId: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<CoreGroupRecord[]> {
    return (await this.readAllowedGroups(cmId, siteId, preSets)).groups;
  }

  /** Gives the group if the user may choose it, or else the first one that is offered; 0 when there is none. */
  validateGroupId(groupId: number, { groups }: CoreGroupInfoRecord): number {
    return groups.some(({ id }) => id === groupId) ? groupId : (groups[0]?.id ?? 0);
  }

  async invalidateActivityGroupMode(cmId: number, siteId?: string): Promise<void> {
    await (await this.sites.getSite(siteId)).invalidate('core_group_get_activity_groupmode', { cmid: cmId });
  }

  async invalidateActivityAllowedGroups(cmId: number, siteId?: string): Promise<void> {
    await (await this.sites.getSite(siteId)).invalidate('core_group_get_activity_allowed_groups', { cmid: cmId });
  }

  async invalidateActivityGroupInfo(cmId: number, siteId?: string): Promise<void> {
    await Promise.all([
      this.invalidateActivityGroupMode(cmId, siteId),
      this.invalidateActivityAllowedGroups(cmId, siteId),
    ]);
  }

  private async readAllowedGroups(cmId: number, siteId: string | undefined, preSets: CoreSiteWSPreSets) {
    const site = await this.sites.getSite(siteId);

    return site.read('core_group_get_activity_allowed_groups', { cmid: cmId, userid: site.getUserId() }, preSets);
  }
}
