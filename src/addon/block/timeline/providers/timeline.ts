import { Injectable, inject } from '@angular/core';

import type { CoreSiteWSPreSets } from '@classes/site';
import { CoreCourseModuleDelegate } from '@core/course/providers/module-delegate';
import { CoreSitesProvider } from '@providers/sites';

import type { AddonBlockTimelineEventRecord, AddonBlockTimelinePageRecord } from '../server';

/** What fell due longer ago than this is no longer of interest. Not a date: tomorrow's request finds today's answer. */
const PAGE = { daysback: 14, limitnum: 20 };

/** Some of the user's events, in order of time. */
export interface AddonBlockTimelineEvents {
  events: AddonBlockTimelineEventRecord[];
  /** Whether there are more behind the last of them. */
  canLoadMore: boolean;
}

/** Fetches the user's timeline, a page at a time. */
@Injectable({ providedIn: 'root' })
export class AddonBlockTimelineProvider {
  private readonly modules = inject(CoreCourseModuleDelegate);
  private readonly sites = inject(CoreSitesProvider);

  /** @param after The last event of the page before. */
  async getEvents(
    courseId?: number,
    after?: AddonBlockTimelineEventRecord,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<AddonBlockTimelineEvents> {
    const site = await this.sites.getSite(siteId);

    return this.toEvents(
      await site.read(
        'core_calendar_get_action_events',
        { ...PAGE, ...(courseId && { courseid: courseId }), ...(after && { aftereventid: after.id }) },
        preSets,
      ),
    );
  }

  /** The first page of each course, by course id. */
  async getEventsByCourses(
    courseIds: number[],
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<Map<number, AddonBlockTimelineEvents>> {
    const site = await this.sites.getSite(siteId);
    const { courses } = await site.read(
      'core_calendar_get_action_events_by_courses',
      { ...PAGE, courseids: courseIds },
      preSets,
    );

    return new Map(courses.map((page) => [page.courseid, this.toEvents(page)]));
  }

  async invalidate(siteId?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    await site.invalidate('core_calendar_get_action_events');
    await site.invalidate('core_calendar_get_action_events_by_courses');
  }

  private toEvents({ events, canloadmore }: AddonBlockTimelinePageRecord): AddonBlockTimelineEvents {
    return {
      events: events.map((event) => ({
        ...event,
        iconUrl: event.modulename ? this.modules.getIconSrcForType(event.modulename) : undefined,
      })),
      canLoadMore: canloadmore,
    };
  }
}
