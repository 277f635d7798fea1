import { CoreGradesCourseComponent } from './course/course';

/** What other features show grades with. */
export const CoreGradesComponentsModule = [CoreGradesCourseComponent] as const;
