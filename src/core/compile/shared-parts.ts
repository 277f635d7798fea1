/*
 * Gathers what is offered to every compiled template: lists of components, directives and pipes,
 * and a table of services. The compile provider loads it together with the compiler and puts it
 * before the parts of features, so a feature's service with the same name replaces the one from
 * here.
 */
import {
  AsyncPipe,
  CurrencyPipe,
  DatePipe,
  DecimalPipe,
  JsonPipe,
  KeyValuePipe,
  LowerCasePipe,
  NgClass,
  NgForOf,
  NgIf,
  NgStyle,
  NgSwitch,
  NgSwitchCase,
  NgSwitchDefault,
  NgTemplateOutlet,
  PercentPipe,
  SlicePipe,
  TitleCasePipe,
  UpperCasePipe,
} from '@angular/common';
import * as forms from '@angular/forms';
import * as ionic from '@ionic/angular';
import { setAssetPath } from 'ionicons/components';

// The whole lists on purpose: nobody knows which of the parts a template will use.
import { ICONS_FOLDER } from '@components/icon/drawings';
import { CoreComponentsModule } from '../../components/components.module';
import { CoreDirectivesModule } from '../../directives/directives.module';
import { CorePipesModule } from '../../pipes/pipes.module';

import type { CoreTemplateParts } from './providers/compile';
import { SHARED_SERVICES } from './shared-services';

const { FormControl, FormGroup, Validators } = forms;

// Runs once, when this module is first loaded. The folder is resolved against the base address of
// the document, so the icons get an absolute address.
setAssetPath(new URL(ICONS_FOLDER, document.baseURI).href);

/** What every template may use, besides what features offer. */
export const SHARED_PARTS: CoreTemplateParts = {
  parts: [
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    [AsyncPipe, CurrencyPipe, DatePipe, DecimalPipe, JsonPipe, KeyValuePipe, LowerCasePipe, PercentPipe],
    [SlicePipe, TitleCasePipe, UpperCasePipe],
    [NgClass, NgForOf, NgIf, NgStyle, NgSwitch, NgSwitchCase, NgSwitchDefault, NgTemplateOutlet],
    Object.values(forms),
    Object.values(ionic),
  ],
  services: {
    ...SHARED_SERVICES,
    // Gives the class itself and not an instance, so a script makes its own controls with `new`.
    FormControl: () => FormControl,
    FormGroup: () => FormGroup,
    Validators: () => Validators,
  },
};
