import { Component } from '@angular/core';
import { ReactiveFormsModule } from '@angular/forms';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';

import { CoreComponentsModule } from '.@components/components.module';
import type { CoreUserProfileFieldRecord } from '@core/user/providers/profile-field-delegate';
import { CorePipesModule } from '.@pipes/pipes.module';

import { AddonUserProfileFieldBase } from './base';

@Component({
  selector: 'addon-user-profile-field-datetime',
  imports: [CoreComponentsModule, CorePipesModule, IonItem, IonLabel, ReactiveFormsModule],
  templateUrl: 'datetime.html',
})
export class AddonUserProfileFieldDatetimeComponent extends AddonUserProfileFieldBase {
  get time(): number {
    return Number(this.field?.value) * 1000;
  }

  protected override prepare(field: CoreUserProfileFieldRecord): void {
    const time = (clock: string): string => (Number(field.includetime) ? `T${clock}` : '');
    field['min'] = field.startyear && `${field.startyear}-01-01${time('00:00')}`;
    field['max'] = field.endyear && `${field.endyear}-12-31${time('23:59')}`;
  }
}
