import { Component, Input, type OnInit, inject } from '@angular/core';

import { CoreDirectivesModule } from '.@directives/directives.module';
import { CoreComponentsModule } from '.@components/components.module';
import { CorePipesModule } from '.@pipes/pipes.module';

import { CoreCourseModuleDelegate } from '../../providers/module-delegate';
import type { CoreCourseModuleRecord } from '../../server';
import { CoreCourseModuleDescriptionComponent } from '../module-description/module-description';

/** Says why an activity can't be used here, and leads to its page on the site. */
@Component({
  selector: 'core-course-unsupported-module',
  imports: [CoreComponentsModule, CoreCourseModuleDescriptionComponent, CoreDirectivesModule, CorePipesModule],
  templateUrl: 'unsupported-module.html',
  styleUrl: 'unsupported-module.scss',
})
export class CoreCourseUnsupportedModuleComponent implements OnInit {
  @Input() courseId?: number;
  @Input() module?: CoreCourseModuleRecord;

  isDisabledInSite = false;
  isSupportedByTheApp = false;

  private readonly delegate = inject(CoreCourseModuleDelegate);

  async ngOnInit(): Promise<void> {
    const type = this.module?.modname ?? '';
    this.isSupportedByTheApp = this.delegate.hasHandler(type);
    this.isDisabledInSite = await this.delegate.isTypeDisabledInSite(type);
  }
}
