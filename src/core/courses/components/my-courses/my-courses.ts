import { Component, type OnInit, inject } from '@angular/core';

import { CoreCoursesHelperProvider } from '../../providers/helper';
import type { CoreCourseRecord } from '../../server';
import { CoreCoursesCourseProgressComponent } from '../course-progress/course-progress';

/** The user's courses as cards. The page around it builds its menu from the members. */
@Component({
  selector: 'core-courses-my-courses',
  imports: [CoreCoursesCourseProgressComponent],
  template: `@for (course of filteredCourses; track course.id) {
    <core-courses-course-progress [course]="course" showAll="true" />
  }`,
})
export class CoreCoursesMyCoursesComponent implements OnInit {
  courses?: CoreCourseRecord[];
  filteredCourses: CoreCourseRecord[] = [];
  coursesLoaded = false;

  private readonly helper = inject(CoreCoursesHelperProvider);

  async ngOnInit(): Promise<void> {
    this.courses = this.filteredCourses = await this.helper.getUserCourses();
    this.coursesLoaded = true;
  }
}
