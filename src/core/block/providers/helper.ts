import { Injectable, inject } from '@angular/core';

import { CoreSitesProvider } from '@providers/sites';

import type { CoreBlockRecord } from '../server';

/** Fetches the blocks that the site places on its courses. */
@Injectable({ providedIn: 'root' })
export class CoreBlockHelperProvider {
  private readonly sites = inject(CoreSitesProvider);

  /** A site without this function has no blocks to give. */
  async getBlocksOfCourse(courseId: number, siteId?: string): Promise<CoreBlockRecord[]> {
    const site = await this.sites.getSite(siteId);

    return site.wsAvailable('core_block_get_course_blocks')
      ? (await site.read('core_block_get_course_blocks', { courseid: courseId }, { cacheKey: blocksKey(courseId) }))
          .blocks
      : [];
  }

  async invalidateBlocksOfCourse(courseId: number, siteId?: string): Promise<void> {
    await (await this.sites.getSite(siteId)).invalidateWsCacheForKey(blocksKey(courseId));
  }
}

function blocksKey(courseId: number): string {
  return `CoreBlock:course:${courseId}`;
}
