import {
  ChangeDetectorRef,
  Component,
  ElementRef,
  EventEmitter,
  Input,
  type OnChanges,
  type OnInit,
  Output,
  type SimpleChanges,
  inject,
} from '@angular/core';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';

import type { CoreAttachment } from '@classes/attachment';
import { CoreError } from '@classes/errors';
import { type Flag, flag } from '@classes/flag';
import { CoreBytesToSizePipe } from '@pipes/bytes-to-size';
import { CoreFormatDatePipe } from '@pipes/format-date';
import { CoreTranslatePipe } from '@pipes/translate';
import { CoreDraftsProvider } from '@providers/drafts';
import { CoreFileProvider } from '@providers/file';
import { CoreFileHelperProvider } from '@providers/file-helper';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { CoreMimetypeUtilsProvider } from '@providers/utils/mimetype';

import { CoreIconComponent } from '../icon/icon';

/** One file of the device: shows and opens it, and lets the user rename and delete it. */
@Component({
  selector: 'core-local-file',
  imports: [CoreBytesToSizePipe, CoreFormatDatePipe, CoreIconComponent, CoreTranslatePipe, IonItem, IonLabel],
  templateUrl: 'local-file.html',
  styleUrls: ['../file/file.scss', 'local-file.scss'],
})
export class CoreLocalFileComponent implements OnChanges, OnInit {
  @Input() file?: CoreAttachment | null;
  /** Offers renaming and deleting. */
  @Input({ transform: flag }) manage: Flag = false;
  /** A tap only tells the screen. */
  @Input({ transform: flag }) overrideClick: Flag = false;
  /** The file is gone from the device, except for one that stored work may need. */
  @Output() readonly onDelete = new EventEmitter<void>();
  @Output() readonly onRename = new EventEmitter<{ file: CoreAttachment }>();
  @Output() readonly onClick = new EventEmitter<void>();

  fileName = '';
  fileIcon = '';
  fileExtension = '';
  /** In bytes, once it is known. */
  size?: number;
  /** In milliseconds, once it is known. */
  timemodified?: number;
  editMode = false;
  newFileName = '';
  /** Its buttons are entries of the list, too. */
  protected isInList = false;

  private readonly changeDetector = inject(ChangeDetectorRef);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly drafts = inject(CoreDraftsProvider);
  private readonly fileHelper = inject(CoreFileHelperProvider);
  private readonly fileProvider = inject(CoreFileProvider);
  private readonly mimetypeUtils = inject(CoreMimetypeUtilsProvider);
  private readonly translate = inject(CoreTranslateProvider);
  private isBusy = false;

  ngOnInit(): void {
    this.isInList = !!this.element.closest('ion-list');
  }

  ngOnChanges({ file }: SimpleChanges): void {
    if (file) {
      this.fileName = this.file?.name ?? '';
      this.fileIcon = this.mimetypeUtils.getIconForFile(this.fileName);
      this.fileExtension = this.mimetypeUtils.getExtension(this.fileName);
      // The stored copy of a file may take its place while the user is renaming it.
      this.editMode &&= !!this.file?.offline;
      void this.readInfo(this.file);
    }
  }

  async fileClicked(): Promise<void> {
    if (this.overrideClick) {
      this.onClick.emit();
    } else if (this.file?.fullPath) {
      await this.fileHelper
        .openFile(this.file.fullPath, this.mimetypeUtils.getMimetype(this.fileName))
        .catch((error) => this.domUtils.showErrorModalDefault(error, 'core.erroropenfilenoapp', true));
    }
  }

  /** What the user most likely changes is selected: the name without its extension. */
  activateEdit(): void {
    this.newFileName = this.fileName;
    this.editMode = true;
    // A keyboard on the screen opens only for a field that gets the focus while the tap is still going on.
    this.changeDetector.detectChanges();
    const field = this.element.querySelector('input');
    field?.focus();
    field?.setSelectionRange(0, this.mimetypeUtils.removeExtension(this.fileName).length);
  }

  async changeName(typed: string): Promise<void> {
    const name = this.mimetypeUtils.completeFileName(typed, this.fileExtension);
    if (!name || name === this.fileName) {
      this.editMode = false;

      return;
    }

    await this.change(async ({ fullPath, offline }) => {
      // Work that is stored may need the file as it is, so a copy gets the name.
      const directory = offline
        ? this.drafts.getFolderForChosen()
        : this.fileProvider.getFileAndDirectoryFromPath(fullPath!).directory;
      const isTaken = await this.fileProvider.getFile(`${directory}/${name}`).then(
        () => true,
        () => false,
      );
      // Only the letters' case may differ: some systems take both names for one.
      if (isTaken && name.toLowerCase() !== this.fileName.toLowerCase()) {
        throw new CoreError(this.translate.instant('core.errorfileexistssamename'));
      }
      const file = await this.fileProvider[offline ? 'copyFile' : 'moveFile'](fullPath!, `${directory}/${name}`);
      this.editMode = false;
      this.fileName = name;
      this.onRename.emit({ file });
    }, 'core.errorrenamefile');
  }

  async deleteFile(event: Event): Promise<void> {
    event.preventDefault();
    event.stopPropagation();

    await this.change(async () => {
      await this.domUtils.showConfirm(
        this.translate.instant('core.confirmdeletefile', { $a: this.fileName }),
        undefined,
        this.translate.instant('core.delete'),
      );
      // Stored work may need the stored copy, which goes with the last work that has it.
      const { fullPath, offline } = this.file!;
      if (!offline) {
        await this.fileProvider.removeFile(fullPath!);
      }
      this.onDelete.emit();
    }, 'core.errordeletefile');
  }

  private async readInfo(file?: CoreAttachment | null): Promise<void> {
    const info = file?.fullPath ? await this.fileProvider.getFileInfo(file.fullPath).catch(() => undefined) : undefined;
    if (file === this.file) {
      this.size = info?.size;
      this.timemodified = info?.timemodified;
    }
  }

  private async change(work: (file: CoreAttachment) => Promise<void>, errorKey: string): Promise<void> {
    if (this.file?.fullPath && !this.isBusy) {
      this.isBusy = true;
      try {
        await work(this.file);
      } catch (error) {
        this.domUtils.showErrorModalDefault(error, errorKey, true);
      } finally {
        this.isBusy = false;
      }
    }
  }
}
