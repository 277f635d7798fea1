import { Directive, Input, type OnDestroy, type OnInit } from '@angular/core';
import { FormControl, type FormGroup, type ValidatorFn, Validators } from '@angular/forms';

import { type Flag, flag } from '@classes/flag';
import { profileFieldControl } from '@core/user/providers/profile-field';
import type { CoreUserProfileFieldRecord } from '@core/user/providers/profile-field-delegate';

/** What the kinds of profile fields have in common. */
@Directive({ host: { '[class.core-form]': 'edit' } })
export abstract class AddonUserProfileFieldBase implements OnInit, OnDestroy {
  @Input() field?: CoreUserProfileFieldRecord;
  @Input({ transform: flag }) edit: Flag = false;
  @Input({ transform: flag }) signup: Flag = false;
  @Input() form?: FormGroup;
  @Input() registerAuth?: string;
  @Input() contextLevel?: string | null;
  @Input() contextInstanceId?: string | number | null;
  @Input() courseId?: string | number | null;

  control?: FormControl;
  protected readonly requiredRule: ValidatorFn = Validators.required;

  get value(): string {
    return String(this.field?.value ?? '');
  }

  ngOnInit(): void {
    const { field, form } = this;
    if (!this.edit || !field?.shortname || !form) {
      return;
    }

    field['modelName'] = profileFieldControl(field);
    this.prepare(field);
    const validators = this.getValidators(field);
    this.control = new FormControl(
      this.getInitialValue(field),
      Number(field.required) ? [this.requiredRule, ...validators] : validators,
    );
    form.addControl(field['modelName'], this.control);
  }

  ngOnDestroy(): void {
    const name = this.field?.['modelName'];
    if (this.control && this.form?.get(name) === this.control) {
      this.form.removeControl(name);
    }
  }

  /** Works out the settings that the template reads from the field. */
  protected prepare(_field: CoreUserProfileFieldRecord): void {
    // Most kinds have none.
  }

  protected getInitialValue({ defaultdata }: CoreUserProfileFieldRecord): unknown {
    return defaultdata ?? '';
  }

  protected getValidators(_field: CoreUserProfileFieldRecord): ValidatorFn[] {
    return [];
  }
}
