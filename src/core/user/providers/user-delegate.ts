import { Injectable, inject } from '@angular/core';
import { Observable, Subject, type Subscriber, startWith, switchMap } from 'rxjs';

import type { CoreSiteWSPreSets } from '@classes/site';
import type { CoreCourseUserOptions } from '@core/courses/server';
import { CoreCoursesProvider } from '@providers/courses';
import { CoreDelegate, type CoreDelegateHandler } from '@providers/delegate';
import type { CoreLoad } from '@providers/loader/loader';
import type { CoreNavController } from '@providers/nav/nav-controller';

import type { CoreUserRecord } from '../server';

/** A control on a user's profile. The record is live: what its handler changes in it later is shown. */
export interface CoreUserProfileHandlerData {
  /** A translation key. */
  title: string;
  icon?: string;
  class?: string;
  /** Entries and buttons only. */
  hidden?: boolean;
  /** Buttons only: what the last tap has started goes on. */
  spinner?: boolean;
  action(event: Event, navCtrl: CoreNavController, user: CoreUserRecord, courseId?: number): unknown;
}

export interface CoreUserProfileHandler extends CoreDelegateHandler {
  /** As `CoreUserDelegate` explains them. */
  type: 'communication' | 'newpage' | 'action';
  /** Higher stands further in front. */
  priority?: number;
  /**
   * @param courseId Missing on the profile outside any course.
   * @param navOptions What the current user may reach in the course.
   * @param admOptions What the current user may do to the course.
   * @param load For a handler that asks the site whether there is anything to open: what is stored decides at once, and
   * what is newer again.
   */
  isEnabledForUser(
    user: CoreUserRecord,
    courseId?: number,
    navOptions?: CoreCourseUserOptions,
    admOptions?: CoreCourseUserOptions,
    load?: Pick<CoreLoad, 'siteId' | 'preSets'>,
  ): boolean | Promise<boolean>;
  getDisplayData(user: CoreUserRecord, courseId?: number): CoreUserProfileHandlerData;
}

declare module '@providers/features' {
  interface CoreDelegateHandlers {
    CoreUserDelegate: CoreUserProfileHandler;
  }
}

export interface CoreUserProfileEntry {
  type: string;
  data: CoreUserProfileHandlerData;
}

/** The registry through which features add controls to the profiles of users. */
@Injectable({ providedIn: 'root' })
export class CoreUserDelegate extends CoreDelegate<CoreUserProfileHandler> {
  /** A way to reach the user, in the row below the name. */
  static readonly TYPE_COMMUNICATION = 'communication';
  /** An entry of the list, which opens a page. */
  static readonly TYPE_NEW_PAGE = 'newpage';
  /** A button that acts in place. */
  static readonly TYPE_ACTION = 'action';

  private readonly courses = inject(CoreCoursesProvider);
  private readonly changes = new Subject<void>();
  private readonly loadedUsers = new Set<number>();

  constructor() {
    super('CoreUserDelegate');
  }

  /** The controls in their order. Those of handlers that have to ask the site first come later. */
  getProfileHandlersFor(
    user: CoreUserRecord,
    courseId?: number,
    siteId = this.sites.getCurrentSiteId(),
  ): Observable<CoreUserProfileEntry[]> {
    return this.changes.pipe(
      startWith(undefined),
      switchMap(
        () => new Observable<CoreUserProfileEntry[]>((entries) => void this.check(user, courseId, siteId, entries)),
      ),
    );
  }

  /** With a user: whether all handlers have decided about that profile. */
  override areHandlersLoaded(userId?: number): boolean {
    return super.areHandlersLoaded() && (!userId || this.loadedUsers.has(userId));
  }

  protected override enabledHandlersChanged(): void {
    this.changes.next();
  }

  private async check(
    user: CoreUserRecord,
    courseId: number | undefined,
    siteId: string,
    entries: Subscriber<CoreUserProfileEntry[]>,
  ): Promise<void> {
    const found: (CoreUserProfileEntry & { priority: number })[] = [];
    const publish = (): void => {
      found.sort((a, b) => b.priority - a.priority);
      entries.next(found.map(({ type, data }) => ({ type, data })));
    };
    this.loadedUsers.delete(user.id);
    publish();

    await this.handlersLoaded();
    const preSets = { onNewer: () => entries.closed || this.changes.next() };
    const [navOptions, admOptions] = await this.getCourseOptions(courseId, siteId, preSets);
    await Promise.all(
      Object.values(this.getEnabledHandlers()).map(async (handler) => {
        const { name, type, priority = 0 } = handler;
        try {
          if (await handler.isEnabledForUser(user, courseId, navOptions, admOptions, { siteId, preSets })) {
            found.push({ type, priority, data: handler.getDisplayData(user, courseId) });
            publish();
          }
        } catch (error) {
          this.logger.warn(`The control "${name}" can't be shown on the profile of user ${user.id}`, error);
        }
      }),
    );
    if (!entries.closed) {
      this.loadedUsers.add(user.id);
      publish();
    }
  }

  /** Uses the last known options until the site has answered. */
  private async getCourseOptions(
    courseId: number | undefined,
    siteId: string,
    preSets: CoreSiteWSPreSets,
  ): Promise<(CoreCourseUserOptions | undefined)[]> {
    if (!courseId) {
      return [];
    }
    const options = await Promise.all([
      this.courses.getUserNavigationOptions([courseId], siteId, preSets).catch(() => undefined),
      this.courses.getUserAdministrationOptions([courseId], siteId, preSets).catch(() => undefined),
    ]);

    return options.map((answer) => answer?.[courseId]);
  }
}
