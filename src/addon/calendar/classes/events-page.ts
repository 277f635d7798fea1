import { Directive, type OnInit, inject } from '@angular/core';

import { isRefusal } from '@classes/errors';
import { CoreCoursesHelperProvider } from '@core/courses/providers/helper';
import type { CoreCourseRecord } from '@core/courses/server';
import { CoreAppProvider } from '@providers/app';
import { CoreLoader } from '@providers/loader/loader';
import { CoreLocalNotificationsProvider } from '@providers/local-notifications';
import { CoreNavController } from '@providers/nav/nav-controller';
import { isWaiting } from '@providers/offline/item';

import { AddonCalendarProvider } from '../providers/calendar';
import { AddonCalendarOfflineProvider } from '../providers/offline';
import { type AddonCalendarSyncSource, AddonCalendarSyncProvider } from '../providers/sync';
import { newFilter } from './events';

interface Answer {
  courses: CoreCourseRecord[];
  canCreate: boolean;
}

interface Options extends Answer {
  hasWork: boolean;
  hasRefused: boolean;
}

/** What the pages with many events have in common: the filter, new events, and sending what waits. */
@Directive()
export abstract class AddonCalendarEventsPage implements OnInit {
  protected readonly app = inject(CoreAppProvider);
  protected readonly calendar = inject(AddonCalendarProvider);
  protected readonly nav = inject(CoreNavController);
  private readonly coursesHelper = inject(CoreCoursesHelperProvider);
  private readonly offline = inject(AddonCalendarOfflineProvider);
  private readonly syncProvider = inject(AddonCalendarSyncProvider);

  /** The events stand there without it, so the page doesn't wait for it. */
  readonly options = new CoreLoader<Options, unknown, Answer>({
    fetch: async ({ siteId, preSets }) => {
      const [courses, canCreate] = await Promise.all([
        this.coursesHelper.getUserCourses('all', 'fullname', siteId, preSets).catch(() => []),
        this.calendar.getAccess(siteId, preSets).then(
          ({ types }) => types.length > 0,
          // Where the site couldn't be asked, the form asks again.
          (error) => !isRefusal(error),
        ),
      ]);

      return { courses, canCreate };
    },
    addOwnWork: async (answer, { getItems }) => {
      const waiting = await getItems(this.offline);

      return {
        ...answer,
        hasWork: waiting.some(isWaiting),
        hasRefused: waiting.some(({ isRefused }) => isRefused),
      };
    },
    invalidate: (siteId) => this.calendar.invalidateTimeFormat(siteId),
    errorMessage: 'addon.calendar.errorloadevents',
  });

  readonly notificationsEnabled = inject(CoreLocalNotificationsProvider).isAvailable();
  filter = newFilter();
  syncIcon = 'sync';

  /** Named in what the page tells the others once it has sent something. */
  protected abstract readonly source: AddonCalendarSyncSource;
  protected abstract refreshEvents(): Promise<unknown>;
  /** Opens the form, for a new event without an id. */
  abstract openEdit(eventId?: number): Promise<void>;

  /** What the page shows is not on the site as it stands there. */
  get hasOffline(): boolean {
    return !!this.options.value?.hasWork;
  }

  get hasRefused(): boolean {
    return !!this.options.value?.hasRefused;
  }

  get isOnline(): boolean {
    return this.app.isOnline();
  }

  get canCreate(): boolean {
    return !!this.options.value?.canCreate;
  }

  ngOnInit(): void {
    void this.options.load();
    // Nobody waits for it, and nobody has asked for it.
    void this.sync(false);
  }

  /** What the user waits for may be what the site doesn't have yet. */
  async refresh(refresher: { complete(): unknown }): Promise<void> {
    await Promise.all([this.sync(false), this.options.refresh(), this.refreshEvents()]);
    refresher.complete();
  }

  async gotoEvent(eventId: number): Promise<void> {
    if (eventId < 0) {
      await this.openEdit(eventId);
    } else {
      await this.nav.push('AddonCalendarEventPage', { id: eventId });
    }
  }

  openSettings(): void {
    void this.nav.push('AddonCalendarSettingsPage');
  }

  /** @param done Closes the menu, which shows until then that something is at work. */
  async synchronize(done: () => void): Promise<void> {
    this.syncIcon = 'spinner';
    await this.sync(true);
    this.syncIcon = 'sync';
    done();
  }

  /** What the form of an event begins with. */
  protected describeEvent(eventId?: number): { eventId?: number; courseId?: string } {
    const { courseId } = this.filter;

    return { ...(eventId && { eventId }), ...(courseId && { courseId }) };
  }

  protected sync(showErrors: boolean): Promise<void> {
    return this.syncProvider.syncFrom(this.source, showErrors, this.options.siteId);
  }
}
