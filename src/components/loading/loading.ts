import { Component, Input } from '@angular/core';
import { IonSpinner } from '@ionic/angular/ion-spinner';

import { CoreTranslatePipe } from '@pipes/translate';

let lastId = 0;

/** Stands in for a page's content until its data is there. */
@Component({
  selector: 'core-loading',
  imports: [CoreTranslatePipe, IonSpinner],
  templateUrl: 'loading.html',
  styleUrl: 'loading.scss',
  host: { '[class.core-loading-waits]': '!hideUntil' },
})
export class CoreLoadingComponent {
  /** Anything that is there counts, such as an address. The text "false" stands for false. */
  @Input({ transform: (value: unknown) => !!value && value !== 'false' }) hideUntil = false;
  /** Ready text, shown under the spinner. */
  @Input() message?: string;

  protected readonly contentId = `core-loading-content-${++lastId}`;
}
