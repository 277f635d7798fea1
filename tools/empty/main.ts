import { Component, provideZoneChangeDetection } from '@angular/core';
import { bootstrapApplication } from '@angular/platform-browser';
import { IonApp, IonContent, IonHeader, IonTitle, IonToolbar, provideIonicAngular } from '@ionic/angular';

/** The least that an application on the same framework shows: what ours takes to start is measured against it. */
@Component({
  selector: 'app-root',
  imports: [IonApp, IonContent, IonHeader, IonTitle, IonToolbar],
  template: `
    <ion-app>
      <ion-header>
        <ion-toolbar><ion-title>Empty</ion-title></ion-toolbar>
      </ion-header>
      <ion-content><p class="empty-application">Nothing to do</p></ion-content>
    </ion-app>
  `,
})
class EmptyApplication {}

void bootstrapApplication(EmptyApplication, {
  providers: [provideZoneChangeDetection({ eventCoalescing: true }), provideIonicAngular({ mode: 'md' })],
});
