import type { Type } from '@angular/core';

import type { CoreFeature } from '@providers/features';

import type { CoreCourseModuleHandler, CoreCourseModuleMainComponent } from '../providers/module-delegate';
import type { CoreCourseModulePrefetchHandler } from '../providers/module-prefetch-delegate';
import type { CoreCourseModuleRecord } from '../server';
import { type CoreCoursePrefetchIdentity, lazyPrefetchHandler } from './lazy-prefetch-handler';
import { moduleIcon } from './module-icon';

/** The parameters of an activity's page, which gives all of them to the component. */
export interface CoreCourseActivityPageParams {
  module: CoreCourseModuleRecord;
  courseId: number;
}

export interface CoreCourseActivity extends Partial<CoreCourseModuleHandler>, CoreFeature {
  /** The name of the feature. The activity's files are stored under it, too. */
  name: string;
  /** The type, without "mod_": "page". */
  modName: string;
  /** The component that shows the activity, on its own page or in a course that consists of this activity only. */
  component: () => Promise<Type<CoreCourseModuleMainComponent>>;
  /** Makes the activity usable offline. */
  download?: Partial<CoreCoursePrefetchIdentity> & { load(): Promise<Type<CoreCourseModulePrefetchHandler>> };
}

/**
 * A feature that is a type of activity: the row in the course, which leads to the page (`AddonModPollIndexPage`), and the
 * download. What the row shows beyond the activity's name goes into `getData`.
 */
export function activityFeature(activity: CoreCourseActivity): CoreFeature {
  const { component, download, pages, handlers, offline, packageResults, providers, start, ...handler } = activity;
  const { name, modName, getIconSrc = () => moduleIcon(modName) } = handler;
  const page = `${name}IndexPage`;

  return {
    offline,
    packageResults,
    providers,
    start,
    pages: {
      ...pages,
      // The code of the component is loaded together with that of the page.
      [page]: async () => {
        const [{ CoreCourseActivityPage }] = await Promise.all([import('../pages/activity/activity'), component()]);

        return CoreCourseActivityPage;
      },
    },
    handlers: {
      CoreCourseModuleDelegate: {
        getIconSrc,
        getData: (module) => ({
          icon: getIconSrc() ?? moduleIcon(modName),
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
      ...handlers,
    },
  };
}
