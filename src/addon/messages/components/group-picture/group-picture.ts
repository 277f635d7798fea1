/*
 * Shows a group's picture, or the one from the app's assets when there is no address or loading
 * has failed. An error of the image sets failed, which switches the template over, and a change of
 * the inputs resets it.
 */
import { Component, Input, type OnChanges } from '@angular/core';

import { CoreExternalContentDirective } from '@directives/external-content';

/** The picture of a group's conversation. */
@Component({
  selector: 'addon-messages-group-picture',
  imports: [CoreExternalContentDirective],
  template: `@if (address && !failed) {
      <img core-external-content [src]="address" [alt]="name" (error)="failed = true" />
    } @else {
      <img src="assets/img/group-avatar.png" [alt]="name" />
    }`,
  styles: `
    :host {
      display: block;
      flex: none;
      width: var(--core-avatar-size, 44px);
      height: var(--core-avatar-size, 44px);
      overflow: hidden;
      border-radius: var(--radius-full);
      background: var(--brand-soft);
    }

    img {
      display: block;
      width: 100%;
      height: 100%;
      /* The name while the picture is on its way. */
      color: transparent;
      object-fit: cover;
    }
  `,
})
export class AddonMessagesGroupPictureComponent implements OnChanges {
  @Input() address?: string;
  @Input() name = '';

  protected failed = false;

  ngOnChanges(): void {
    // Without this, one broken picture would keep later addresses from being tried. A change of
    // the name alone resets it too, so the same address gets another try.
    this.failed = false;
  }
}
