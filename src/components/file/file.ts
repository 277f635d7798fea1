import { Component, EventEmitter, Input, Output } from '@angular/core';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';

import type { CoreAttachment } from '@classes/attachment';
import { type Flag, flag, flagOn } from '@classes/flag';
import { CoreTranslatePipe } from '@pipes/translate';

import { CoreIconComponent } from '../icon/icon';

/** One file of the site: shows, downloads and opens it. */
@Component({
  selector: 'core-file',
  imports: [CoreIconComponent, CoreTranslatePipe, IonItem, IonLabel],
  templateUrl: 'file.html',
})
export class CoreFileComponent {
  @Input() file?: CoreAttachment | null;
  /** Who owns the downloaded copy. */
  @Input() component?: string | null;
  @Input() componentId?: number | string | null;
  @Input({ transform: flag }) canDelete: Flag = false;
  /** A copy on the device can't be trusted to be current. */
  @Input({ transform: flag }) alwaysDownload: Flag = false;
  @Input({ transform: flagOn }) canDownload: Flag = true;
  @Input({ transform: flagOn }) showSize: Flag = true;
  @Input({ transform: flagOn }) showTime: Flag = true;
  @Output() readonly onDelete = new EventEmitter<void>();

  delete(event: Event): void {
    event.preventDefault();
    event.stopPropagation();
    this.onDelete.emit();
  }
}
