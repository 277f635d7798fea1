/*
 * Draws a button that opens the filter popover and shows the state of the filter. The popover
 * changes the very object that it is given, so nothing is awaited or copied back here: the icon
 * and `aria-pressed` follow `filtered` at the next change detection.
 */
import { Component, Input, inject } from '@angular/core';

import { CoreIconComponent } from '@components/icon/icon';
import type { CoreCourseRecord } from '@core/courses/server';
import { CoreTranslatePipe } from '@pipes/translate';
import { CoreNavigatorProvider } from '@providers/nav/navigator';

import type { AddonCalendarFilterRecord } from '../../classes/events';

/** Opens the filter of a page, and shows whether it hides anything. */
@Component({
  selector: 'addon-calendar-filter-button',
  imports: [CoreIconComponent, CoreTranslatePipe],
  template: `<button
    type="button"
    class="core-icon-button"
    [attr.aria-label]="'core.filter' | translate"
    [attr.aria-pressed]="filter.filtered"
    (click)="openFilter($event)"
  >
    <core-icon [name]="filter.filtered ? 'funnel' : 'ios-funnel-outline'" />
  </button>`,
})
export class AddonCalendarFilterButtonComponent {
  /** The page's own, which the user changes. */
  @Input({ required: true }) filter!: AddonCalendarFilterRecord;
  /**
   * The popover also looks up the category of the chosen course in these.
   */
  @Input() courses: CoreCourseRecord[] = [];

  private readonly navigator = inject(CoreNavigatorProvider);

  openFilter(event: Event): void {
    const { courses, filter } = this;
    void this.navigator.openPopover('AddonCalendarFilterPopoverComponent', { courses, filter }, event);
  }
}
