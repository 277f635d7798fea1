import { Component, Input } from '@angular/core';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';

import { CoreDirectivesModule } from '.@directives/directives.module';

import { CorePlainPipe } from '@pipes/plain';

import type { AddonUserProfileFieldBase } from './base';

/** Shows a field whose value is a text that somebody has written. */
@Component({
  selector: 'addon-user-profile-field-view',
  imports: [CoreDirectivesModule, CorePlainPipe, IonItem, IonLabel],
  template: `<ion-item>
    <ion-label>
      <h2>{{ shown.field?.name | corePlain }}</h2>
      <p>
        <core-format-text
          [text]="shown.value"
          [contextLevel]="shown.contextLevel"
          [contextInstanceId]="shown.contextInstanceId"
          [courseId]="shown.courseId"
        />
      </p>
    </ion-label>
  </ion-item>`,
  styles: ':host { display: contents; }',
})
export class AddonUserProfileFieldView {
  @Input({ required: true }) shown!: AddonUserProfileFieldBase;
}
