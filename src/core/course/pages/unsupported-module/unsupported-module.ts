/*
 * Shows a page for one course activity, using the module record and course id that it is opened
 * with. It can still give way while it is open: the callback handed to onSitePlugins waits for the
 * activity handlers and, if one now takes the module's type, runs that handler's action and
 * removes this page. Apart from that, the page only opens the module's description in full.
 */
import { Component, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavParams, CorePageVisibility } from '@providers/nav/page-view';
import { onSitePlugins } from '@providers/site-handlers';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreTextUtilsProvider } from '@providers/utils/text';

import { CoreCourseUnsupportedModuleComponent } from '../../components/unsupported-module/unsupported-module';
import { CoreCourseModuleDelegate } from '../../providers/module-delegate';
import type { CoreCourseModuleRecord } from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    CoreCourseUnsupportedModulePage: { module?: CoreCourseModuleRecord; courseId?: number };
  }
}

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
  private readonly modules = inject(CoreCourseModuleDelegate);
  private readonly navCtrl = inject(CoreNavController);
  private readonly page = inject(CorePageVisibility);
  private readonly params = inject(CoreNavParams<'CoreCourseUnsupportedModulePage'>);
  private readonly textUtils = inject(CoreTextUtilsProvider);
  private readonly translate = inject(CoreTranslateProvider);

  /**
   * Opened without a module, the page works on an empty record. The id and modname that the
   * methods read are then undefined, whatever the type says.
   */
  readonly module: CoreCourseModuleRecord = this.params.get('module') ?? ({} as CoreCourseModuleRecord);
  readonly courseId: number | undefined = this.params.get('courseId');

  constructor() {
    onSitePlugins(() => void this.openIfKnown());
  }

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

  /** A plugin of the site may bring the type after the page was opened. */
  private async openIfKnown(): Promise<void> {
    const { modules, module, courseId, navCtrl } = this;
    await modules.handlersLoaded();
    // The user may have left during the wait. Without the check of isShown, the action could open
    // a screen on top of whatever they have gone to since.
    if (this.page.isShown && modules.getEnabledHandler(module.modname)) {
      const { action } = modules.getDataForModule(module.modname, module, courseId!);
      await action?.(undefined, navCtrl, module, courseId!);
      // Comes after the awaited action, which gets the same navCtrl, so that the activity's own
      // screen is asked for before this page goes.
      await navCtrl.remove(this);
    }
  }
}
