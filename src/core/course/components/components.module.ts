import { CoreCourseFormatComponent } from './format/format';
import { CoreCourseIndexComponent } from './index/index';
import { CoreCourseModuleComponent } from './module/module';
import { CoreCourseModuleCompletionComponent } from './module-completion/module-completion';
import { CoreCourseModuleDescriptionComponent } from './module-description/module-description';
import { CoreCourseModuleIconComponent } from './module-icon/module-icon';
import { CoreCourseTagAreaComponent } from './tag-area/tag-area';
import { CoreCourseUnsupportedModuleComponent } from './unsupported-module/unsupported-module';

/** The screen parts of course contents, for the `imports` of a screen. */
export const CoreCourseComponentsModule = [
  CoreCourseFormatComponent,
  CoreCourseIndexComponent,
  CoreCourseModuleComponent,
  CoreCourseModuleCompletionComponent,
  CoreCourseModuleDescriptionComponent,
  CoreCourseModuleIconComponent,
  CoreCourseTagAreaComponent,
  CoreCourseUnsupportedModuleComponent,
] as const;
