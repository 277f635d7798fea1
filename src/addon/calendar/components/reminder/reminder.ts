/*
 * Asks for a time in a small form and closes with it, in seconds. The time starts at the lower
 * limit and follows the field through a two-way binding. While it is missing or outside the limits
 * the button is disabled, which in a browser also keeps Enter from submitting the form.
 */
import { Component, inject } from '@angular/core';
import { FormsModule } from '@angular/forms';

import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreModalRef } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';

import { AddonCalendarDateTimeComponent } from '../date-time/date-time';

declare module '@classes/pages' {
  interface CorePageParams {
    /** Between which times the user may be reminded, in seconds. Closes with the time that was chosen. */
    AddonCalendarReminderPopoverComponent: { min: number; max: number };
  }
}

/** Asks when the user wants to be reminded. */
@Component({
  selector: 'addon-calendar-reminder-popover',
  imports: [AddonCalendarDateTimeComponent, CorePipesModule, FormsModule],
  template: `<form class="core-form core-padding" (ngSubmit)="add()">
    <label class="core-label" for="addon-calendar-reminder">{{ 'addon.calendar.remindat' | translate }}</label>
    <addon-calendar-date-time fieldId="addon-calendar-reminder" [(time)]="time" [min]="params.min" [max]="params.max" />
    <button type="submit" class="core-button" [disabled]="!isPossible">{{ 'core.add' | translate }}</button>
  </form>`,
})
export class AddonCalendarReminderPopoverComponent {
  private readonly modal = inject(CoreModalRef);
  protected readonly params = inject(CoreNavParams<'AddonCalendarReminderPopoverComponent'>).data;
  protected time: number | undefined = this.params.min;

  protected get isPossible(): boolean {
    const { time, params } = this;

    // Both limits are possible themselves: from 100 to 200, 100 and 200 pass while 99 and 201
    // don't. An empty field gives undefined and fails the first test.
    return !!time && time >= params.min && time <= params.max;
  }

  protected add(): void {
    void this.modal.dismiss(this.time);
  }
}
