import { Injectable, type Injector, type Type, inject } from '@angular/core';

import { CoreError } from '@classes/errors';
import type { CorePageTarget } from '@classes/pages';
import type { CoreCourseRecord, CoreCourseUserOptions } from '@core/courses/server';
import type { CoreSiteEvent } from '@classes/events';
import { CoreCoursesProvider } from '@providers/courses';
import { CoreDelegate, type CoreDelegateHandler } from '@providers/delegate';

/** How the current user may enter a course. */
export interface CoreCourseAccessData {
  type: 'default' | 'guest';
}

/** A tab of the course page. Its component also gets the course's id as the input `courseId`. */
export interface CoreCourseOptionsHandlerData {
  /** A translation key. */
  title: string;
  class?: string;
  component: Type<unknown>;
  componentData?: Record<string, unknown>;
}

/** An item of the course page's menu. */
export type CoreCourseOptionsMenuHandlerData = CorePageTarget & {
  /** A translation key. */
  title: string;
  class?: string;
  icon: string;
};

export interface CoreCourseOptionsHandler extends CoreDelegateHandler {
  /** Higher stands further in front. */
  priority?: number;
  /** An item of the menu in place of a tab. */
  isMenuHandler?: boolean;
  isEnabledForCourse(
    courseId: number,
    accessData: CoreCourseAccessData,
    navOptions?: CoreCourseUserOptions,
    admOptions?: CoreCourseUserOptions,
    siteId?: string,
  ): boolean | Promise<boolean>;
  getDisplayData?(
    injector: Injector,
    course: CoreCourseRecord,
  ): CoreCourseOptionsHandlerData | Promise<CoreCourseOptionsHandlerData>;
  getMenuDisplayData?(
    injector: Injector,
    course: CoreCourseRecord,
  ): CoreCourseOptionsMenuHandlerData | Promise<CoreCourseOptionsMenuHandlerData>;
  /** Downloads what the option needs offline. */
  prefetch?(course: CoreCourseRecord, siteId: string): Promise<void>;
}

declare module '@providers/features' {
  interface CoreDelegateHandlers {
    CoreCourseOptionsDelegate: CoreCourseOptionsHandler;
  }
}

export interface CoreCourseOptionsTab {
  /** Of the handler. */
  name: string;
  data: CoreCourseOptionsHandlerData;
  priority: number;
}

export interface CoreCourseOptionsMenuItem {
  name: string;
  data: CoreCourseOptionsMenuHandlerData;
  priority: number;
}

/** The registry through which features add tabs and menu items to the course page. */
@Injectable({ providedIn: 'root' })
export class CoreCourseOptionsDelegate extends CoreDelegate<CoreCourseOptionsHandler> {
  /** Triggered when a course has other options than those that were shown. */
  static readonly CHANGED = 'course_options_changed' as CoreSiteEvent<{ courseId: number }>;

  private readonly courses = inject(CoreCoursesProvider);
  /** The handlers of each course, by site and course: two sites may have courses of the same id. */
  private readonly decisions = new Map<string, Promise<CoreCourseOptionsHandler[]>>();
  /** Courses whose options have to be read from the site. The others are shown with stored answers first. */
  private readonly refreshed = new Set<string>();

  constructor() {
    super('CoreCourseOptionsDelegate');
  }

