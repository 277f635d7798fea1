import { Component, EventEmitter, Input, Output, ViewChild } from '@angular/core';
import { IonRefresher } from '@ionic/angular/ion-refresher';
import { IonRefresherContent } from '@ionic/angular/ion-refresher-content';

import { flag } from '@classes/flag';
import { CoreTranslatePipe } from '@pipes/translate';

/** Loads a page's data again when it is pulled down. It stands first in the page's `ion-content`. */
@Component({
  selector: 'core-refresher',
  imports: [CoreTranslatePipe, IonRefresher, IonRefresherContent],
  template: `<ion-refresher slot="fixed" [disabled]="!enabled" (ionRefresh)="refresh.emit(this)">
    <ion-refresher-content [pullingText]="'core.pulltorefresh' | translate" />
  </ion-refresher>`,
  host: { slot: 'fixed' },
})
export class CoreRefresherComponent {
  @Input({ transform: flag }) enabled = true;

  /** Carries this component; call `complete()` when the data is there, or could not be loaded. */
  @Output() readonly refresh = new EventEmitter<CoreRefresherComponent>();

  @ViewChild(IonRefresher) private refresher!: IonRefresher;

  complete(): void {
    void (this.refresher as unknown as HTMLIonRefresherElement).complete();
  }
}
