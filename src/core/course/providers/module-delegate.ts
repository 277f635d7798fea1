import { Injectable, type Injector } from '@angular/core';

import { CoreDelegate, type CoreDelegateHandler } from '@providers/delegate';
import type { CoreNavController } from '@providers/nav/nav-controller';

import type { CoreCourseRecord } from '@core/courses/server';
import { moduleIcon } from '../classes/module-icon';
import type { CoreCourseModuleRecord } from '../server';
import type { CoreCourseComponent } from './format-delegate';

/** An additional button at the end of an activity's row. */
export interface CoreCourseModuleHandlerButton {
  icon: string;
  mdIcon?: string;
  iosIcon?: string;
  /** A translation key. */
  label: string;
  hidden?: boolean;
  action(event: Event, navCtrl: CoreNavController | undefined, module: CoreCourseModuleRecord, courseId: number): void;
}

/** The contents of an activity's row. When the handler changes the record later, the row changes, too. */
export interface CoreCourseModuleHandlerData {
  /** Address of an image. */
  icon?: string;
  /** Site text of the module's context. */
  title?: string;
  a11yTitle?: string;
  class?: string;
  /** The row shows that it is being worked out. */
  loading?: boolean;
  /** The activity is busy, so it offers neither its buttons nor its download. */
  spinner?: boolean;
  buttons?: CoreCourseModuleHandlerButton[];
  /** Markup, for a state such as "3 new posts". */
  extraBadge?: string;
  /** Name of a colour, such as "warning". */
  extraBadgeColor?: string;
  /** Opens the activity. A row without it is only there to be read. */
  action?(
    event: Event | undefined,
    navCtrl: CoreNavController | undefined,
    module: CoreCourseModuleRecord,
    courseId: number,
    params?: Record<string, unknown>,
  ): unknown;
}

/** The component that shows an activity, on its own page or in a course that consists of it. */
export interface CoreCourseModuleMainComponent {
  module: CoreCourseModuleRecord;
  courseId: number;
  /** The user refreshes the page around it. */
  doRefresh?(): Promise<void>;
  /** The page around it has come to the screen, or has been left. */
  ionViewDidEnter?(): void;
  ionViewDidLeave?(): void;
}

/** Adds a type of activity to the courses. `activityFeature` makes such a handler for most types. */
export interface CoreCourseModuleHandler extends CoreDelegateHandler {
  /** The type, without "mod_": "quiz". */
  modName: string;
  /** @param siteId What the handler finds out later has to be found out for this account. */
  getData(
    module: CoreCourseModuleRecord,
    courseId: number,
    sectionId: number | undefined,
    siteId: string,
  ): CoreCourseModuleHandlerData;
  getIconSrc?(): string | undefined;
  /** The component that shows an activity inside a course page: a `CoreCourseModuleMainComponent`. */
  getMainComponent?(
    injector: Injector,
    course: CoreCourseRecord,
    module: CoreCourseModuleRecord,
  ): CoreCourseComponent | Promise<CoreCourseComponent>;
}

declare module '@providers/features' {
  interface CoreDelegateHandlers {
    CoreCourseModuleDelegate: CoreCourseModuleHandler;
  }
}

/** The registry of activity types. */
@Injectable({ providedIn: 'root' })
export class CoreCourseModuleDelegate extends CoreDelegate<CoreCourseModuleHandler> {
  protected override readonly handlerKey = 'modName';

  constructor() {
    super('CoreCourseModuleDelegate');
  }

  /** Whether the application knows the type, be it usable on the current site or not. */
  hasHandler(modName: string): boolean {
    return !!this.getRegisteredHandler(modName);
  }

  /** Whether the site has switched the type off for this application. */
  async isTypeDisabledInSite(modName: string): Promise<boolean> {
    return this.isDisabled(modName);
  }

  /** As long as it is not known which types are enabled, all count: a course doesn't wait for that. */
  override getEnabledHandler(modName: string): CoreCourseModuleHandler | undefined {
    if (this.isDisabled(modName)) {
      return undefined;
    }

    return this.areHandlersLoaded() ? super.getEnabledHandler(modName) : this.getRegisteredHandler(modName);
  }

  /** A module whose type can't be shown gets a row that leads to an explanation. */
  getDataForModule(
    modName: string,
    module: CoreCourseModuleRecord,
    courseId: number,
    sectionId?: number,
    siteId = this.sites.getCurrentSiteId(),
  ): CoreCourseModuleHandlerData {
    try {
      const data = this.getEnabledHandler(modName)?.getData(module, courseId, sectionId, siteId);
      if (data) {
        return data;
      }
    } catch (error) {
      this.logger.error(`The row of "${module.name}" could not be made`, error);
    }

    return {
      icon: this.getIconSrcForType(modName),
      title: module.name,
      class: 'core-course-module-unsupported',
      action: (_event, navCtrl, record, course) =>
        navCtrl?.push('CoreCourseUnsupportedModulePage', { module: record, courseId: course }),
    };
  }

  getIconSrcForType(modName: string): string {
    return this.getEnabledHandler(modName)?.getIconSrc?.() ?? moduleIcon(modName);
  }

  /** The explanation stands in for a type that can't be shown. */
  async getMainComponentForModule(
    injector: Injector,
    course: CoreCourseRecord,
    module: CoreCourseModuleRecord,
  ): Promise<CoreCourseComponent> {
    await this.handlersLoaded();
    const handler = this.getEnabledHandler(module.modname);
    if (handler) {
      return handler.getMainComponent?.(injector, course, module);
    }
    const { CoreCourseUnsupportedModuleComponent } =
      await import('../components/unsupported-module/unsupported-module');

    return CoreCourseUnsupportedModuleComponent;
  }

  private isDisabled(modName: string): boolean {
    return this.isFeatureDisabled(`mod_${modName}`);
  }
}
