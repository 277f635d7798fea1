import { Injectable, inject } from '@angular/core';

import { CoreFeaturesProvider } from '@providers/features';
import { CoreFilterProvider } from '@providers/filter/filter';

import type { CoreCourseModuleRecord } from '../server';

/** An activity that the user has begun and not finished. */
export interface CoreCourseActivityUnderWay {
  /** Id of its module. */
  cmid: number;
  name: string;
}

/** Names activities that can't go on without the stored answers of the site, such as an exam that has begun. */
export interface CoreCourseUnderWayHandler {
  getUnderWay(siteId: string): Promise<CoreCourseActivityUnderWay[]>;
}

declare module '@providers/features' {
  interface CoreDelegateHandlers {
    CoreCourseUnderWay: CoreCourseUnderWayHandler;
  }
}

/**
 * Collects the activities that the user has begun, and that would be lost if the site's stored answers were deleted.
 */
@Injectable({ providedIn: 'root' })
export class CoreCourseUnderWay {
  private readonly filters = inject(CoreFilterProvider);
  private readonly features = inject(CoreFeaturesProvider);

  /** @param modules Only these. */
  async getNames(siteId: string, modules?: CoreCourseModuleRecord[]): Promise<string[]> {
    const handlers = this.features.makeHandlers('CoreCourseUnderWay');
    // An error of one handler doesn't hide what the others know.
    const begun = await Promise.all(handlers.map((handler) => handler.getUnderWay(siteId).catch(() => [])));

    return begun
      .flat()
      .filter(({ cmid }) => !modules || modules.some(({ id }) => id === cmid))
      .map(({ name }) => this.filters.plain(name));
  }
}
