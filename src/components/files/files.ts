import { Component, Input } from '@angular/core';

import type { CoreAttachment } from '@classes/attachment';
import { type Flag, flag, flagOn } from '@classes/flag';

import { CoreFileComponent } from '../file/file';
import { CoreLocalFileComponent } from '../local-file/local-file';

/** A list of files, of the site and of the device. */
@Component({
  selector: 'core-files',
  imports: [CoreFileComponent, CoreLocalFileComponent],
  templateUrl: 'files.html',
})
export class CoreFilesComponent {
  @Input() files?: CoreAttachment[] | null;
  @Input() component?: string | null;
  @Input() componentId?: number | string | null;
  @Input({ transform: flag }) alwaysDownload: Flag = false;
  @Input({ transform: flagOn }) canDownload: Flag = true;
  @Input({ transform: flagOn }) showSize: Flag = true;
  @Input({ transform: flagOn }) showTime: Flag = true;
  /** Shows pictures, videos and sounds themselves instead of rows for them. */
  @Input({ transform: flag }) showInline: Flag = false;
}
