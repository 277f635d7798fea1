import { Component, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import type { CoreSiteFile } from '@classes/attachment';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreModalRef } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';

declare module '@classes/pages' {
  interface CorePageParams {
    CoreViewerTextPage: {
      title: string;
      content: string;
      component?: string;
      componentId?: string | number;
      files?: CoreSiteFile[];
      filter?: boolean;
      contextLevel?: string;
      instanceId?: string | number;
      courseId?: number;
    };
  }
}

/** Shows a text of a site, with its files, over the whole screen. */
@Component({
  selector: 'page-core-viewer-text',
  imports: [CoreComponentsModule, CoreDirectivesModule, CorePipesModule, IonContent, IonHeader, IonTitle, IonToolbar],
  templateUrl: 'text.html',
})
export class CoreViewerTextPage {
  private readonly modal = inject(CoreModalRef);
  private readonly params = inject(CoreNavParams<'CoreViewerTextPage'>);

  readonly title = this.params.get('title');
  readonly content = this.params.get('content');
  readonly component = this.params.get('component');
  readonly componentId = this.params.get('componentId');
  readonly files = this.params.get('files');
  readonly filter = this.params.get('filter');
  readonly contextLevel = this.params.get('contextLevel');
  readonly instanceId = this.params.get('instanceId');
  readonly courseId = this.params.get('courseId');

  closeModal(): void {
    void this.modal.dismiss();
  }
}
