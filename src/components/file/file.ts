import {
  Component,
  ElementRef,
  EventEmitter,
  Input,
  type OnChanges,
  type OnDestroy,
  type OnInit,
  Output,
  type SimpleChanges,
  inject,
} from '@angular/core';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';

import type { CoreAttachment } from '@classes/attachment';
import { type Flag, flag, flagOn } from '@classes/flag';
import { CoreConstants, type CoreDownloadStatus } from '@core/constants';
import { CoreBytesToSizePipe } from '@pipes/bytes-to-size';
import { CoreFormatDatePipe } from '@pipes/format-date';
import { CoreTranslatePipe } from '@pipes/translate';
import { type CoreEventObserver, CoreEventsProvider } from '@providers/events';
import { CoreFileProvider } from '@providers/file';
import { CoreFileHelperProvider } from '@providers/file-helper';
import { CoreFilepoolProvider } from '@providers/filepool';
import { CoreSiteFileOpener } from '@providers/site-file-opener';
import { CoreSitesProvider } from '@providers/sites';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { CoreMimetypeUtilsProvider } from '@providers/utils/mimetype';
import { CoreUtilsProvider } from '@providers/utils/utils';

import { CoreDownloadRefreshComponent } from '../download-refresh/download-refresh';
import { CoreIconComponent } from '../icon/icon';

/** One file of the site: shows, downloads and opens it. */
@Component({
  selector: 'core-file',
  imports: [
    CoreBytesToSizePipe,
    CoreDownloadRefreshComponent,
    CoreFormatDatePipe,
    CoreIconComponent,
    CoreTranslatePipe,
    IonItem,
    IonLabel,
  ],
  templateUrl: 'file.html',
  styleUrl: 'file.scss',
})
export class CoreFileComponent implements OnChanges, OnDestroy, OnInit {
  /** One that is kept on the device until it can be sent has a `name`. */
  @Input() file?: CoreAttachment | null;
  /** The owner of the stored copy. */
  @Input() component?: string | null;
  @Input() componentId?: number | string | null;
  @Input({ transform: flag }) canDelete: Flag = false;
  /** A copy on the device can't be trusted to be current. */
  @Input({ transform: flag }) alwaysDownload: Flag = false;
  @Input({ transform: flagOn }) canDownload: Flag = true;
  @Input({ transform: flagOn }) showSize: Flag = true;
  @Input({ transform: flagOn }) showTime: Flag = true;
  @Output() readonly onDelete = new EventEmitter<void>();

  fileName = '';
  fileIcon = '';
  /** In bytes. */
  fileSize?: number;
  /** In milliseconds. */
  timemodified?: number;
  /** Nothing until the pool has answered, or when the file can't be downloaded. */
  state?: CoreDownloadStatus;
  isDownloading = false;

  /** Its buttons are entries of the list, too. */
  protected isInList = false;

  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly fileHelper = inject(CoreFileHelperProvider);
  private readonly fileProvider = inject(CoreFileProvider);
  private readonly filepool = inject(CoreFilepoolProvider);
  private readonly mimetypeUtils = inject(CoreMimetypeUtilsProvider);
  private readonly opener = inject(CoreSiteFileOpener);
  private readonly site = inject(CoreSitesProvider).getCurrentSite();
  private readonly utils = inject(CoreUtilsProvider);
  private observer?: CoreEventObserver;
  /** Another file has taken the place of the one that a late answer is about. */
  private generation = 0;

  ngOnInit(): void {
    this.isInList = !!this.element.closest('ion-list');
  }

  ngOnChanges(changes: SimpleChanges): void {
    if (changes['file'] || changes['canDownload']) {
      this.fileName = this.file?.filename ?? this.file?.name ?? '';
      this.fileIcon = this.mimetypeUtils.getIconForFile(this.fileName, this.file?.mimetype);
      this.fileSize = this.file?.filesize;
      this.timemodified = this.file?.timemodified && this.file.timemodified * 1000;
      if (changes['file']?.previousValue?.fileurl !== this.file?.fileurl) {
        // For a newer record of the same file the button stays, which may have the focus.
        this.state = undefined;
      }
      this.showState();
    }
  }

  ngOnDestroy(): void {
    this.generation++;
    this.observer?.off();
  }

  /** Downloads the file, or with `openAfterDownload` opens it and downloads it only where there is no copy. */
  async download(event?: Event | boolean, openAfterDownload = false): Promise<void> {
    if (event instanceof Event) {
      event.preventDefault();
      event.stopPropagation();
    }
    if (!this.file || this.isDownloading) {
      return;
    }
    this.isDownloading = true;

    try {
      if (openAfterDownload) {
        await this.open(this.file);
      } else {
        await this.fetch(this.file);
      }
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'core.errordownloading', true);
    } finally {
      this.isDownloading = false;
      await this.updateState();
    }
  }

  delete(event: Event): void {
    event.preventDefault();
    event.stopPropagation();
    this.onDelete.emit();
  }

  private async open(file: CoreAttachment): Promise<void> {
    const { site } = this;

    if (file.name && file.fullPath) {
      await this.fileHelper.openFile(file.fullPath, file.mimetype);
    } else if (file.fileurl && !this.canDownload) {
      await (site?.openInBrowserWithAutoLoginIfSameSite(file.fileurl) ?? this.utils.openInBrowser(file.fileurl));
    } else if (file.fileurl) {
      await this.opener.open(
        file,
        { siteId: site?.getId(), component: this.component, componentId: this.componentId },
        true,
      );
    }
  }

  private async fetch(file: CoreAttachment): Promise<void> {
    const siteId = this.site!.getId();
    await this.opener.confirmDownload(file, siteId);
    await this.filepool.downloadFile(
      siteId,
      file.fileurl!,
      this.component ?? undefined,
      this.componentId ?? undefined,
      // Somebody who refreshes a file doesn't trust its time of change.
      { force: true, timemodified: file.timemodified, isexternalfile: file.isexternalfile },
    );
  }

  private showState(): void {
    const generation = ++this.generation;
    this.observer?.off();
    this.observer = undefined;
    const { file, site } = this;

    if (file?.name && file.fullPath) {
      this.fileProvider.getFileInfo(file.fullPath).then(
        ({ size, timemodified }) =>
          generation === this.generation && Object.assign(this, { fileSize: size, timemodified }),
        () => undefined,
      );
    }
    if (file?.fileurl && this.canDownload && site?.canDownloadFiles()) {
      void this.updateState();
      this.filepool.getFileEventNameByUrl(site.getId(), file.fileurl).then(
        (name) => {
          if (generation === this.generation) {
            this.observer = this.events.on(name, ({ action }) => {
              if (action !== 'progress') {
                void this.updateState();
              }
            });
          }
        },
        () => undefined,
      );
    }
  }

  private async updateState(): Promise<void> {
    const { file, site, generation } = this;

    if (file?.fileurl && this.canDownload && site?.canDownloadFiles()) {
      const state = await this.filepool
        .getFileStateByUrl(site.getId(), file.fileurl, file.timemodified)
        .catch((): CoreDownloadStatus => CoreConstants.NOT_DOWNLOADABLE);
      if (generation === this.generation) {
        this.state = state;
      }
    }
  }
}
