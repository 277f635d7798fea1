import type { CorePageName } from '@classes/pages';

import type { CoreCourseComponent } from '../providers/format-delegate';
import {
  type CoreCourseModuleHandler,
  type CoreCourseModuleHandlerData,
  moduleIcon,
} from '../providers/module-delegate';
import type { CoreCourseModuleRecord } from '../server';

/**
 * A type of activity that opens on a page of its own. A feature extends it and registers the result:
 *
 *     class AddonModPageModuleHandler extends CoreCourseModuleBaseHandler {
 *       readonly name = 'AddonModPage';
 *       readonly modName = 'page';
 *       readonly page = 'AddonModPageIndexPage';
 *
 *       getMainComponent = () => import('./components/index/index').then((m) => m.AddonModPageIndexComponent);
 *     }
 */
export abstract class CoreCourseModuleBaseHandler implements CoreCourseModuleHandler {
  abstract readonly name: string;
  abstract readonly modName: string;
  /** Name of the page that shows the activity. It gets the parameters `module` and `courseId`. */
  abstract readonly page: CorePageName;

  getMainComponent?(): Promise<CoreCourseComponent>;

  getData(module: CoreCourseModuleRecord): CoreCourseModuleHandlerData {
    return {
      icon: this.getIconSrc(),
      title: module.name,
      class: `core-mod-${this.modName}`,
      action: (_event, navCtrl, record, courseId, params) =>
        navCtrl?.pushByName(this.page, { ...params, module: record, courseId }),
    };
  }

  getIconSrc(): string {
    return moduleIcon(this.modName);
  }
}
