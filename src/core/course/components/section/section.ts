import { Component, EventEmitter, Input, type OnChanges, Output, inject } from '@angular/core';

import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreTextUtilsProvider } from '@providers/utils/text';

import { sumContentsSize } from '../../classes/contents-size';
import { CoreCourseProvider, isShown } from '../../providers/course';
import type { CoreCourseModuleStatusChange } from '../../providers/module-prefetch-delegate';
import type { CoreCourseCompletionRecord, CoreCourseModuleRecord, CoreCourseSectionRecord } from '../../server';
import { CoreCourseModuleChunkComponent } from './module-chunk';
import { CoreCourseSectionDownloadComponent } from './section-download';

const CHUNK = 20;

/** One section of a course: its name where several stand below one another, its summary and its activities. */
@Component({
  selector: 'core-course-section',
  imports: [CoreCourseModuleChunkComponent, CoreCourseSectionDownloadComponent, CoreDirectivesModule, CorePipesModule],
  templateUrl: 'section.html',
  styleUrl: 'section.scss',
})
export class CoreCourseSectionComponent implements OnChanges {
  @Input({ required: true }) section!: CoreCourseSectionRecord;
  @Input({ required: true }) courseId!: number;
  @Input() showName = false;
  @Input() downloadEnabled = false;
  /** A module whose row has to be there at once. */
  @Input() moduleId?: number | string;

  @Output() readonly completionChanged = new EventEmitter<CoreCourseCompletionRecord>();
  @Output() readonly statusChanged = new EventEmitter<CoreCourseModuleStatusChange>();
  /** The user wants the section on the device; true to replace what is there. */
  @Output() readonly download = new EventEmitter<boolean>();

  size = '';
  chunks: { modules: CoreCourseModuleRecord[]; eager: boolean }[] = [];

  private readonly textUtils = inject(CoreTextUtilsProvider);

  get isListed(): boolean {
    return isListed(this.section);
  }

  get isHidden(): boolean {
    return !isShown(this.section.visible) && this.section.uservisible !== false;
  }

  ngOnChanges(): void {
    const size = sumContentsSize(this.section.modules);
    this.size = size ? this.textUtils.bytesToSize(size) : '';
    const modules = (this.section.modules ?? []).filter(({ visibleoncoursepage }) => isShown(visibleoncoursepage));
    this.chunks = Array.from({ length: Math.ceil(modules.length / CHUNK) }, (_, index) => {
      const chunk = modules.slice(index * CHUNK, (index + 1) * CHUNK);

      return { modules: chunk, eager: chunk.some(({ id }) => id === Number(this.moduleId)) };
    });
  }
}

/** Whether a section has a place on the course page. */
export function isListed({ id, hiddenbynumsections }: CoreCourseSectionRecord): boolean {
  return !Number(hiddenbynumsections ?? 0) && Number(id) !== CoreCourseProvider.STEALTH_MODULES_SECTION_ID;
}
