import { CoreCourseDownloadModuleMainFileDirective } from './download-module-main-file';

/** The directives of course contents, for the `imports` of a screen. */
export const CoreCourseDirectivesModule = [CoreCourseDownloadModuleMainFileDirective] as const;
