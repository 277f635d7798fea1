import { Component, inject } from '@angular/core';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreNavParams } from '@providers/nav/page-view';

import { AddonNotesListComponent } from '../../components/list/list';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonNotesListPage: { userId?: number; courseId: number };
  }
}

@Component({
  selector: 'page-addon-notes-list-page',
  imports: [AddonNotesListComponent, CoreDirectivesModule, CorePipesModule, IonHeader, IonTitle, IonToolbar],
  template: `<ion-header>
      <ion-toolbar core-back-button>
        <ion-title>{{ 'addon.notes.notes' | translate }}</ion-title>
      </ion-toolbar>
    </ion-header>
    <addon-notes-list [courseId]="params.courseId" [userId]="params.userId" />`,
})
export class AddonNotesListPage {
  readonly params = inject(CoreNavParams<'AddonNotesListPage'>).data;
}
