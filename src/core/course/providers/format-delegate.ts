import { Injectable, type Injector, type Type } from '@angular/core';

import { CoreDelegate, type CoreDelegateHandler } from '@providers/delegate';
import type { CoreNavController } from '@providers/nav/nav-controller';

import type { CoreCourseRecord } from '@core/courses/server';

/** A component class, which is created where it is shown, or an instance that exists already. */
export type CoreCourseComponent = Type<unknown> | object | undefined;

/**
 * Lays out the courses of one format. What a handler leaves out is as in any other course.
 *
 * The components get the inputs `course`, `sections`, `initialSectionId`, `initialSectionNumber`, `downloadEnabled`,
 * `moduleId` and `coreCourseFormatComponent`, and the output `completionChanged`. While that of the whole course says
 * `hasFailed`, the standard display stands below it.
 */
export interface CoreCourseFormatHandler extends CoreDelegateHandler {
  /** Name of the format, without "format_". */
  format: string;
  canViewAllSections?(course: CoreCourseRecord): boolean;
  /** Whether the course offers to download its activities and sections. */
  displayEnableDownload?(course: CoreCourseRecord): boolean;
  displaySectionSelector?(course: CoreCourseRecord): boolean;
  /** Shows the whole course. */
  getCourseFormatComponent?(
    injector: Injector,
    course: CoreCourseRecord,
  ): CoreCourseComponent | Promise<CoreCourseComponent>;
  /** Shows one section. */
  getSingleSectionComponent?(
    injector: Injector,
    course: CoreCourseRecord,
  ): CoreCourseComponent | Promise<CoreCourseComponent>;
  getAllSectionsComponent?(
    injector: Injector,
    course: CoreCourseRecord,
  ): CoreCourseComponent | Promise<CoreCourseComponent>;
  /** Downloads what the format shows beside the sections and their activities. */
  prefetch?(course: CoreCourseRecord, siteId: string): Promise<unknown>;
}

declare module '@providers/features' {
  interface CoreDelegateHandlers {
    CoreCourseFormatDelegate: CoreCourseFormatHandler;
    CoreCourseBlocksColumn: CoreCourseBlocksColumn;
  }
}

/**
 * Stands beside the contents of every course. Its component has the inputs `courseId` and `downloadEnabled`; its `blocks`
 * are empty when it shows nothing, and `doRefresh()` is called when the user refreshes the page.
 */
export interface CoreCourseBlocksColumn {
  component(): Promise<Type<unknown>>;
}

type ComponentGetter = 'getCourseFormatComponent' | 'getSingleSectionComponent' | 'getAllSectionsComponent';

/** The registry of course formats, and the way to open a course. */
@Injectable({ providedIn: 'root' })
export class CoreCourseFormatDelegate extends CoreDelegate<CoreCourseFormatHandler> {
  protected override readonly handlerKey = 'format';

  constructor() {
    super('CoreCourseFormatDelegate');
  }

  async getBlocksColumn(): Promise<Type<unknown> | undefined> {
    const [column] = this.features.makeHandlers('CoreCourseBlocksColumn');

    return column?.component();
  }

  /** @param params Further parameters of the course page: `sectionId`, `sectionNumber` or `moduleId` to show first. */
  openCourse(
    navCtrl: CoreNavController,
    course: CoreCourseRecord,
    params: Record<string, unknown> = {},
  ): Promise<boolean> {
    return navCtrl.push('CoreCourseSectionPage', { ...params, course });
  }

  canViewAllSections(course: CoreCourseRecord): boolean {
    return this.handlerOf(course)?.canViewAllSections?.(course) ?? true;
  }

  displayEnableDownload(course: CoreCourseRecord): boolean {
    return this.handlerOf(course)?.displayEnableDownload?.(course) ?? true;
  }

  displaySectionSelector(course: CoreCourseRecord): boolean {
    return this.handlerOf(course)?.displaySectionSelector?.(course) ?? true;
  }

  getCourseFormatComponent(injector: Injector, course: CoreCourseRecord): Promise<CoreCourseComponent> {
    return this.getComponent('getCourseFormatComponent', injector, course);
  }

  getSingleSectionComponent(injector: Injector, course: CoreCourseRecord): Promise<CoreCourseComponent> {
    return this.getComponent('getSingleSectionComponent', injector, course);
  }

  getAllSectionsComponent(injector: Injector, course: CoreCourseRecord): Promise<CoreCourseComponent> {
    return this.getComponent('getAllSectionsComponent', injector, course);
  }

  /** Downloads what the format needs. An error there must not stop the download of the activities. */
  async prefetch(course: CoreCourseRecord, siteId: string): Promise<void> {
    try {
      await this.handlerOf(course)?.prefetch?.(course, siteId);
    } catch (error) {
      this.logger.warn(`The format "${course.format}" could not be downloaded`, error);
    }
  }

  /** A format that can't give its component is shown like any other course. */
  private async getComponent(
    getter: ComponentGetter,
    injector: Injector,
    course: CoreCourseRecord,
  ): Promise<CoreCourseComponent> {
    try {
      return await this.handlerOf(course)?.[getter]?.(injector, course);
    } catch (error) {
      this.logger.error(`The format "${course.format}" has no component`, error);

      return undefined;
    }
  }

  private handlerOf(course: CoreCourseRecord): CoreCourseFormatHandler | undefined {
    return this.getEnabledHandler(course.format ?? '');
  }
}
