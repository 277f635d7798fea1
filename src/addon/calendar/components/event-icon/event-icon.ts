/*
 * Draws the icon of an event from three of its fields, so a host can pass any object that has
 * them. An empty `moduleIcon` counts as none; the named icon then takes its place, with a class
 * that ends in the formatted type for styles to tell types apart.
 */
import { Component, Input } from '@angular/core';

import { CoreIconComponent } from '@components/icon/icon';
import { CoreCourseModuleIconComponent } from '@core/course/components/module-icon/module-icon';

import type { AddonCalendarEventRecord } from '../../classes/events';

/** What kind of event it is: the picture of its activity, or that of its type. */
@Component({
  selector: 'addon-calendar-event-icon',
  imports: [CoreCourseModuleIconComponent, CoreIconComponent],
  template: `@if (event.moduleIcon) {
      <core-course-module-icon [src]="event.moduleIcon" />
    } @else {
      <core-icon class="addon-calendar-icon-{{ event.formattedType }}" [name]="event.eventIcon" />
    }`,
  styleUrl: 'event-icon.scss',
})
export class AddonCalendarEventIconComponent {
  @Input({ required: true }) event!: Pick<AddonCalendarEventRecord, 'moduleIcon' | 'eventIcon' | 'formattedType'>;
}
