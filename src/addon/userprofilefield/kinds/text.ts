import { Component } from '@angular/core';
import { ReactiveFormsModule, type ValidatorFn, Validators } from '@angular/forms';

import { CoreComponentsModule } from '.@components/components.module';
import type { CoreUserProfileFieldRecord } from '@core/user/providers/profile-field-delegate';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';

import { AddonUserProfileFieldBase } from './base';
import { AddonUserProfileFieldView } from './view';

@Component({
  selector: 'addon-user-profile-field-text',
  imports: [
    AddonUserProfileFieldView,
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    ReactiveFormsModule,
  ],
  templateUrl: 'text.html',
})
export class AddonUserProfileFieldTextComponent extends AddonUserProfileFieldBase {
  protected override prepare(field: CoreUserProfileFieldRecord): void {
    field['inputType'] = Number(field.ispassword) ? 'password' : 'text';
  }

  protected override getValidators({ maxlength }: CoreUserProfileFieldRecord): ValidatorFn[] {
    return maxlength ? [Validators.maxLength(maxlength)] : [];
  }
}
