import { Injectable, inject } from '@angular/core';

import type { CoreSiteWSPreSets } from '@classes/site';
import { CoreSitesProvider } from '@providers/sites';

import type { CoreBlockAnswer } from '../server';

/** Fetches the blocks that the site places on its courses. */
@Injectable({ providedIn: 'root' })
export class CoreBlockHelperProvider {
  private readonly sites = inject(CoreSitesProvider);

  /** A site without this function has no blocks to give. */
  async getBlocksOfCourse(
    courseId: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<CoreBlockAnswer[]> {
    const site = await this.sites.getSite(siteId);

    return site.wsAvailable('core_block_get_course_blocks')
      ? (await site.read('core_block_get_course_blocks', { courseid: courseId }, preSets)).blocks
      : [];
  }

  async invalidateBlocksOfCourse(courseId: number, siteId?: string): Promise<void> {
    await (await this.sites.getSite(siteId)).invalidate('core_block_get_course_blocks', { courseid: courseId });
  }
}
