/*
 * Gives the participants of one course a page of its own, with a title and a back button, and
 * leaves the list itself to `CoreUserParticipantsComponent`.
 */
import { Component, inject } from '@angular/core';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreNavParams } from '@providers/nav/page-view';

import { CoreUserParticipantsComponent } from '../../components/participants/participants';

/**
 * Makes `courseId` a typed and required parameter for whoever opens the page by its name.
 */
declare module '@classes/pages' {
  interface CorePageParams {
    CoreUserParticipantsPage: { courseId: number };
  }
}

@Component({
  selector: 'page-core-user-participants',
  imports: [CoreDirectivesModule, CorePipesModule, CoreUserParticipantsComponent, IonHeader, IonTitle, IonToolbar],
  template: `<ion-header>
      <ion-toolbar core-back-button>
        <ion-title>{{ 'core.user.participants' | translate }}</ion-title>
      </ion-toolbar>
    </ion-header>
    <core-user-participants [courseId]="courseId" />`,
  styles: `
    core-user-participants {
      flex: 1;
      min-height: 0;
    }
  `,
})
export class CoreUserParticipantsPage {
  /**
   * Read once, when the page is created, and passed on as it is. The styles above let the list
   * fill the height below the header and scroll within it.
   */
  readonly courseId: number = inject(CoreNavParams<'CoreUserParticipantsPage'>).get('courseId');
}
