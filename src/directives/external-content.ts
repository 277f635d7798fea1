import { Directive, ElementRef, Input, type OnChanges, inject } from '@angular/core';

import { CoreSiteMedia } from '@providers/site-media';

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
  private readonly media = inject(CoreSiteMedia);

  ngOnChanges(): void {
    void this.show(this.src ?? '');
  }

  private async show(src: string): Promise<void> {
    const address = src && (await this.media.getSource(src, this));
    if (src !== (this.src ?? '')) {
      return;
    }

    if (address) {
      this.element.setAttribute('src', address);
    } else {
      this.element.removeAttribute('src');
    }
    // A player looks at its sources only once by itself.
    (this.element.parentElement as HTMLMediaElement | null)?.load?.();
  }
}
