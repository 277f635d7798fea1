import { Component, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreSitesProvider } from '@providers/sites';

import { CoreCoursesComponentsModule } from '../../components/components.module';

/** The first thing that a signed-in user sees. */
@Component({
  selector: 'page-core-courses-dashboard',
  imports: [CoreCoursesComponentsModule, IonContent, IonHeader, IonTitle, IonToolbar],
  template: `<ion-header>
      <ion-toolbar>
        <ion-title>{{ siteName }}</ion-title>
      </ion-toolbar>
    </ion-header>
    <ion-content>
      <core-courses-my-courses />
    </ion-content>`,
})
export class CoreCoursesDashboardPage {
  siteName = inject(CoreSitesProvider).getCurrentSite()?.getSiteName() ?? '';
}
