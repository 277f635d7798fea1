import type { CoreMainMenuHandler, CoreMainMenuHandlerData } from '@core/mainmenu/providers/delegate';

/** The dashboard's place in the main menu: the first. */
export class CoreCoursesMainMenuHandler implements CoreMainMenuHandler {
  readonly name = 'CoreCourses';
  readonly priority = 1100;

  getDisplayData(): CoreMainMenuHandlerData {
    return {
      title: 'core.courses.mytarnel',
      icon: 'home',
      class: 'core-courses-my-tarnel',
      page: 'CoreCoursesDashboardPage',
    };
  }
}
