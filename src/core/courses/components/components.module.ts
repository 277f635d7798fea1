import { CoreCoursesCourseListItemComponent } from './course-list-item/course-list-item';
import { CoreCoursesCourseProgressComponent } from './course-progress/course-progress';
import { CoreCoursesFilterComponent } from './filter/filter';
import { CoreCoursesGridComponent } from './grid/grid';
import { CoreCoursesMyCoursesComponent } from './my-courses/my-courses';

/** The components that show courses, for the `imports` of a screen. */
export const CoreCoursesComponentsModule = [
  CoreCoursesCourseListItemComponent,
  CoreCoursesCourseProgressComponent,
  CoreCoursesFilterComponent,
  CoreCoursesGridComponent,
  CoreCoursesMyCoursesComponent,
] as const;
