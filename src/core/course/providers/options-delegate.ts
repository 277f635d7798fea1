import { Injectable, type Injector, type Type } from '@angular/core';

import { CoreDelegate, type CoreDelegateHandler } from '@providers/delegate';

import type { CoreCourseRecord } from '../server';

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
export interface CoreCourseOptionsMenuHandlerData {
  /** A translation key. */
  title: string;
  class?: string;
  icon: string;
  page: string;
  pageParams?: Record<string, unknown>;
}

export interface CoreCourseOptionsHandler extends CoreDelegateHandler {
  /** Higher stands further in front. */
  priority?: number;
  /** An item of the menu in place of a tab. */
  isMenuHandler?: boolean;
  isEnabledForCourse(
    courseId: number,
    accessData: CoreCourseAccessData,
    navOptions?: any,
    admOptions?: any,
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
  prefetch?(course: CoreCourseRecord): Promise<void>;
}

export interface CoreCourseOptionsTab {
  data: CoreCourseOptionsHandlerData;
  priority: number;
}

export interface CoreCourseOptionsMenuItem {
  data: CoreCourseOptionsMenuHandlerData;
  priority: number;
}

/** The registry through which features add tabs and menu items to the course page. */
@Injectable({ providedIn: 'root' })
export class CoreCourseOptionsDelegate extends CoreDelegate<CoreCourseOptionsHandler> {
  async getTabsForCourse(_injector: Injector, _course: CoreCourseRecord): Promise<CoreCourseOptionsTab[]> {
    return [];
  }

  async getMenuItemsForCourse(_injector: Injector, _course: CoreCourseRecord): Promise<CoreCourseOptionsMenuItem[]> {
    return [];
  }

  /** Lets every handler decide anew about the course. */
  async clearAndInvalidateCoursesOptions(_courseId: number): Promise<void> {
    // Nothing is kept yet.
  }
}
