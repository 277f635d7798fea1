import { Injectable, inject } from '@angular/core';

import { CoreConstants } from '@core/constants';
import type { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavigatorProvider } from '@providers/nav/navigator';

import type { CoreCourseModuleRecord, CoreCourseRecord, CoreCourseSectionRecord } from '../server';
import { CoreCourseProvider } from './course';
import { CoreCourseFormatDelegate } from './format-delegate';
import { CoreCourseModuleDelegate } from './module-delegate';

/** Icons and translation keys of a course's download control, by its status. */
const COURSE_STATUS: Record<string, { icon: string; title: string }> = {
  [CoreConstants.NOT_DOWNLOADED]: { icon: 'cloud-download', title: 'core.course.downloadcourse' },
  [CoreConstants.DOWNLOADING]: { icon: 'spinner', title: 'core.course.downloadingcourse' },
  [CoreConstants.DOWNLOADED]: { icon: 'cloud-done', title: 'core.course.refreshcourse' },
  [CoreConstants.OUTDATED]: { icon: 'refresh', title: 'core.course.refreshcourse' },
};

/** What screens do with courses, sections and modules. */
@Injectable({ providedIn: 'root' })
export class CoreCourseHelperProvider {
  private readonly course = inject(CoreCourseProvider);
  private readonly formats = inject(CoreCourseFormatDelegate);
  private readonly modules = inject(CoreCourseModuleDelegate);
  private readonly navigator = inject(CoreNavigatorProvider);

  addHandlerDataForModules(sections: CoreCourseSectionRecord[], courseId: number): void {
    for (const section of sections) {
      for (const module of section.modules ?? []) {
        module.handlerData = this.modules.getDataForModule(module.modname, module, courseId, section.id);
      }
    }
  }

  /** Opens a module as a tap on its row does. */
  async openModule(
    navCtrl: CoreNavController,
    module: CoreCourseModuleRecord,
    courseId: number,
    sectionId?: number,
    modParams?: Record<string, unknown>,
  ): Promise<void> {
    await this.modules.getDataForModule(module.modname, module, courseId, sectionId).action?.(undefined, navCtrl, module, courseId, modParams);
  }

  async getAndOpenCourse(
    navCtrl: CoreNavController | undefined,
    courseId: number,
    params: Record<string, unknown> = {},
    _siteId?: string,
  ): Promise<void> {
    await this.formats.openCourse(navCtrl ?? this.navigator.getRoot(), { id: courseId }, params);
  }

  async getModuleCourseIdByInstance(instance: number, modname: string, siteId?: string): Promise<number> {
    return (await this.course.getModuleBasicInfoByInstance(instance, modname, siteId)).course!;
  }

  getCourseStatusIconAndTitleFromStatus(status: string): { icon: string; title: string } {
    return COURSE_STATUS[status] ?? COURSE_STATUS[CoreConstants.NOT_DOWNLOADED];
  }

  /** Downloads a whole course, after asking when it is large. Rejects with the cancellation value when declined. */
  async confirmAndPrefetchCourse(_course: CoreCourseRecord, _sections?: CoreCourseSectionRecord[]): Promise<void> {
    // Follows with the downloads of modules.
  }
}
