import { Component, Input, type OnChanges, type OnInit, type SimpleChanges, inject } from '@angular/core';
import { IonButton } from '@ionic/angular/ion-button';

import type { CoreAttachment } from '@classes/attachment';
import { type Flag, flag } from '@classes/flag';
import { CORE_FORM_AROUND, CoreFormDraft } from '@directives/form-draft';
import { CoreTranslatePipe } from '@pipes/translate';
import { CoreDraftsProvider } from '@providers/drafts';
import { CoreFileChooser } from '@providers/file-chooser';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { CoreMimetypeUtilsProvider } from '@providers/utils/mimetype';
import { CoreTextUtilsProvider } from '@providers/utils/text';

import { CoreFileComponent } from '../file/file';
import { CoreIconComponent } from '../icon/icon';
import { CoreLocalFileComponent } from '../local-file/local-file';
import { CoreMarkRequiredComponent } from '../mark-required/mark-required';
import { type CoreAcceptedTypes, readAcceptedTypes } from './accepted-types';

const DOUBLE_TAP_MS = 1000;

/** Shows and edits the files of a form. It changes the list that the screen has bound, and sends nothing. */
@Component({
  selector: 'core-attachments',
  imports: [
    CoreFileComponent,
    CoreIconComponent,
    CoreLocalFileComponent,
    CoreMarkRequiredComponent,
    CoreTranslatePipe,
    IonButton,
  ],
  templateUrl: 'attachments.html',
  styleUrl: 'attachments.scss',
})
export class CoreAttachmentsComponent implements OnChanges, OnInit {
  @Input() files?: CoreAttachment[] | null;
  /** The largest size of a file, in bytes; 0 or less for the site's own limit. */
  @Input() maxSize?: number | string | null;
  /** A negative number means no limit. */
  @Input() maxSubmissions?: number | string | null;
  @Input() component?: string | null;
  @Input() componentId?: number | string | null;
  /** Files may be stored and sent later. In a `CoreForm` that is always so. */
  @Input({ transform: flag }) allowOffline: Flag = false;
  /** The site's list of types, or the name of a group of them. */
  @Input() acceptedTypes?: string | null;
  @Input({ transform: flag }) required: Flag = false;

  fileTypes: CoreAcceptedTypes = { mimetypes: [], info: [] };

  private readonly chooser = inject(CoreFileChooser);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly form = inject(CORE_FORM_AROUND, { optional: true });
  private readonly mimetypeUtils = inject(CoreMimetypeUtilsProvider);
  private readonly site = inject(CoreSitesProvider).getCurrentSite();
  private readonly textUtils = inject(CoreTextUtilsProvider);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly draft = new CoreFormDraft<string[]>();
  private readonly drafts = inject(CoreDraftsProvider);
  private choosingSince = -Infinity;

  get unlimitedFiles(): boolean {
    return !(Number(this.maxSubmissions ?? -1) >= 0);
  }

  get maxSizeReadable(): string {
    const limit = Number(this.maxSize) > 0 ? Number(this.maxSize) : (this.site?.getInfo()?.usermaxuploadfilesize ?? 0);

    return limit > 0 ? this.textUtils.bytesToSize(limit) : this.translate.instant('core.unlimited');
  }

  get maxSubmissionsReadable(): string {
    return this.unlimitedFiles ? this.translate.instant('core.unlimited') : String(Number(this.maxSubmissions));
  }

  get canChange(): boolean {
    return !this.form?.isLocked;
  }

  get canAdd(): boolean {
    return this.canChange && (this.unlimitedFiles || (this.files?.length ?? 0) < Number(this.maxSubmissions));
  }

  /** The list may be longer than allowed, because other users can add files to it. */
  get hasTooMany(): boolean {
    return !this.unlimitedFiles && (this.files?.length ?? 0) > Number(this.maxSubmissions);
  }

  /** The form around may put another record of a file in its place at any time, even while the user is asked about it. */
  protected idOf(file: CoreAttachment): unknown {
    return this.form?.originOf?.(file) ?? file.fullPath ?? file.fileurl ?? file;
  }

  protected isChosenHere(file: CoreAttachment): boolean {
    return !!file.name && (!file.offline || !!this.form?.originOf?.(file));
  }

  /** Screens bind an empty list after a form has been sent. */
  ngOnChanges({ files }: SimpleChanges): void {
    if (files) {
      this.keep();
    }
  }

  ngOnInit(): void {
    this.fileTypes = readAcceptedTypes(this.acceptedTypes, this.mimetypeUtils);
    void this.recover();
  }

  async add(): Promise<void> {
    // The system doesn't always tell that its dialog was closed. If the user can tap again, it isn't open any more.
    const now = performance.now();
    if (now - this.choosingSince < DOUBLE_TAP_MS) {
      return;
    }
    this.choosingSince = now;
    // The screen may bind another list while the user is choosing.
    const files = (this.files ??= []);

    try {
      const { mimetypes } = this.fileTypes;
      files.push(
        await this.chooser.chooseFile(
          Number(this.maxSize) > 0 ? Number(this.maxSize) : -1,
          mimetypes.length ? mimetypes : undefined,
          !!this.allowOffline || !!this.form?.takesFilesOffline,
          undefined,
          this.site,
        ),
      );
      this.choosingSince = -Infinity;
      this.keep();
    } catch (error) {
      this.domUtils.showErrorModal(error);
    }
  }

  /** @param askConfirm Asks the user first, unless the file can easily be chosen again. */
  async delete(index: number, askConfirm: boolean): Promise<void> {
    const { files } = this;
    const file = files?.[index];
    if (!files || !file) {
      return;
    }
    if (askConfirm) {
      const question = this.translate.instant('core.confirmdeletefile', { $a: file.filename ?? file.name });
      const isConfirmed = await this.domUtils
        .showConfirm(question, undefined, this.translate.instant('core.delete'))
        .then(
          () => true,
          () => false,
        );
      if (!isConfirmed) {
        return;
      }
    }
    const position = files.findIndex((other) => this.idOf(other) === this.idOf(file));
    if (position >= 0) {
      files.splice(position, 1);
      this.keep();
    }
  }

  renamed(index: number, { file }: { file: CoreAttachment }): void {
    if (this.files) {
      this.files[index] = file;
      this.keep();
    }
  }

  /** Brings back files that were chosen before a reload or a crash. */
  private async recover(): Promise<void> {
    const paths = await this.draft.read(this.component, this.componentId);

    if (paths) {
      for (const file of await this.drafts.restoreChosenFiles(this.site!.getId(), paths)) {
        if (this.canAdd) {
          (this.files ??= []).push(file);
        }
      }
    }
    this.keep();
  }

  private keep(): void {
    const chosen = (this.files ?? []).filter(({ name, offline }) => name && !offline).map(({ fullPath }) => fullPath!);
    this.draft.set(chosen.length ? chosen : undefined);
  }
}
