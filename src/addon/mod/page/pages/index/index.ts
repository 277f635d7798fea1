/*
 * Gives the page activity's component a screen with a header. The class adds nothing of its own:
 * the state and behaviour it shares with the screens of other activities come from
 * CoreCourseIndexPage.
 */
import { Component } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreCourseIndexPage } from '@core/course/classes/index-page';
import { CoreDirectivesModule } from '.@directives/directives.module';

import { AddonModPageIndexComponent } from '../../components/index/index';

@Component({
  selector: 'page-addon-mod-page-index',
  imports: [AddonModPageIndexComponent, CoreDirectivesModule, IonContent, IonHeader, IonTitle, IonToolbar],
  templateUrl: 'index.html',
})
export class AddonModPageIndexPage extends CoreCourseIndexPage {}
