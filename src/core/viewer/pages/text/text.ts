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

/** Shows a text of a site, with its files, over the whole screen. */
@Component({
  selector: 'page-core-viewer-text',
  imports: [CoreComponentsModule, CoreDirectivesModule, CorePipesModule, IonContent, IonHeader, IonTitle, IonToolbar],
  templateUrl: 'text.html',
})
export class CoreViewerTextPage {
  private readonly modal = inject(CoreModalRef);
  private readonly params = inject(CoreNavParams);

  readonly title = this.params.get<string>('title');
  readonly content = this.params.get<string>('content');
  readonly component = this.params.get<string>('component');
  readonly componentId = this.params.get<string | number>('componentId');
  readonly files = this.params.get<CoreSiteFile[] | undefined>('files');
  readonly filter = this.params.get<boolean>('filter');
  readonly contextLevel = this.params.get<string>('contextLevel');
  readonly instanceId = this.params.get<string | number>('instanceId');
  readonly courseId = this.params.get<number>('courseId');

  closeModal(): void {
    void this.modal.dismiss();
  }
}
