import { Component } from '@angular/core';
import { ReactiveFormsModule, Validators } from '@angular/forms';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';

import { CoreComponentsModule } from '.@components/components.module';
import type { CoreUserProfileFieldRecord } from '@core/user/providers/profile-field-delegate';
import { CorePipesModule } from '.@pipes/pipes.module';

import { AddonUserProfileFieldBase } from './base';

@Component({
  selector: 'addon-user-profile-field-checkbox',
  imports: [CoreComponentsModule, CorePipesModule, IonItem, IonLabel, ReactiveFormsModule],
  templateUrl: 'checkbox.html',
})
export class AddonUserProfileFieldCheckboxComponent extends AddonUserProfileFieldBase {
  protected override readonly requiredRule = Validators.requiredTrue;

  get isChecked(): boolean {
    return !['', '0'].includes(this.value);
  }

  protected override getInitialValue({ defaultdata }: CoreUserProfileFieldRecord): boolean {
    return !!Number(defaultdata ?? 0);
  }
}
