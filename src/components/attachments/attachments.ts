import { Component, Input } from '@angular/core';

import type { CoreAttachment } from '@classes/attachment';
import { type Flag, flag } from '@classes/flag';

import { CoreFilesComponent } from '../files/files';

/** The files of a form: edits the screen's own list, and uploads nothing. */
@Component({
  selector: 'core-attachments',
  imports: [CoreFilesComponent],
  template: '<core-files [files]="files" [component]="component" [componentId]="componentId" />',
})
export class CoreAttachmentsComponent {
  @Input() files: CoreAttachment[] = [];
  /** Of one file, in bytes; -1 for no limit. */
  @Input() maxSize?: number | string | null;
  /** A negative number means no limit. */
  @Input() maxSubmissions?: number | string | null;
  @Input() component?: string | null;
  @Input() componentId?: number | string | null;
  /** Files may be kept and sent later. */
  @Input({ transform: flag }) allowOffline: Flag = false;
  /** The site's list of types, or the name of a group of them. */
  @Input() acceptedTypes?: string | null;
  @Input({ transform: flag }) required: Flag = false;
}
