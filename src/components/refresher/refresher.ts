import { Component, EventEmitter, Input, Output, ViewChild, signal } from '@angular/core';
import { IonRefresher } from '@ionic/angular/ion-refresher';
import { IonRefresherContent } from '@ionic/angular/ion-refresher-content';
import { IonSpinner } from '@ionic/angular/ion-spinner';

import { type Flag, flag } from '@classes/flag';
import { CoreTranslatePipe } from '@pipes/translate';

import { CoreIconComponent } from '../icon/icon';
import { CoreNavBarButtonsComponent } from '../navbar-buttons/navbar-buttons';

/**
 * Loads a page's data again: when its content is pulled down or, with a mouse or a keyboard, by a button in its header.
 * It stands first in the `ion-content`.
 */
@Component({
  selector: 'core-refresher',
  imports: [
    CoreIconComponent,
    CoreNavBarButtonsComponent,
    CoreTranslatePipe,
    IonRefresher,
    IonRefresherContent,
    IonSpinner,
  ],
  templateUrl: 'refresher.html',
  styleUrl: 'refresher.scss',
  host: { slot: 'fixed' },
})
export class CoreRefresherComponent {
  @Input({ transform: flag }) enabled: Flag = true;

  /** Carries this component; call `complete()` when the data is there, or could not be loaded. */
  @Output() readonly refresh = new EventEmitter<CoreRefresherComponent>();

  protected readonly busy = signal(false);

  @ViewChild(IonRefresher) private refresher!: IonRefresher;
  private pulled = false;

  complete(): void {
    this.busy.set(false);
    if (this.pulled) {
      this.pulled = false;
      void (this.refresher as unknown as { el: HTMLIonRefresherElement }).el.complete();
    }
  }

  protected start(pulled: boolean): void {
    this.pulled ||= pulled;
    if (!this.busy()) {
      this.busy.set(true);
      this.refresh.emit(this);
    }
  }
}
