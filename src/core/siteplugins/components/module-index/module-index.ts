/*
 * Places the content of a plugin inside the common frame of an activity, which gets this component
 * as its index. At the start the record is found by the module's kind, and the nested content
 * component then asks the site for what to show. Loading state, hidden menu items and the second
 * half of a refresh all depend on that nested component.
 */
import { Component, ViewChild, inject } from '@angular/core';

import type { CoreCourseActivityPageParams } from '@core/course/classes/activity';
import { CoreCourseResourceIndexBaseComponent } from '@core/course/classes/resource-index';
import { CoreCourseComponentsModule } from '.@core/course/components/components.module';
import { CoreCourseModuleDelegate } from '@core/course/providers/module-delegate';
import { CoreLoader } from '@providers/loader/loader';
import { CoreSitesProvider } from '@providers/sites';

import { CoreSitePluginsProvider } from '../../providers/siteplugins';
import { CoreSitePluginsPluginContentComponent } from '../plugin-content/plugin-content';

/**
 * Merged into the app's own list of page parameters, so that this page's name is known to the type
 * checker.
 */
declare module '@classes/pages' {
  interface CorePageParams {
    CoreSitePluginsModuleIndexPage: CoreCourseActivityPageParams;
  }
}

/** An activity that a plugin shows, with the menu that every activity has. */
@Component({
  selector: 'core-site-plugins-module-index',
  imports: [CoreCourseComponentsModule, CoreSitePluginsPluginContentComponent],
  template: `<core-course-index [index]="this" [showDescription]="false">
    @if (record; as handler) {
      <core-site-plugins-plugin-content
        [component]="handler.plugin.component"
        [method]="handler.handlerSchema.method ?? ''"
        [args]="args"
        [initResult]="handler.initResult"
        [data]="jsData"
        [pageTitle]="module.name"
      />
    }
  </core-course-index>`,
})
export class CoreSitePluginsModuleIndexComponent extends CoreCourseResourceIndexBaseComponent {
  @ViewChild(CoreSitePluginsPluginContentComponent) plugin?: CoreSitePluginsPluginContentComponent;

  override readonly canBePulled = true;
  /** The plugin loads what it shows; the frame has nothing of its own to wait for. */
  readonly content = new CoreLoader<object>({
    // Gives an empty object at once, so this loader makes no request.
    fetch: async () => ({}),
    errorMessage: 'core.course.erroropenmodule',
  });

  args: Record<string, unknown> = {};
  jsData: Record<string, unknown> = {};
  protected record?: ReturnType<CoreSitePluginsProvider['getHandlerRecord']>;

  private readonly modules = inject(CoreCourseModuleDelegate);
  private readonly sitePlugins = inject(CoreSitePluginsProvider);
  private readonly userId = inject(CoreSitesProvider).getCurrentSiteUserId();

  /**
   * Empty until ngOnInit has found a record, and also when there is none.
   */
  get component(): string {
    return this.record?.plugin.component ?? '';
  }

  override get loaded(): boolean {
    // Follows the nested component instead of the loader above, which has nothing real to load. It
    // is false until that component exists.
    return !!this.plugin?.dataLoaded;
  }

  override ngOnInit(): void {
    const { module, courseId } = this;
    this.record = this.sitePlugins.getHandlerRecord(this.modules.getEnabledHandler(module.modname)?.name);
    // As a download has asked for it.
    this.args = { courseid: courseId, cmid: module.id, userid: this.userId };
    this.jsData = { module, courseId };
    // The record has to be set by now, as the component getter reads it and would give an empty
    // string otherwise.
    super.ngOnInit();
    // The plugin decides what belongs to its activity.
    this.blog = false;
  }

  /** The script of the plugin may do without an item of the menu. */
  override isItemHidden(name: string): boolean {
    // Only a member that is exactly false hides the item; one that is missing or 0 leaves it
    // visible.
    return this.plugin?.compileComponent?.componentInstance?.[name] === false;
  }

  protected override async refresh(sync: boolean): Promise<void> {
    await super.refresh(sync);
    // The plugin's content is read after the base class has finished, so the spinner is set for
    // this part too.
    this.refreshIcon = 'spinner';
    await this.plugin?.refreshContent(false);
    this.refreshIcon = 'refresh';
  }
}
