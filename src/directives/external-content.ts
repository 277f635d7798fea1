import { Directive, ElementRef, Input, type OnChanges, inject } from '@angular/core';

import { CoreFilepoolProvider } from '@providers/filepool';
import { CoreSitesProvider } from '@providers/sites';
import { CoreUrlUtilsProvider } from '@providers/utils/url';

/** Shows a file of a site: its stored copy when there is one, also offline. */
@Directive({ selector: '[core-external-content]' })
export class CoreExternalContentDirective implements OnChanges {
  @Input() src?: string | null;
  /** The current site when there is none. */
  @Input() siteId?: string | null;
  /** The stored copy belongs to this pair. */
  @Input() component?: string | null;
  @Input() componentId?: string | number | null;

  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly filepool = inject(CoreFilepoolProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly urlUtils = inject(CoreUrlUtilsProvider);

  ngOnChanges(): void {
    void this.show(this.src ?? '');
  }

  private async show(src: string): Promise<void> {
    const siteId = this.siteId || this.sites.getCurrentSiteId();
    const address =
      siteId && this.urlUtils.isPluginFileUrl(src)
        ? await this.filepool.getSrcByUrl(siteId, src, this.component ?? undefined, this.componentId ?? undefined)
        : src;

    if (src !== (this.src ?? '')) {
      return;
    }
    if (address) {
      this.element.setAttribute('src', address);
    } else {
      this.element.removeAttribute('src');
    }
  }
}
