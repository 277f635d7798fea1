/*
 * Describes the page activity to the course by its names, and imports its component only when
 * getMainComponent is called.
 */
import { CoreCourseModuleBaseHandler } from '@core/course/classes/module-handler';

export class AddonModPageModuleHandler extends CoreCourseModuleBaseHandler {
  readonly name = 'AddonModPage';
  readonly modName = 'page';
  readonly page = 'AddonModPageIndexPage';

  override getMainComponent() {
    return import('../components/index/index').then((m) => m.AddonModPageIndexComponent);
  }
}
