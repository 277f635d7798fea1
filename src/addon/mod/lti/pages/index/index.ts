/*
 * Puts the tool's component on a screen of its own, under a header with the activity's title. What
 * the component loads comes back through its dataRetrieved event, which the template hands to
 * updateData.
 */
import { Component } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreCourseIndexPage, type CoreCourseIndexPageParams } from '@core/course/classes/index-page';
import { CoreDirectivesModule } from '.@directives/directives.module';

import { AddonModLtiIndexComponent } from '../../components/index/index';

/**
 * Merges an entry into the shared CorePageParams interface, so that the compiler knows which
 * parameters belong to this page's name.
 */
declare module '@classes/pages' {
  interface CorePageParams {
    AddonModLtiIndexPage: CoreCourseIndexPageParams;
  }
}

/**
 * The class body is empty because title, module, courseId and updateData are all inherited.
 */
@Component({
  selector: 'page-addon-mod-lti-index',
  imports: [AddonModLtiIndexComponent, CoreDirectivesModule, IonContent, IonHeader, IonTitle, IonToolbar],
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
      <addon-mod-lti-index [module]="module" [courseId]="courseId" (dataRetrieved)="updateData($event)" />
    </ion-content>`,
})
export class AddonModLtiIndexPage extends CoreCourseIndexPage {}
