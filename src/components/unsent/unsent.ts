/*
 * Turns two flags into notices: `waiting` shows the text it is given, `refused` a fixed translated
 * one, and both can stand at once. The host is hidden while neither is set. Whoever places the
 * component works out the flags; the component itself asks only for the connection, to hold the
 * notice back for a second while work merely waits and the device is online.
 */
import { Component, Input, inject } from '@angular/core';

import { CoreTranslatePipe } from '@pipes/translate';
import { CoreAppProvider } from '@providers/app';
import { CoreNavigatorProvider } from '@providers/nav/navigator';

import { CoreIconComponent } from '../icon/icon';

/** Says at the top of a place that the site lacks some of the work there, and leads to it. */
@Component({
  selector: 'core-unsent',
  imports: [CoreIconComponent, CoreTranslatePipe],
  host: { '[hidden]': '!waiting && !refused', '[class.core-unsent-soon]': '!refused && app.isOnline()' },
  template: `<div role="status">
    @if (waiting) {
      <button type="button" class="core-notice" (click)="open()">
        <core-icon name="time" /><span>{{ text }}</span
        ><core-icon name="chevron-forward" />
      </button>
    }
    @if (refused) {
      <button type="button" class="core-notice core-bad" (click)="open()">
        <core-icon name="alert-circle" /><span>{{ 'core.offline.somerefused' | translate }}</span
        ><core-icon name="chevron-forward" />
      </button>
    }
  </div>`,
  styles: `
    :host:not([hidden]) {
      display: block;
    }

    /* With a connection the site mostly has it before anybody can read this, and nothing has to make room. */
    :host(.core-unsent-soon) {
      animation: core-unsent-late 1s;
    }

    @keyframes core-unsent-late {
      from,
      to {
        display: none;
      }
    }

    button {
      width: 100%;
      min-height: 44px;
      border: 0;
      font: inherit;
      text-align: start;
      cursor: pointer;
    }

    span {
      flex: 1;
      min-width: 0;
    }
  `,
})
export class CoreUnsentComponent {
  /** Something has not been sent yet. */
  @Input() waiting = false;
  /** Says that, ready for the user. */
  @Input() text = '';
  /** The site won't take something. */
  @Input() refused = false;

  /**
   * Protected rather than private because the host binding reads it. Offline, or once something is
   * refused, the class falls away and the notice shows without the delay.
   */
  protected readonly app = inject(CoreAppProvider);
  private readonly navigator = inject(CoreNavigatorProvider);

  protected open(): void {
    // Both buttons end here, so waiting and refused work lead to the same page. Nothing here waits
    // for the modal.
    void this.navigator.openModal('CoreMainMenuUnsentPage');
  }
}
