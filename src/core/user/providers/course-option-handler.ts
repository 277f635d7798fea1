/*
 * Offers the participants of a course as a tab, and loads the tab's component only when its
 * display data is asked for.
 */
import type { CoreCourseOptionsHandler, CoreCourseOptionsHandlerData } from '@core/course/providers/options-delegate';
import type { CoreCourseUserOptions } from '@core/courses/server';

/** The tab of a course with its participants. */
export class CoreUserParticipantsCourseOptionHandler implements CoreCourseOptionsHandler {
  readonly name = 'CoreUserParticipants';
  readonly priority = 600;

  isEnabledForCourse(_courseId: number, _access: unknown, navOptions?: CoreCourseUserOptions): boolean {
    // Missing options, or options that don't mention participants, leave the tab on; an explicit
    // `false` hides it.
    return navOptions?.['participants'] ?? true;
  }

  async getDisplayData(): Promise<CoreCourseOptionsHandlerData> {
    const { CoreUserParticipantsComponent } = await import('../components/participants/participants');

    return { title: 'core.user.participants', component: CoreUserParticipantsComponent };
  }
}
