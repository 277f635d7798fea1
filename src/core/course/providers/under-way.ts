import { Injectable, inject } from '@angular/core';

import { CoreFeaturesProvider } from '@providers/features';

import type { CoreCourseModuleRecord } from '../server';

/** An activity that the user has begun and not finished. */
export interface CoreCourseActivityUnderWay {
  /** Id of its module. */
  cmid: number;
  name: string;
}

/** Knows of activities that need what is stored of them, such as an exam whose time runs. */
export interface CoreCourseUnderWayHandler {
  getUnderWay(siteId: string): Promise<CoreCourseActivityUnderWay[]>;
}

declare module '@providers/features' {
  interface CoreDelegateHandlers {
    CoreCourseUnderWay: CoreCourseUnderWayHandler;
  }
}

/** Knows what the user is in the middle of, and could not go on with if the site's answers were missing. */
@Injectable({ providedIn: 'root' })
export class CoreCourseUnderWay {
  private readonly features = inject(CoreFeaturesProvider);

  /** @param modules Only these. */
  async getNames(siteId: string, modules?: CoreCourseModuleRecord[]): Promise<string[]> {
    const handlers = this.features.makeHandlers('CoreCourseUnderWay');
    // One that can't tell doesn't hide what others know.
    const begun = await Promise.all(handlers.map((handler) => handler.getUnderWay(siteId).catch(() => [])));

    return begun
      .flat()
      .filter(({ cmid }) => !modules || modules.some(({ id }) => id === cmid))
      .map(({ name }) => name);
  }
}
