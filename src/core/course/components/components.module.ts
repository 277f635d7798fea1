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

// The compiler reaches each of them through this file, which is the one that screens import.
export { CoreCourseFormatComponent } from './format/format';
export { CoreCourseIndexComponent } from './index/index';
export { CoreCourseModuleComponent } from './module/module';
export { CoreCourseModuleCompletionComponent } from './module-completion/module-completion';
export { CoreCourseModuleDescriptionComponent } from './module-description/module-description';
export { CoreCourseModuleIconComponent } from './module-icon/module-icon';
export { CoreCourseTagAreaComponent } from './tag-area/tag-area';
export { CoreCourseUnsupportedModuleComponent } from './unsupported-module/unsupported-module';
