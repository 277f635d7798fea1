import { Component, type DoCheck, Input, inject } from '@angular/core';

import type { CoreAttachment } from '@classes/attachment';
import { type Flag, flag, flagOn } from '@classes/flag';
import { CoreFormatTextDirective } from '@directives/format-text/format-text';
import { type CoreEmbedType, CoreMimetypeUtilsProvider } from '@providers/utils/mimetype';

import { CoreFileComponent } from '../file/file';
import { CoreLocalFileComponent } from '../local-file/local-file';

/** A list of files, of the site and of the device. */
@Component({
  selector: 'core-files',
  imports: [CoreFileComponent, CoreFormatTextDirective, CoreLocalFileComponent],
  templateUrl: 'files.html',
})
export class CoreFilesComponent implements DoCheck {
  @Input() files?: (CoreAttachment & { embedType?: CoreEmbedType })[] | null;
  @Input() component?: string | null;
  @Input() componentId?: number | string | null;
  @Input({ transform: flag }) alwaysDownload: Flag = false;
  @Input({ transform: flagOn }) canDownload: Flag = true;
  @Input({ transform: flagOn }) showSize: Flag = true;
  @Input({ transform: flagOn }) showTime: Flag = true;
  /** Shows pictures, videos and sounds themselves instead of rows for them. */
  @Input({ transform: flag }) showInline: Flag = false;

  contentText = '';

  private readonly mimetypeUtils = inject(CoreMimetypeUtilsProvider);
  private treated: CoreAttachment[] = [];
  private treatedInline: Flag = false;

  /** Screens add to the very list that they have bound, and take from it. */
  ngDoCheck(): void {
    const files = this.files ?? [];
    const isTreated =
      this.treatedInline === this.showInline &&
      this.treated.length === files.length &&
      files.every((file, index) => file === this.treated[index]);

    if (!isTreated) {
      this.treated = [...files];
      this.treatedInline = this.showInline;
      this.contentText = files.map((file) => this.embed(file)).join('');
    }
  }

  /** Files that wait on the device have no address on the site that a text could show. */
  private embed(file: CoreAttachment & { embedType?: CoreEmbedType }): string {
    file.embedType =
      this.showInline && !file.name ? this.mimetypeUtils.getEmbedTypeForFile(file.filename, file.mimetype) : undefined;

    return file.embedType ? `<p>${this.mimetypeUtils.getEmbedMarkupForFile(file)}</p>` : '';
  }
}
