import { NgModule, inject } from '@angular/core';

import { CoreCourseModuleDelegate } from '@core/course/providers/module-delegate';

/** Labels are texts between the activities of a course. They stand there to be read and open nothing. */
@NgModule()
export class AddonModLabelModule {
  constructor() {
    inject(CoreCourseModuleDelegate).registerHandler({
      name: 'AddonModLabel',
      modName: 'label',
      getData: ({ description, name }) => ({ title: description || name, class: 'core-mod-label' }),
    });
  }
}
