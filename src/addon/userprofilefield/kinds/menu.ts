import { Component } from '@angular/core';
import { ReactiveFormsModule } from '@angular/forms';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';

import { AddonUserProfileFieldBase } from './base';
import { AddonUserProfileFieldView } from './view';

@Component({
  selector: 'addon-user-profile-field-menu',
  imports: [
    AddonUserProfileFieldView,
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    ReactiveFormsModule,
  ],
  templateUrl: 'menu.html',
})
export class AddonUserProfileFieldMenuComponent extends AddonUserProfileFieldBase {}