  async getTabsForCourse(
    injector: Injector,
    course: CoreCourseRecord,
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<CoreCourseOptionsTab[]> {
    return this.getData(course, siteId, false, async (handler) => {
      const data = await handler.getDisplayData?.(injector, course);

      return data && { ...data, componentData: { ...data.componentData, courseId: course.id } };
    });
  }

  async getMenuItemsForCourse(
    injector: Injector,
    course: CoreCourseRecord,
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<CoreCourseOptionsMenuItem[]> {
    return this.getData(course, siteId, true, (handler) => handler.getMenuDisplayData?.(injector, course));
  }

  /** Downloads what the options need offline. Rejects once each of them has had its turn. */
  async prefetch(course: CoreCourseRecord, siteId = this.sites.getCurrentSiteId()): Promise<void> {
    const handlers = await this.getHandlersForCourse(course.id, siteId);
    const results = await Promise.allSettled(handlers.map((handler) => handler.prefetch?.(course, siteId)));
    const failed = results.find((result) => result.status === 'rejected');
    if (failed) {
      // An error of one option, such as a missing connection, must not look like an error of the whole download.
      throw new CoreError((failed.reason as Error | undefined)?.message);
    }
  }

  /** Asks all handlers again which options the course has. */
  async clearAndInvalidateCoursesOptions(courseId: number, siteId = this.sites.getCurrentSiteId()): Promise<void> {
    this.decisions.delete(decisionKey(courseId, siteId));
    this.refreshed.add(decisionKey(courseId, siteId));
    await Promise.all([
      this.courses.invalidateUserNavigationOptions(siteId),
      this.courses.invalidateUserAdministrationOptions(siteId),
    ]);
  }

  protected override enabledHandlersChanged(): void {
    this.decisions.clear();
  }

  private async getData<T>(
    course: CoreCourseRecord,
    siteId: string,
    isMenu: boolean,
    getData: (handler: CoreCourseOptionsHandler) => T | undefined | Promise<T | undefined>,
  ): Promise<{ name: string; data: T; priority: number }[]> {
    const handlers = (await this.getHandlersForCourse(course.id, siteId)).filter(
      ({ isMenuHandler }) => !!isMenuHandler === isMenu,
    );
    const entries = await Promise.all(
      handlers.map(async (handler) => {
        const { name, priority = 0 } = handler;
        try {
          const data = await getData(handler);

          return data ? [{ name, data, priority }] : [];
        } catch (error) {
          this.logger.error(`The course option "${name}" can't be shown`, error);

          return [];
        }
      }),
    );

    return entries.flat();
  }

  private async getHandlersForCourse(courseId: number, siteId: string): Promise<CoreCourseOptionsHandler[]> {
    await this.handlersLoaded();
    const key = decisionKey(courseId, siteId);
    const decision = this.decisions.get(key) ?? this.decide(courseId, siteId);
    this.decisions.set(key, decision);

    return decision;
  }

  private async decide(courseId: number, siteId: string): Promise<CoreCourseOptionsHandler[]> {
    // For another account it isn't known which handlers are enabled.
    const handlers = siteId === this.sites.getCurrentSiteId() ? Object.values(this.getEnabledHandlers()) : [];
    if (!handlers.length) {
      return [];
    }
    const key = decisionKey(courseId, siteId);
    const onNewer = (): void => {
      this.decisions.delete(key);
      this.events.trigger(CoreCourseOptionsDelegate.CHANGED, { courseId }, siteId);
    };
    const preSets = this.refreshed.has(key) ? {} : { onNewer };
    // If the site doesn't give them, the handlers decide without them, and are asked again the next time.
    const doWithout = (): undefined => void this.decisions.delete(key);
    const [navigation, administration, isEnrolled] = await Promise.all([
      this.courses.getUserNavigationOptions([courseId], siteId, preSets).catch(doWithout),
      this.courses.getUserAdministrationOptions([courseId], siteId, preSets).catch(doWithout),
      this.courses.isUserEnrolled(courseId, siteId).catch(() => true),
    ]);
    const access: CoreCourseAccessData = { type: isEnrolled ? 'default' : 'guest' };
    const answers = await Promise.all(
      handlers.map(async (handler) => {
        try {
          return await handler.isEnabledForCourse(
            courseId,
            access,
            navigation?.[courseId],
            administration?.[courseId],
            siteId,
          );
        } catch (error) {
          this.logger.warn(`The course option "${handler.name}" could not decide about course ${courseId}`, error);

          return false;
        }
      }),
    );

    return handlers.filter((_, index) => answers[index]).sort((a, b) => (b.priority ?? 0) - (a.priority ?? 0));
  }
}

function decisionKey(courseId: number, siteId: string): string {
  return `${siteId}:${courseId}`;
}
