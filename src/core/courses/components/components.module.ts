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

// The compiler reaches each of them through this file, which is the one that screens import.
export { CoreCoursesCourseListItemComponent } from './course-list-item/course-list-item';
export { CoreCoursesCourseProgressComponent } from './course-progress/course-progress';
export { CoreCoursesFilterComponent } from './filter/filter';
export { CoreCoursesGridComponent } from './grid/grid';
export { CoreCoursesMyCoursesComponent } from './my-courses/my-courses';
