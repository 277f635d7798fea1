import { CoreContentLinksModule } from '@core/contentlinks/contentlinks.module';
import { CoreCoursesModule } from '@core/courses/courses.module';
import { CoreCourseModule } from '@core/course/course.module';
import { CoreEmulatorModule } from '@core/emulator/emulator.module';
import { CoreFileUploaderModule } from '@core/fileuploader/fileuploader.module';
import { CoreLoginModule } from '@core/login/login.module';
import { CoreMainMenuModule } from '@core/mainmenu/mainmenu.module';

/** Every feature of the application, a line each. Without its line and its folder a feature is gone. */
export const FEATURES = [
  CoreContentLinksModule,
  CoreCoursesModule,
  CoreEmulatorModule,
  CoreCourseModule,
  CoreFileUploaderModule,
  CoreLoginModule,
  CoreMainMenuModule,
];
