/*
 * Shows a single toggle for the user's answer on programs of the site. The toggle takes its state
 * from the permission provider, and a change goes through change(), which hands a new answer back
 * to that provider and shows an error dialog when this fails. The page keeps no copy of the
 * answer, so the provider stays its one source.
 */
import { Component, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonItem } from '@ionic/angular/ion-item';
import { IonList } from '@ionic/angular/ion-list';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToggle } from '@ionic/angular/ion-toggle';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { CoreSitePluginsPermissionProvider } from '../../providers/permission';

declare module '@classes/pages' {
  interface CorePageParams {
    CoreSitePluginsPermissionPage: {};
  }
}

/** Where the user changes whether programs of the site may run. */
@Component({
  selector: 'page-core-site-plugins-permission',
  imports: [
    CoreDirectivesModule,
    CorePipesModule,
    IonContent,
    IonHeader,
    IonItem,
    IonList,
    IonTitle,
    IonToggle,
    IonToolbar,
  ],
  template: `<ion-header>
      <ion-toolbar core-back-button>
        <ion-title>{{ 'core.siteplugins.programs' | translate }}</ion-title>
      </ion-toolbar>
    </ion-header>
    <ion-content>
      <ion-list>
        <ion-item>
          <ion-toggle [checked]="!!permission.isAllowed()" (ionChange)="change($event.detail.checked)">
            <h2>{{ 'core.siteplugins.allowprograms' | translate: { $a: permission.getSiteName() } }}</h2>
            <p>{{ 'core.siteplugins.allowprogramstext' | translate }}</p>
          </ion-toggle>
        </ion-item>
      </ion-list>
    </ion-content>`,
})
export class CoreSitePluginsPermissionPage {
  protected readonly permission = inject(CoreSitePluginsPermissionProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);

  protected async change(isAllowed: boolean): Promise<void> {
    // The double negation reads an empty answer as false, just as the template does. An event that
    // merely repeats the current state, such as false while nothing has been answered, therefore
    // never reaches the provider.
    if (isAllowed !== !!this.permission.isAllowed()) {
      // The catch sits on the answer itself, so a failure ends in the dialog and not in an
      // unhandled rejection from the template's event.
      await this.permission.answer(isAllowed).catch((error) => this.domUtils.showErrorModal(error));
    }
  }
}
