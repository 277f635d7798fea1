import { Component, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreModalRef } from '@providers/nav/navigator';

declare module '@classes/pages' {
  interface CorePageParams {
    CoreLoginSiteHelpPage: {};
  }
}

/** Helps with finding and entering the address of a site. */
@Component({
  selector: 'page-core-login-site-help',
  imports: [CoreComponentsModule, CoreDirectivesModule, CorePipesModule, IonContent, IonHeader, IonTitle, IonToolbar],
  template: `<ion-header>
      <ion-toolbar core-back-button>
        <ion-title>{{ 'core.login.help' | translate }}</ion-title>
        <core-close-button slot="end" (click)="closeHelp()" />
      </ion-toolbar>
    </ion-header>
    <ion-content>
      <div class="core-padding core-text">
        <core-format-text [text]="'core.login.helpmelogin' | translate" [filter]="false" />
      </div>
    </ion-content>`,
})
export class CoreLoginSiteHelpPage {
  private readonly modal = inject(CoreModalRef);

  closeHelp(): void {
    void this.modal.dismiss();
  }
}
