import { AddonModDataActionComponent } from './action/action';
import { AddonModDataFieldPluginComponent } from './field-plugin/field-plugin';

/** What stands for names in the activity's templates. */
export const AddonModDataComponentsModule = [AddonModDataActionComponent, AddonModDataFieldPluginComponent] as const;
