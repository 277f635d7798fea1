import { Injectable, inject } from '@angular/core';

import { CoreConstants } from '@core/constants';
import { CoreCourseModuleDelegate } from '@core/course/providers/module-delegate';
import { CoreSitesProvider } from '@providers/sites';

import type { AddonBlockTimelineEventRecord } from '../server';

const CACHE_KEY = 'AddonBlockTimeline:';
const PAGE_SIZE = 20;
/** What fell due longer ago than this is no longer of interest. */
const DAYS_BACK = 14;

export interface AddonBlockTimelinePage {
  events: AddonBlockTimelineEventRecord[];
  canLoadMore: boolean;
}

/** Fetches the user's timeline, a page at a time. */
@Injectable({ providedIn: 'root' })
export class AddonBlockTimelineProvider {
  private readonly modules = inject(CoreCourseModuleDelegate);
  private readonly sites = inject(CoreSitesProvider);

  isAvailable(): boolean {
    return !!this.sites.getCurrentSite()?.wsAvailable('core_calendar_get_action_events');
  }

  /** @param after The last event of the page before. */
  async getEvents(courseId?: number, after?: AddonBlockTimelineEventRecord): Promise<AddonBlockTimelinePage> {
    const site = await this.sites.getSite();
    const { events, canloadmore } = await site.read(
      'core_calendar_get_action_events',
      {
        ...(courseId && { courseid: courseId }),
        ...(after && { aftereventid: after.id }),
        // The same moment for a whole day, so that a later visit finds the stored answer.
        timesortfrom: startOfDay() - DAYS_BACK * CoreConstants.SECONDS_DAY,
        limitnum: PAGE_SIZE,
      },
      { cacheKey: CACHE_KEY },
    );

    return {
      events: events.map((event) => ({
        ...event,
        iconUrl: event.modulename ? this.modules.getIconSrcForType(event.modulename) : undefined,
      })),
      canLoadMore: canloadmore,
    };
  }

  async invalidate(): Promise<void> {
    await (await this.sites.getSite()).invalidateWsCacheForKey(CACHE_KEY);
  }
}

export function startOfDay(days = 0): number {
  const day = new Date();
  day.setHours(0, 0, 0, 0);
  // The calendar's own step, since a day with a change of the clock has not 24 hours.
  day.setDate(day.getDate() + days);

  return day.getTime() / 1000;
}
