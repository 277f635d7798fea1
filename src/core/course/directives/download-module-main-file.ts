import { Directive, ElementRef, Input, inject } from '@angular/core';

import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { CoreCourseProvider } from '../providers/course';
import { CoreCourseHelperProvider } from '../providers/helper';
import type { CoreCourseModuleContentRecord, CoreCourseModuleRecord } from '../server';

/** Makes an element open the file that a module consists of, and download it first where that is needed. */
@Directive({ selector: '[core-course-download-module-main-file]' })
export class CoreCourseDownloadModuleMainFileDirective {
  @Input() module?: CoreCourseModuleRecord;
  /** Without a record at hand. */
  @Input() moduleId?: number | string;
  @Input() courseId?: number | string;
  @Input() component?: string;
  @Input() componentId?: number | string;
  /** The module's own contents when unset. */
  @Input() files?: CoreCourseModuleContentRecord[];

  private readonly course = inject(CoreCourseProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly helper = inject(CoreCourseHelperProvider);
  private busy = false;

  constructor() {
    inject<ElementRef<HTMLElement>>(ElementRef).nativeElement.addEventListener(
      'click',
      (event) => void this.open(event),
    );
  }

  private async open(event: Event): Promise<void> {
    event.preventDefault();
    event.stopPropagation();
    if (this.busy || !(this.module || this.moduleId)) {
      return;
    }
    this.busy = true;
    const loading = this.domUtils.showModalLoading();
    try {
      const courseId = Number(this.courseId);
      const module = this.module ?? (await this.course.getModule(Number(this.moduleId), courseId));
      await this.helper.downloadModuleAndOpenFile(
        module,
        courseId,
        this.component,
        this.componentId,
        this.files,
        undefined,
        loading.throwIfAbandoned,
      );
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'core.errordownloading', true);
    } finally {
      this.busy = false;
      loading.dismiss();
    }
  }
}
