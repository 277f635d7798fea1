import { Directive, ElementRef, Input, type OnInit, inject } from '@angular/core';

import type { CoreSiteFile } from '@classes/attachment';

/** Downloads a file of the site, when it isn't on the device, and opens it. */
@Directive({ selector: '[core-download-file]' })
export class CoreDownloadFileDirective implements OnInit {
  @Input('core-download-file') file?: CoreSiteFile | null;
  @Input() component?: string | null;
  @Input() componentId?: string | number | null;

  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  ngOnInit(): void {
    this.element.addEventListener('click', (event) => event.preventDefault());
  }
}
