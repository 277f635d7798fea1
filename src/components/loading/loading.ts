import { Component, Input } from '@angular/core';
import { IonSpinner } from '@ionic/angular/ion-spinner';

let lastId = 0;

/** Stands in for a page's content until its data is there. */
@Component({
  selector: 'core-loading',
  imports: [IonSpinner],
  templateUrl: 'loading.html',
  styleUrl: 'loading.scss',
})
export class CoreLoadingComponent {
  @Input() hideUntil: unknown;
  /** Ready text, shown under the spinner. */
  @Input() message?: string;

  protected readonly contentId = `core-loading-content-${++lastId}`;
}
