import { Component, Input, type OnInit, inject } from '@angular/core';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';

import { CoreSitesProvider } from '@providers/sites';

import { CoreUserProvider } from '../../providers/user';
import type { CoreUserSummaryRecord } from '../../server';
import { CoreUserAvatarComponent } from '../user-avatar/user-avatar';

/** Says whom a screen is about, when it is somebody else. */
@Component({
  selector: 'core-user-card',
  imports: [CoreUserAvatarComponent, IonItem, IonLabel, IonList],
  template: `@if (user) {
    <ion-list>
      <ion-item>
        <span slot="start" core-user-avatar [user]="user" [courseId]="courseId"></span>
        <ion-label>
          <h2>{{ user.fullname }}</h2>
        </ion-label>
      </ion-item>
    </ion-list>
  }`,
})
export class CoreUserCardComponent implements OnInit {
  @Input() user?: CoreUserSummaryRecord;
  /** In place of the record, where the screen has none. */
  @Input() userId?: number;
  /** The avatar opens the profile as that of a participant of the course. */
  @Input() courseId?: number;

  private readonly site = inject(CoreSitesProvider).getCurrentSite();
  private readonly users = inject(CoreUserProvider);

  async ngOnInit(): Promise<void> {
    const { userId, courseId, site } = this;
    if (userId && userId !== site?.getUserId()) {
      this.user = await this.users.getProfile(userId, courseId, true, site?.getId()).catch(() => undefined);
    }
  }
}
