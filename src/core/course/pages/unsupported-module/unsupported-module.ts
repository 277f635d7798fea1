import { Component, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreTextUtilsProvider } from '@providers/utils/text';

import { CoreCourseUnsupportedModuleComponent } from '../../components/unsupported-module/unsupported-module';
import type { CoreCourseModuleRecord } from '../../server';

/** Stands in for the screen of an activity that the application can't show. */
@Component({
  selector: 'page-core-course-unsupported-module',
  imports: [
    CoreComponentsModule,
    CoreCourseUnsupportedModuleComponent,
    CoreDirectivesModule,
    CorePipesModule,
    IonContent,
    IonHeader,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'unsupported-module.html',
})
export class CoreCourseUnsupportedModulePage {
  private readonly params = inject(CoreNavParams);
  private readonly textUtils = inject(CoreTextUtilsProvider);
  private readonly translate = inject(CoreTranslateProvider);

  readonly module: CoreCourseModuleRecord = this.params.get('module') ?? ({} as CoreCourseModuleRecord);
  readonly courseId: number | undefined = this.params.get('courseId');

  expandDescription(): void {
    this.textUtils.expandText(
      this.translate.instant('core.description'),
      this.module.description ?? '',
      undefined,
      undefined,
      [],
      true,
      'module',
      this.module.id,
      this.courseId,
    );
  }
}
