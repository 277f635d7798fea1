import { Injectable, inject } from '@angular/core';
import dayjs from 'dayjs';

import type { CoreContentLinksAction } from '@providers/content-links/delegate';
import { CoreContentLinksHelperProvider } from '@providers/content-links/helper';

/** Finds the page for an address of the site's calendar. */
@Injectable({ providedIn: 'root' })
export class AddonCalendarLinks {
  private readonly links = inject(CoreContentLinksHelperProvider);

  getActions({ event, view, time, course }: Record<string, string>): CoreContentLinksAction[] {
    const date = dayjs.unix(Number(time) || Date.now() / 1000);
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
