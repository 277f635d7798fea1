import { Component } from '@angular/core';

import { CoreTranslatePipe } from '@pipes/translate';

import { CoreIconComponent } from '../icon/icon';

/** Closes a modal page, at the end of its bar: `<core-close-button slot="end" (click)="closeModal()" />`. */
@Component({
  selector: 'core-close-button',
  imports: [CoreIconComponent, CoreTranslatePipe],
  template: `<button type="button" class="core-icon-button" [attr.aria-label]="'core.close' | translate">
    <core-icon name="close" />
  </button>`,
  styles: `
    :host {
      display: flex;
    }
  `,
})
export class CoreCloseButtonComponent {}
