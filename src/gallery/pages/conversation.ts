import { Component } from '@angular/core';
import { IonFooter } from '@ionic/angular/ion-footer';

import { GALLERY_PARTS } from '../gallery-page';

@Component({
  selector: 'page-gallery-conversation',
  imports: [GALLERY_PARTS, IonFooter],
  template: `<ion-header>
      <ion-toolbar core-back-button><ion-title>Conversation</ion-title></ion-toolbar>
    </ion-header>
    <ion-content>
      <div class="core-narrow core-padding">
        <ul>
          @for (message of messages; track $index) {
            <li>{{ message }}</li>
          }
        </ul>
      </div>
    </ion-content>
    <ion-footer>
      <core-send-message-form placeholder="New message" showKeyboard="true" (onSubmit)="messages.push($event)" />
    </ion-footer>`,
})
export class GalleryConversationPage {
  protected readonly messages = ['Have you seen the new task?'];
}
