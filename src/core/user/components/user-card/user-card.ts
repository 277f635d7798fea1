import { Component, Input } from '@angular/core';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';

import type { CoreUserSummaryRecord } from '../../server';
import { CoreUserAvatarComponent } from '../user-avatar/user-avatar';

/** Says whom a screen is about, when it is somebody else. */
@Component({
  selector: 'core-user-card',
  imports: [CoreUserAvatarComponent, IonItem, IonLabel, IonList],
  template: `<ion-list>
    <ion-item>
      <span slot="start" core-user-avatar [user]="user" [courseId]="courseId"></span>
      <ion-label>
        <h2>{{ user.fullname }}</h2>
      </ion-label>
    </ion-item>
  </ion-list>`,
})
export class CoreUserCardComponent {
  @Input({ required: true }) user!: CoreUserSummaryRecord;
  /** The avatar opens the profile as that of a participant of the course. */
  @Input() courseId?: number;
}
