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
  get hasTimeOfDay(): boolean {
    return !!Number(this.field?.includetime);
  }

  /** 0 when no date was given. */
  get time(): number {
    const time = Number(this.field?.value) * 1000;
    const date = new Date(time);

    // A day without a time is the same one for whoever reads it, wherever they are.
    return time && !this.hasTimeOfDay
      ? new Date(date.getUTCFullYear(), date.getUTCMonth(), date.getUTCDate()).getTime()
      : time;
  }

  /** What stands in the field that is edited; nothing while that is empty. */
  protected get entered(): number | undefined {
    const text = this.control?.value;

    return text ? new Date(this.hasTimeOfDay ? text : `${text}T00:00`).getTime() : undefined;
  }

  protected override prepare(field: CoreUserProfileFieldRecord): void {
    const time = (clock: string): string => (this.hasTimeOfDay ? `T${clock}` : '');
    field['min'] = field.startyear && `${field.startyear}-01-01${time('00:00')}`;
    field['max'] = field.endyear && `${field.endyear}-12-31${time('23:59')}`;
  }

  /** Sites name a 0 here, which is no date. */
  protected override getInitialValue(): string {
    return '';
  }
}
