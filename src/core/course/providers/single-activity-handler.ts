/*
 * Answers no to the view of all sections, the download switch and the section selector for the
 * format `singleactivity`, and supplies its component.
 */
import type { CoreCourseFormatHandler } from './format-delegate';

/** Courses that are one activity. */
export class CoreCourseFormatSingleActivityHandler implements CoreCourseFormatHandler {
  readonly name = 'CoreCourseFormatSingleActivity';
  readonly format = 'singleactivity';

  canViewAllSections(): boolean {
    return false;
  }

  displayEnableDownload(): boolean {
    return false;
  }

  displaySectionSelector(): boolean {
    return false;
  }

  getCourseFormatComponent() {
    // Imported on demand: the component is requested when this method is called.
    return import('../components/single-activity/single-activity').then(
      (m) => m.CoreCourseFormatSingleActivityComponent,
    );
  }
}
