import { Component, Input } from '@angular/core';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';

import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePlainPipe } from '@pipes/plain';

import type { CoreTagFeedItem } from '../../feed-area';

/** Things that carry a tag, each with a link to it. */
@Component({
  selector: 'core-tag-feed',
  imports: [CoreDirectivesModule, CorePlainPipe, IonItem, IonLabel, IonList],
  template: `@if (items?.length) {
    <ion-list>
      @for (item of items; track $index) {
        <ion-item core-link capture="true" [detail]="true" [href]="item.url" [attr.href]="item.url">
          @if (item.avatarUrl) {
            <span slot="start" class="core-avatar">
              <img core-external-content alt="" [src]="item.avatarUrl" (error)="item.avatarUrl = NOBODY" />
            </span>
          }
          @if (item.iconUrl) {
            <img slot="start" class="core-module-icon" core-external-content alt="" [src]="item.iconUrl" />
          }
          <ion-label class="ion-text-wrap">
            <h2 dir="auto">{{ item.heading | corePlain }}</h2>
            @for (detail of item.details; track $index) {
              <p dir="auto">{{ detail | corePlain }}</p>
            }
          </ion-label>
        </ion-item>
      }
    </ion-list>
  }`,
  styles: `
    .core-module-icon {
      width: 24px;
      height: 24px;
    }
  `,
})
export class CoreTagFeedComponent {
  @Input() items?: CoreTagFeedItem[] | null;

  protected readonly NOBODY = 'assets/img/user-avatar.png';
}
