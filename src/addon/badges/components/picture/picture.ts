/*
 * Shows the picture of a badge, or an icon when the badge has no address for one or the image
 * fails to load. When a badge is set, it also asks the provider to keep a copy of the picture, for
 * the site that was current when the component was made. `expired` only sets a class on the host,
 * which turns the picture grey.
 */
import { Component, Input, type OnChanges, type SimpleChanges, inject } from '@angular/core';

import { CoreIconComponent } from '@components/icon/icon';
import { CoreExternalContentDirective } from '@directives/external-content';
import { CoreSitesProvider } from '@providers/sites';

import { AddonBadgesProvider } from '../../providers/badges';
import type { AddonBadgesIssuedBadgeRecord } from '../../server';

/** The picture of a badge, or a trophy in place of one that isn't there. */
@Component({
  selector: 'addon-badges-picture',
  imports: [CoreExternalContentDirective, CoreIconComponent],
  template: `@if (badge.badgeurl && !failed) {
      <img core-external-content [src]="badge.badgeurl" [alt]="badge.name" (error)="failed = true" />
    } @else {
      <core-icon name="trophy" />
    }`,
  styles: `
    :host {
      display: flex;
      align-items: center;
      justify-content: center;
      width: var(--badge-size, 48px);
      height: var(--badge-size, 48px);
      color: var(--ink-3);
      font-size: calc(var(--badge-size, 48px) / 2);
    }
    :host(.addon-badges-expired) {
      filter: grayscale(1);
    }
    /* Badges have any shape. */
    img {
      width: 100%;
      height: 100%;
      object-fit: contain;
    }
  `,
  host: { '[class.addon-badges-expired]': 'expired' },
})
export class AddonBadgesPictureComponent implements OnChanges {
  @Input({ required: true }) badge!: AddonBadgesIssuedBadgeRecord;
  @Input() expired = false;

  protected failed = false;

  private readonly badges = inject(AddonBadgesProvider);
  private readonly siteId = inject(CoreSitesProvider).getCurrentSiteId();

  ngOnChanges({ badge }: SimpleChanges): void {
    // A failure belongs to the picture that was tried. Without this, a component that is given
    // another badge would go on showing the trophy.
    this.failed = false;
    // Angular names only the inputs that have changed, so a change of `expired` alone doesn't ask
    // for the copy again.
    if (badge) {
      // Without a connection, or where nothing may be downloaded, there is nothing to keep.
      this.badges.keepPicture(this.badge, this.siteId).catch(() => undefined);
    }
  }
}
