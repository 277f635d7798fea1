import { Component } from '@angular/core';
import { ReactiveFormsModule, type ValidatorFn, Validators } from '@angular/forms';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';

import { CoreComponentsModule } from '.@components/components.module';
import type { CoreUserProfileFieldRecord } from '@core/user/providers/profile-field-delegate';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';

import { AddonUserProfileFieldBase } from './base';

@Component({
  selector: 'addon-user-profile-field-text',
  imports: [CoreComponentsModule, CoreDirectivesModule, CorePipesModule, IonItem, IonLabel, ReactiveFormsModule],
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
