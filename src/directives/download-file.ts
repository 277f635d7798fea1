import { Directive, ElementRef, Input, type OnInit, inject } from '@angular/core';

import type { CoreSiteFile } from '@classes/attachment';
import { CoreSiteFileOpener } from '@providers/site-file-opener';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

/** Opens a file of the site when its element is tapped. A file that isn't on the device yet is downloaded first. */
@Directive({ selector: '[core-download-file]' })
export class CoreDownloadFileDirective implements OnInit {
  @Input('core-download-file') file?: CoreSiteFile | '' | null;
  /** The downloaded copy belongs to this pair. */
  @Input() component?: string | null;
  @Input() componentId?: string | number | null;

  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly opener = inject(CoreSiteFileOpener);

  ngOnInit(): void {
    this.element.addEventListener('click', (event) => {
      if (this.file && this.file.fileurl) {
        event.preventDefault();
        event.stopPropagation();
        this.opener
          .open(this.file, this)
          .catch((error) => this.domUtils.showErrorModalDefault(error, 'core.errordownloading', true));
      }
    });
  }
}
