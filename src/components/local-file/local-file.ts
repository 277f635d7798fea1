import { Component, EventEmitter, Input, Output } from '@angular/core';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';

import type { CoreAttachment } from '@classes/attachment';
import { type Flag, flag } from '@classes/flag';

/** One file of the device: shows and opens it, and lets the user rename and delete it. */
@Component({
  selector: 'core-local-file',
  imports: [IonItem, IonLabel],
  template: `<ion-item>
    <ion-label>
      <h2>{{ file?.name }}</h2>
    </ion-label>
  </ion-item>`,
})
export class CoreLocalFileComponent {
  @Input() file?: CoreAttachment | null;
  /** Offers renaming and deleting. */
  @Input({ transform: flag }) manage: Flag = false;
  /** A tap only tells the screen. */
  @Input({ transform: flag }) overrideClick: Flag = false;
  /** The file is gone from the device. */
  @Output() readonly onDelete = new EventEmitter<void>();
  @Output() readonly onRename = new EventEmitter<{ file: CoreAttachment }>();
  @Output() readonly onClick = new EventEmitter<void>();
}
