/*
 * Lays out a course with the content of the plugin whose handler serves the course's format. A
 * change of inputs finds the record again and rebuilds two objects: args, which goes into the
 * request, and data, which becomes members of the template. Completion changes travel the other
 * way, from the plugin's script through a function in data to the output.
 */
import { Component, EventEmitter, Input, type OnChanges, Output, ViewChild, inject } from '@angular/core';

import { CoreCourseFormatDelegate } from '@core/course/providers/format-delegate';
import type { CoreCourseCompletionRecord, CoreCourseSectionRecord } from '@core/course/server';
import type { CoreCourseRecord } from '@core/courses/server';

import type { CoreSitePluginsHandlerRecord } from '../../classes/handler';
import { CoreSitePluginsProvider } from '../../providers/siteplugins';
import { CoreSitePluginsPluginContentComponent } from '../plugin-content/plugin-content';

/** The contents of a course, as a plugin lays them out. */
@Component({
  selector: 'core-site-plugins-course-format',
  imports: [CoreSitePluginsPluginContentComponent],
  template: `@if (record; as handler) {
    <core-site-plugins-plugin-content
      [component]="handler.plugin.component"
      [method]="handler.handlerSchema.method ?? ''"
      [args]="args"
      [initResult]="handler.initResult"
      [data]="data"
    />
  }`,
  styles: `
    :host {
      /* The course stands below an error. */
      --core-empty-height: 0;
      --core-empty-image: 96px;
    }
  `,
})
export class CoreSitePluginsCourseFormatComponent implements OnChanges {
  @ViewChild(CoreSitePluginsPluginContentComponent) content?: CoreSitePluginsPluginContentComponent;

  @Input() course!: CoreCourseRecord;
  @Input() sections: CoreCourseSectionRecord[] = [];
  @Input() downloadEnabled?: boolean;
  @Input() initialSectionId?: number;
  @Input() initialSectionNumber?: number;
  @Input() moduleId?: number;
  @Input() coreCourseFormatComponent?: unknown;
  @Output() completionChanged = new EventEmitter<CoreCourseCompletionRecord>();

  args: Record<string, unknown> = {};
  data: Record<string, unknown> = {};
  protected record?: CoreSitePluginsHandlerRecord;

  private readonly formats = inject(CoreCourseFormatDelegate);
  private readonly sitePlugins = inject(CoreSitePluginsProvider);

  /** Whoever can't see this has to reach the activities all the same. */
  get hasFailed(): boolean {
    // The nested component decides: a missing permission, an error, a template that failed or an
    // empty answer all count.
    return !!this.content?.hasFailed;
  }

  ngOnChanges(): void {
    const { course, sections, downloadEnabled, initialSectionId, initialSectionNumber, moduleId } = this;
    // The handler may be missing, which leaves the record to be looked up with an undefined name.
    const handler = this.formats.getEnabledHandler(course.format ?? '');
    this.record = this.sitePlugins.getHandlerRecord(handler?.name);
    // A new object each time, yet the content component compares it as JSON: the same course id
    // gives the same text and no new request.
    this.args = { courseid: course.id };
    // The content component compares these members one by one and copies changed ones into the
    // running template, without asking the site again.
    this.data = {
      course,
      sections,
      downloadEnabled,
      initialSectionId,
      initialSectionNumber,
      moduleId,
      coreCourseFormatComponent: this.coreCourseFormatComponent,
      // The script gets a plain function to call, so it needn't know that an emitter stands behind
      // it.
      completionChanged: (completion: CoreCourseCompletionRecord) => this.completionChanged.emit(completion),
    };
  }

  /** The user refreshes the page. */
  async doRefresh(): Promise<void> {
    await this.content?.refreshContent(false);
  }
}
