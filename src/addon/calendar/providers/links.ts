import { Injectable, inject } from '@angular/core';
import dayjs from 'dayjs';

import type { CoreContentLinksAction } from '@providers/content-links/delegate';
import { CoreContentLinksHelperProvider } from '@providers/content-links/helper';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

/** Finds the page for an address of the site's calendar. */
@Injectable({ providedIn: 'root' })
export class AddonCalendarLinks {
  private readonly links = inject(CoreContentLinksHelperProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly time = inject(CoreTimeUtilsProvider);

  getActions(
    { event, view, time, course }: Record<string, string>,
    site = this.sites.getCurrentSite(),
  ): CoreContentLinksAction[] {
    const date = dayjs.unix(Number(time) || this.time.timestamp(site));
    const month = { year: date.year(), month: date.month() + 1 };

    return [
      event
        ? this.links.pageAction('AddonCalendarEventPage', { id: Number(event) })
        : view === 'list'
          ? this.links.pageAction('AddonCalendarListPage', { courseId: Number(course) || undefined })
          : view === 'day'
            ? this.links.pageAction('AddonCalendarDayPage', { ...month, day: date.date() })
            : this.links.pageAction('AddonCalendarIndexPage', month),
    ];
  }
}
