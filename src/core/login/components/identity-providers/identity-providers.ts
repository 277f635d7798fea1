import { Component, EventEmitter, Input, Output } from '@angular/core';
import { IonButton } from '@ionic/angular/ion-button';

import type { CoreLoginIdentityProviderRecord } from '@classes/server';
import { CorePipesModule } from '.@pipes/pipes.module';

/** Offers the accounts elsewhere with which the users of a site can sign in. */
@Component({
  selector: 'core-login-identity-providers',
  imports: [CorePipesModule, IonButton],
  template: `@if (providers.length) {
    <h2 class="core-heading">{{ 'core.login.potentialidps' | translate }}</h2>
    @for (provider of providers; track provider) {
      <ion-button expand="block" fill="outline" [attr.title]="provider.name" (click)="chosen.emit(provider)">
        @if (provider.iconurl) {
          <img #icon slot="start" [src]="provider.iconurl" alt="" width="32" height="32" (error)="icon.hidden = true" />
        }
        {{ provider.name }}
      </ion-button>
    }
  }`,
})
export class CoreLoginIdentityProvidersComponent {
  @Input({ required: true }) providers!: CoreLoginIdentityProviderRecord[];
  @Output() readonly chosen = new EventEmitter<CoreLoginIdentityProviderRecord>();
}
