import { Component } from '@angular/core';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreCourseIndexPage, type CoreCourseIndexPageParams } from '@core/course/classes/index-page';
import { CoreDirectivesModule } from '.@directives/directives.module';

import { AddonModForumIndexComponent } from '../../components/index/index';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonModForumIndexPage: CoreCourseIndexPageParams;
  }
}

@Component({
  selector: 'page-addon-mod-forum-index',
  imports: [AddonModForumIndexComponent, CoreDirectivesModule, IonHeader, IonTitle, IonToolbar],
  template: `<ion-header>
      <ion-toolbar core-back-button>
        <ion-title>
          <core-format-text
            contextLevel="module"
            [text]="title"
            [contextInstanceId]="module.id"
            [courseId]="courseId"
          />
        </ion-title>
      </ion-toolbar>
    </ion-header>
    <addon-mod-forum-index [module]="module" [courseId]="courseId" (dataRetrieved)="updateData($event)" />`,
  styles: `
    /* The list scrolls in what the page has left for it. */
    addon-mod-forum-index {
      display: flex;
      flex: 1;
      flex-direction: column;
      min-height: 0;
    }
  `,
})
export class AddonModForumIndexPage extends CoreCourseIndexPage {}
