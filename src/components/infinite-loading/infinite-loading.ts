import { Component, EventEmitter, Input, Output, signal } from '@angular/core';
import { IonButton } from '@ionic/angular/ion-button';
import { IonSpinner } from '@ionic/angular/ion-spinner';

import { flag } from '@classes/flag';
import { CoreTranslatePipe } from '@pipes/translate';

/** Loads the next page of a list when the user gets to its end, or asks for it. */
@Component({
  selector: 'core-infinite-loading',
  imports: [CoreTranslatePipe, IonButton, IonSpinner],
  template: `@if (loading()) {
      <div class="core-infinite-loading-spinner"><ion-spinner name="crescent" /></div>
    } @else if (enabled || error) {
      <ion-button expand="block" color="light" (click)="load()">
        {{ (error ? 'core.tryagain' : 'core.loadmore') | translate }}
      </ion-button>
    }`,
  styles: `
    :host {
      display: block;
      padding: 0 var(--space-4);
      text-align: center;
    }
  `,
})
export class CoreInfiniteLoadingComponent {
  /** There is more to load. */
  @Input({ transform: flag }) enabled = false;
  /** The last load failed: the next one is up to the user. */
  @Input({ transform: flag }) error = false;
  /** "top" where earlier items are loaded at the start of a list. */
  @Input() position?: string;

  /** Carries the function to call when the load has ended, whatever its outcome. */
  @Output() readonly action = new EventEmitter<() => void>();

  protected readonly loading = signal(false);

  protected load(): void {
    if (!this.loading()) {
      this.loading.set(true);
      this.action.emit(() => this.loading.set(false));
    }
  }
}
