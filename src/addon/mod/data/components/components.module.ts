import { AddonModDataActionComponent } from './action/action';
import { AddonModDataFieldPluginComponent } from './field-plugin/field-plugin';
import { AddonModDataIndexComponent } from './index/index';

/** What the activity's templates may use. Screens fetch the list when they show one: it holds a screen itself. */
export const AddonModDataComponentsModule = [
  AddonModDataActionComponent,
  AddonModDataFieldPluginComponent,
  AddonModDataIndexComponent,
] as const;
