/*
 * The page around the package component, with a back button and the title in its header. The class
 * is empty: `module`, `courseId`, `title` and `updateData` come from `CoreCourseIndexPage`. Data
 * goes down to the component as inputs, and the record it loads comes back through `dataRetrieved`
 * to `updateData`.
 */
import { Component } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreCourseIndexPage, type CoreCourseIndexPageParams } from '@core/course/classes/index-page';
import { CoreDirectivesModule } from '.@directives/directives.module';

import { AddonModImscpIndexComponent } from '../../components/index/index';

/**
 * Merges this page into the shared interface of page parameters, so that they can be checked by
 * the page's name.
 */
declare module '@classes/pages' {
  interface CorePageParams {
    AddonModImscpIndexPage: CoreCourseIndexPageParams;
  }
}

@Component({
  selector: 'page-addon-mod-imscp-index',
  imports: [AddonModImscpIndexComponent, CoreDirectivesModule, IonContent, IonHeader, IonTitle, IonToolbar],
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
    <ion-content>
      <addon-mod-imscp-index [module]="module" [courseId]="courseId" (dataRetrieved)="updateData($event)" />
    </ion-content>`,
})
export class AddonModImscpIndexPage extends CoreCourseIndexPage {}
