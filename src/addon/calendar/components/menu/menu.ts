/*
 * Offers what pages of events have in common: the filter, the settings and sending work by hand.
 * It holds no state of its own but reads that of the page it is given and calls the page's
 * methods. Synchronising is offered only while the events are shown, something is waiting and the
 * device is online; its entry leaves the menu open when it is tapped.
 */
import { Component, Input, inject } from '@angular/core';

import { CoreContextMenuComponent } from '@components/context-menu/context-menu';
import { CoreContextMenuItemComponent } from '@components/context-menu/context-menu-item';
import { CoreIconComponent } from '@components/icon/icon';
import { CoreTranslatePipe } from '@pipes/translate';
import { CoreNavigatorProvider } from '@providers/nav/navigator';

import type { AddonCalendarEventsPage } from '../../classes/events-page';

/** The end of the bar above many events: the filter, which shows whether it hides anything, and what all their pages offer. */
@Component({
  selector: 'addon-calendar-menu',
  imports: [CoreContextMenuComponent, CoreContextMenuItemComponent, CoreIconComponent, CoreTranslatePipe],
  template: `<button
      type="button"
      class="core-icon-button"
      [attr.aria-label]="'core.filter' | translate"
      [attr.aria-pressed]="page.filter.filtered"
      (click)="openFilter($event)"
    >
      <core-icon [name]="page.filter.filtered ? 'funnel' : 'ios-funnel-outline'" />
    </button>
    <core-context-menu>
      @if (hasSettings && page.notificationsEnabled) {
        <core-context-menu-item
          iconAction="cog"
          [priority]="600"
          [content]="'core.settings.settings' | translate"
          (action)="page.openSettings()"
        />
      }
      @if (loaded && page.hasOffline && page.isOnline) {
        <core-context-menu-item
          [priority]="400"
          [iconAction]="page.syncIcon"
          [closeOnClick]="false"
          [content]="'core.settings.synchronizenow' | translate"
          (action)="page.synchronize($event)"
        />
      }
    </core-context-menu>`,
  styles: `
    :host {
      display: flex;
    }
  `,
})
export class AddonCalendarMenuComponent {
  @Input({ required: true }) page!: AddonCalendarEventsPage;
  /** The page shows its events. */
  @Input({ required: true }) loaded!: boolean;
  /**
   * False hides the settings altogether; true still shows them only where notifications are
   * enabled.
   */
  @Input() hasSettings = true;

  private readonly navigator = inject(CoreNavigatorProvider);

  openFilter(event: Event): void {
    // The options may have no value yet. The popover then opens without courses, and the kinds of
    // events can still be switched.
    const { filter, options } = this.page;
    const courses = options.value?.courses ?? [];
    void this.navigator.openPopover('AddonCalendarFilterPopoverComponent', { courses, filter }, event);
  }
}
