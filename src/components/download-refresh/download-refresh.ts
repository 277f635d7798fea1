import { Component, EventEmitter, Input, Output } from '@angular/core';
import { IonSpinner } from '@ionic/angular/ion-spinner';

import { type Flag, flag } from '@classes/flag';
import { CoreConstants } from '@core/constants';
import { CoreTranslatePipe } from '@pipes/translate';

import { CoreIconComponent } from '../icon/icon';

/** Shows whether something has been downloaded, and lets the user download it or fetch it again. */
@Component({
  selector: 'core-download-refresh',
  imports: [CoreIconComponent, CoreTranslatePipe, IonSpinner],
  templateUrl: 'download-refresh.html',
  styleUrl: 'download-refresh.scss',
})
export class CoreDownloadRefreshComponent {
  /** What it belongs to, for those who only hear the button. */
  @Input() name = '';
  @Input() status?: string | null;
  /** Nothing but work that is going on is shown without it. */
  @Input({ transform: flag }) enabled: Flag = false;
  @Input({ transform: flag }) loading: Flag = false;
  /** What has been downloaded is known to be current. */
  @Input({ transform: flag }) canTrustDownload: Flag = false;
  /** Emits true when the user wants to fetch it again, and false for the first download. */
  @Output() readonly action = new EventEmitter<boolean>();

  get shown(): 'spinner' | 'download' | 'refresh' | 'downloaded' | undefined {
    if (this.loading || this.status === CoreConstants.DOWNLOADING) {
      return 'spinner';
    }
    if (!this.enabled) {
      return undefined;
    }
    switch (this.status) {
      case CoreConstants.NOT_DOWNLOADED:
        return 'download';
      case CoreConstants.OUTDATED:
        return 'refresh';
      case CoreConstants.DOWNLOADED:
        return this.canTrustDownload ? 'downloaded' : 'refresh';
      default:
        return undefined;
    }
  }

  /** The row around the button must not take the press for its own. */
  download(event: Event, refresh: boolean): void {
    event.preventDefault();
    event.stopPropagation();
    this.action.emit(refresh);
  }
}
