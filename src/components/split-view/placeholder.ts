import { Component } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreBackButtonDirective } from '@directives/back-button';
import { CoreLandmarkDirective } from '@directives/landmark';
import { CoreTranslatePipe } from '@pipes/translate';

import { CoreEmptyBoxComponent } from '../empty-box/empty-box';

declare module '@classes/pages' {
  interface CorePageParams {
    CoreSplitViewPlaceholderPage: {};
  }
}

/** Stands beside a list of which nothing is open. */
@Component({
  selector: 'core-placeholder',
  imports: [
    CoreBackButtonDirective,
    CoreEmptyBoxComponent,
    CoreLandmarkDirective,
    CoreTranslatePipe,
    IonContent,
    IonHeader,
    IonTitle,
    IonToolbar,
  ],
  template: `<ion-header>
      <ion-toolbar core-back-button><ion-title aria-hidden="true">&nbsp;</ion-title></ion-toolbar>
    </ion-header>
    <ion-content>
      <core-empty-box icon="arrow-dropleft" [message]="'core.emptysplit' | translate" />
    </ion-content>`,
})
export class CoreSplitViewPlaceholderPage {}
