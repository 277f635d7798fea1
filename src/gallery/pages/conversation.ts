import { Component, ViewChild } from '@angular/core';
import { IonFooter } from '@ionic/angular/ion-footer';

import { CoreUserComponentsModule } from '.@core/user/components/components.module';
import { CoreTalkComponent } from '@core/user/components/talk/talk';

import { GALLERY_PARTS } from '../gallery-page';

const AFTERNOON = new Date(2026, 0, 12, 17, 58).getTime();
const MINUTE = 60_000;
/** How long the site takes for a message, in milliseconds. */
const SENDING = 300;

@Component({
  selector: 'page-gallery-conversation',
  imports: [CoreUserComponentsModule, GALLERY_PARTS, IonFooter],
  template: `<ion-header>
      <ion-toolbar core-back-button><ion-title>Conversation</ion-title></ion-toolbar>
    </ion-header>
    <ion-content>
      <core-talk label="Messages">
        <core-talk-message
          *coreVirtualFor="let message of messages; let index = index; fromEnd: true"
          [time]="message.time"
          [text]="message.text"
          [notice]="message.notice"
          [noticeIcon]="message.icon ?? ''"
          [isForUser]="message.isForUser"
          [showDate]="!index"
          [name]="message.name ?? 'You'"
          [user]="{ fullname: message.name }"
          [showUserData]="!!message.name"
          [isMine]="!message.name"
          [showTail]="message.name !== messages[index + 1]?.name"
        />
      </core-talk>
    </ion-content>
    <ion-footer>
      <core-send-message-form placeholder="New message" showKeyboard="true" (onSubmit)="send($event)" />
    </ion-footer>`,
})
export class GalleryConversationPage {
  @ViewChild(CoreTalkComponent) private talk?: CoreTalkComponent<object>;

  protected messages: {
    time: number;
    text?: string;
    name?: string;
    notice?: string;
    icon?: string;
    isForUser?: boolean;
  }[] = [
    { time: AFTERNOON, notice: 'Ada Okafor has entered this chat', icon: 'fa-sign-in' },
    { time: AFTERNOON + MINUTE, text: 'Have you seen the new task?', name: 'Ada Okafor' },
    { time: AFTERNOON + 2 * MINUTE, notice: 'Ada Okafor beeps you', icon: 'notifications', isForUser: true },
  ];

  protected send(text: string): void {
    const message = { time: AFTERNOON + 3 * MINUTE, text };
    this.messages = [...this.messages, message];
    this.talk?.scrollToEnd();
    // The site has a record of its own, with its own time.
    const sent = { time: message.time + MINUTE, text };
    setTimeout(() => (this.messages = this.messages.map((other) => (other === message ? sent : other))), SENDING);
  }
}
