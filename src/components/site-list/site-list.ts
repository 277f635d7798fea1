import { Component, EventEmitter, Input, Output } from '@angular/core';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';

import { CoreExternalContentDirective } from '@directives/external-content';
import { CoreTranslatePipe } from '@pipes/translate';
import type { CoreStoredSiteRecord } from '@providers/sites';

/** Accounts of the device, of which a tap chooses one. */
@Component({
  selector: 'core-site-list',
  imports: [CoreExternalContentDirective, CoreTranslatePipe, IonItem, IonLabel, IonList],
  template: `<ion-list>
    @for (site of sites; track site.id) {
      <ion-item button [detail]="false" (click)="siteSelected.emit(site)">
        <span slot="start" class="core-avatar">
          <img
            core-external-content
            [src]="site.avatar || 'assets/img/user-avatar.png'"
            [siteId]="site.id"
            [alt]="'core.pictureof' | translate: { $a: site.fullName }"
            (error)="site.avatar = ''"
          />
        </span>
        <ion-label>
          <h2>{{ site.fullName }}</h2>
          <p>{{ site.siteName }}</p>
          <p>{{ site.siteUrl }}</p>
        </ion-label>
      </ion-item>
    }
  </ion-list>`,
})
export class CoreSiteListComponent {
  /** Their names are plain text: see `CoreFilterProvider.formatSiteNames`. */
  @Input({ required: true }) sites!: CoreStoredSiteRecord[];
  @Output() readonly siteSelected = new EventEmitter<CoreStoredSiteRecord>();
}
