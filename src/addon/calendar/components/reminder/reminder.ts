import { Component, inject } from '@angular/core';
import { FormControl, FormsModule, Validators } from '@angular/forms';

import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreModalRef } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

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
    <addon-calendar-date-time fieldId="addon-calendar-reminder" [control]="control" [min]="min" [max]="max" />
    <button type="submit" class="core-button" [disabled]="!isPossible">{{ 'core.add' | translate }}</button>
  </form>`,
})
export class AddonCalendarReminderPopoverComponent {
  private readonly modal = inject(CoreModalRef);
  private readonly params = inject(CoreNavParams<'AddonCalendarReminderPopoverComponent'>).data;
  private readonly timeUtils = inject(CoreTimeUtilsProvider);

  protected readonly min = this.timeUtils.toDatetimeFormat(this.params.min * 1000).slice(0, 16);
  protected readonly max = this.timeUtils.toDatetimeFormat(this.params.max * 1000).slice(0, 16);
  protected readonly control = new FormControl(this.min, { nonNullable: true, validators: Validators.required });

  protected get isPossible(): boolean {
    const { value } = this.control;

    return !!value && value >= this.min && value <= this.max;
  }

  protected add(): void {
    void this.modal.dismiss(this.timeUtils.convertToTimestamp(this.control.value));
  }
}
