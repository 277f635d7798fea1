/*
 * Draws the users among the things that carry a tag, each with picture and name and a link to the
 * user. The list comes ready through `items`; nothing is fetched here.
 */
import { Component, Input } from '@angular/core';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';

import { CoreDirectivesModule } from '.@directives/directives.module';

import type { CoreUserSummaryRecord } from '../../server';
import { CoreUserAvatarComponent } from '../user-avatar/user-avatar';

/** Users who have a tag, in a list of tagged things. */
@Component({
  selector: 'core-user-tag-area',
  imports: [CoreDirectivesModule, CoreUserAvatarComponent, IonItem, IonLabel, IonList],
  template: `@if (items.length) {
    <ion-list>
      @for (user of items; track user.id) {
        <ion-item button core-user-link [userId]="user.id">
          <span slot="start" core-user-avatar [user]="user"></span>
          <ion-label>
            <h2>{{ user.fullname }}</h2>
          </ion-label>
        </ion-item>
      }
    </ion-list>
  }`,
})
export class CoreUserTagAreaComponent {
  /**
   * While empty, not even the list element is drawn. Rows are tracked by user id, so each user
   * should be in it once.
   */
  @Input() items: CoreUserSummaryRecord[] = [];
}
