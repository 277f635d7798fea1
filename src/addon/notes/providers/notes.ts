import { Injectable, inject } from '@angular/core';

import type { CoreSiteWSPreSets } from '@classes/site';
import type { ServerFunctions } from '@classes/server';
import { CoreSitesProvider } from '@providers/sites';

import type { AddonNotesType } from '../server';

@Injectable({ providedIn: 'root' })
export class AddonNotesProvider {
  private readonly sites = inject(CoreSitesProvider);

  /** @param userId Of everybody in the course when unset. */
  async getNotes(
    courseId: number,
    type: AddonNotesType,
    userId?: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<ServerFunctions['core_notes_get_notes']['answer']> {
    const site = await this.sites.getSite(siteId);
    const ofCourse = { courseid: courseId, publishstate: type };
    if (!userId) {
      return site.read('core_notes_get_notes', ofCourse, preSets);
    }

    return site.readOrFind('core_notes_get_notes', { ...ofCourse, userid: userId }, preSets, async () => {
      const all = await site.getStoredAnswer('core_notes_get_notes', ofCourse);

      return all && { ...all, notes: all.notes.filter(({ userid }) => userid === userId) };
    });
  }

  async invalidateNotes(courseId: number, siteId?: string): Promise<void> {
    await (await this.sites.getSite(siteId)).invalidate('core_notes_get_notes', { courseid: courseId });
  }
}
