import { Component } from '@angular/core';
import { ReactiveFormsModule } from '@angular/forms';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';

import { AddonUserProfileFieldBase } from './base';

@Component({
  selector: 'addon-user-profile-field-menu',
  imports: [CoreComponentsModule, CoreDirectivesModule, CorePipesModule, IonItem, IonLabel, ReactiveFormsModule],
  templateUrl: 'menu.html',
})
export class AddonUserProfileFieldMenuComponent extends AddonUserProfileFieldBase {}
