import { Component, Injector, Input, type OnChanges, ViewChild, inject } from '@angular/core';

import { CoreDynamicComponent } from '@components/dynamic-component/dynamic-component';
import type { CoreCourseRecord } from '@core/courses/server';

import type { CoreCourseComponent } from '../../providers/format-delegate';
import { CoreCourseModuleDelegate, type CoreCourseModuleMainComponent } from '../../providers/module-delegate';
import type { CoreCourseSectionRecord } from '../../server';

/** Shows a course that is one activity as that activity. */
@Component({
  selector: 'core-course-format-single-activity',
  imports: [CoreDynamicComponent],
  template: '<core-dynamic-component [component]="componentClass" [data]="data" />',
})
export class CoreCourseFormatSingleActivityComponent implements OnChanges {
  @Input() course?: CoreCourseRecord;
  @Input() sections?: CoreCourseSectionRecord[];

  @ViewChild(CoreDynamicComponent) dynamicComponent?: CoreDynamicComponent;

  componentClass?: CoreCourseComponent;
  data: Record<string, unknown> = {};

  private readonly delegate = inject(CoreCourseModuleDelegate);
  private readonly injector = inject(Injector);

  private get activity(): CoreCourseModuleMainComponent | undefined {
    return this.dynamicComponent?.instance;
  }

  async ngOnChanges(): Promise<void> {
    const { course, sections } = this;
    const modules = (sections ?? []).flatMap((section) => section.modules);
    const module = modules.find(({ uservisible }) => uservisible !== false) ?? modules[0];
    if (!course || !module) {
      this.componentClass = undefined;

      return;
    }

    const component = await this.delegate.getMainComponentForModule(this.injector, course, module);
    if (sections === this.sections) {
      this.data = { courseId: course.id, module };
      this.componentClass = component;
    }
  }

  async doRefresh(): Promise<void> {
    await this.activity?.doRefresh?.();
  }

  ionViewDidEnter(): void {
    this.activity?.ionViewDidEnter?.();
  }

  ionViewDidLeave(): void {
    this.activity?.ionViewDidLeave?.();
  }
}
