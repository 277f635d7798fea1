import type { Type } from '@angular/core';

import type { CorePageName } from '@classes/pages';
import type { CoreFeature } from '@providers/features';

import type { CoreCourseModuleHandler, CoreCourseModuleMainComponent } from '../providers/module-delegate';
import type { CoreCourseModulePrefetchHandler } from '../providers/module-prefetch-delegate';
import { type CoreCoursePrefetchIdentity, lazyPrefetchHandler } from './lazy-prefetch-handler';
import { moduleIcon } from './module-icon';

type Handlers = NonNullable<CoreFeature['handlers']>;

export interface CoreCourseActivity extends Partial<CoreCourseModuleHandler> {
  /** Of the feature; its files are stored under it too. */
  name: string;
  /** The type, without "mod_": "page". */
  modName: string;
  /** The page that a tap on the activity opens, with the parameters `module` and `courseId`. */
  page: CorePageName;
  /** Shows the activity, on its page and inside a course that is nothing else. */
  component?: () => Promise<Type<CoreCourseModuleMainComponent>>;
  /** Makes the activity usable offline. */
  download?: Partial<CoreCoursePrefetchIdentity> & { load(): Promise<Type<CoreCourseModulePrefetchHandler>> };
}

/** The handlers with which a type of activity takes part in courses. What a row shows beyond its name goes into `getData`. */
export function activityHandlers({
  page,
  component,
  download,
  ...handler
}: CoreCourseActivity): Pick<Handlers, 'CoreCourseModuleDelegate' | 'CoreCourseModulePrefetchDelegate'> {
  const { name, modName } = handler;

  return {
    CoreCourseModuleDelegate: {
      getIconSrc: () => moduleIcon(modName),
      getData: (module) => ({
        icon: moduleIcon(modName),
        title: module.name,
        class: `core-mod-${modName}`,
        action: (_event, navCtrl, record, courseId, params) =>
          navCtrl?.pushByName(page, { ...params, module: record, courseId }),
      }),
      getMainComponent: component,
      ...handler,
    },
    CoreCourseModulePrefetchDelegate: () =>
      download ? lazyPrefetchHandler({ name, modName, component: name, ...download }, download.load) : [],
  };
}
