/*
 * Shows a stored day, or lets the user pick one in a form or a search. The day is kept as a string
 * of seconds at midnight UTC, converted to a local time for display and to "yyyy-mm-dd" for the
 * native input. A search has a second value, ending in "_z", that says whether the day counts.
 */
import { Component, type OnInit, inject } from '@angular/core';
import { FormsModule } from '@angular/forms';

import { CoreComponentsModule } from '.@components/components.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

import { dayOf, dayToText, dayToTime, textToDay } from './days';
import { AddonModDataFieldBaseComponent } from './field-base';

/** A day, the same in every time zone. */
@Component({
  selector: 'addon-mod-data-field-date',
  imports: [CoreComponentsModule, CorePipesModule, FormsModule],
  template: `@if (isShowOrListMode()) {
      @if (hasDay(value?.content)) {
        {{ toTime(value!.content) | coreFormatDate: 'strftimedate' }}
      }
    } @else {
      @if (mode === 'search') {
        <label class="core-choice">
          <input type="checkbox" [attr.name]="control + '_z'" [(ngModel)]="values[control + '_z']" />
          {{ 'addon.mod_data.usedate' | translate }}
        </label>
      }
      <span [core-mark-required]="isRequired"></span>
      <core-date-field [shown]="text && (toTime(day) | coreFormatDate: 'strftimedate')">
        <input
          type="date"
          class="core-input"
          max="9999-12-31"
          [attr.name]="control"
          [attr.aria-label]="field.name"
          [attr.aria-required]="isRequired || null"
          [disabled]="mode === 'search' && !values[control + '_z']"
          [ngModel]="text"
          (ngModelChange)="text = $event"
        />
      </core-date-field>
    }`,
})
export class AddonModDataFieldDateComponent extends AddonModDataFieldBaseComponent implements OnInit {
  private readonly timeUtils = inject(CoreTimeUtilsProvider);

  ngOnInit(): void {
    // The mode comes first because reading the text needs a form. A day that is already there
    // stays, and a new entry starts without one.
    if (this.mode === 'search' && !this.text) {
      // This alone doesn't narrow the search: the handler gives no criteria until the "_z" box is
      // ticked.
      this.values[this.control] = dayOf(this.timeUtils.now());
    }
  }

  protected readonly toTime = dayToTime;
  /**
   * False for missing content, "", "0" and anything that isn't a number.
   */
  protected readonly hasDay = (content?: string): boolean => !!Number(content);

  protected get day(): string {
    return String(this.values[this.control] ?? '');
  }

  protected get text(): string {
    return dayToText(this.day);
  }

  /**
   * "1970-01-02" is stored as "86400", "1970-01-01" as "1", and a cleared input as "".
   */
  protected set text(text: string) {
    this.values[this.control] = textToDay(text);
  }
}
