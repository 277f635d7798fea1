import { Component } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreCourseIndexPage, type CoreCourseIndexPageParams } from '@core/course/classes/index-page';
import { CoreDirectivesModule } from '.@directives/directives.module';

import { AddonModAssignIndexComponent } from '../../components/index/index';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonModAssignIndexPage: CoreCourseIndexPageParams;
  }
}

@Component({
  selector: 'page-addon-mod-assign-index',
  imports: [
    AddonModAssignIndexComponent,
    CoreComponentsModule,
    CoreDirectivesModule,
    IonContent,
    IonHeader,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'index.html',
})
export class AddonModAssignIndexPage extends CoreCourseIndexPage {}
