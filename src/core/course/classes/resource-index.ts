import { Directive, EventEmitter, Input, type OnDestroy, type OnInit, Output, inject } from '@angular/core';

import { CoreConstants, type CoreDownloadStatus, hasStoredCopy } from '@core/constants';
import { CoreAppProvider } from '@providers/app';
import { CoreEventsProvider } from '@providers/events';
import type { CoreLoader } from '@providers/loader/loader';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CorePagesProvider } from '@providers/nav/pages';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { CoreTextUtilsProvider } from '@providers/utils/text';

import { CoreCourseProvider } from '../providers/course';
import { CoreCourseHelperProvider } from '../providers/helper';
import type { CoreCourseModuleMainComponent } from '../providers/module-delegate';
import { CoreCourseModulePrefetchDelegate } from '../providers/module-prefetch-delegate';
import type { CoreCourseModuleRecord } from '../server';

/** The control for pull-to-refresh. */
export interface CoreCourseRefresher {
  complete(): unknown;
}

/** By then the content shows. In milliseconds. */
const SIZE_DELAY = 1000;
/** Icons and translation keys of the menu's download item, by the status of the download. */
const PREFETCH_ITEM: Partial<Record<CoreDownloadStatus, [icon: string, text: string]>> = {
  [CoreConstants.NOT_DOWNLOADED]: ['cloud-download', 'core.download'],
  [CoreConstants.DOWNLOADING]: ['spinner', 'core.course.downloadingmodule'],
  [CoreConstants.DOWNLOADED]: ['refresh', 'core.course.downloadagain'],
  [CoreConstants.OUTDATED]: ['refresh', 'core.course.downloadnewer'],
};

/**
 * The frame of an activity's screen: it loads, refreshes and downloads the activity, and fills the menu of the page. An
 * activity extends it, sets `content` to its loader, and puts its template into `core-course-index`, which draws the
 * frame.
 */
@Directive()
export abstract class CoreCourseResourceIndexBaseComponent<Instance extends { name?: string } = any>
  implements CoreCourseModuleMainComponent, OnInit, OnDestroy
{
  @Input() module!: CoreCourseModuleRecord;
  @Input() courseId!: number;
  /** The activity's own record, once it has been fetched. */
  @Output() readonly dataRetrieved = new EventEmitter<Instance>();

  /** The component under which the activity's files are stored. */
  abstract readonly component: string;
  /** Loads what the screen shows. Its `onShown` emits `dataRetrieved`. */
  abstract readonly content: CoreLoader<any>;
  componentId = 0;
  description = '';
  externalUrl = '';
  /** The menu offers blog entries about the activity. */
  blog = false;
  refreshIcon = 'spinner';
  /** Empty when the activity can't be downloaded. */
  prefetchStatusIcon = '';
  prefetchText = '';
  /** The size of what is stored, as a text; empty when that is nothing. */
  size = '';
  /** Something is stored, even if it consists of texts, which don't count for `size`. */
  isStored = false;
  /** The user has taken the activity along. */
  isDownloaded = false;

  /** The page can be refreshed by pulling it down. */
  readonly canBePulled: boolean = false;
  /** Translation key of the menu's refresh item. */
  readonly refreshText: string = 'core.refresh';
  /** Where the items stand in the page's menu. */
  readonly downloadPriority: number = 600;
  readonly removeFilesPriority: number = 500;

  protected readonly app = inject(CoreAppProvider);
  protected readonly courseHelper = inject(CoreCourseHelperProvider);
  protected readonly courseProvider = inject(CoreCourseProvider);
  protected readonly domUtils = inject(CoreDomUtilsProvider);
  protected readonly events = inject(CoreEventsProvider);
  protected readonly navCtrl = inject(CoreNavController, { optional: true }) ?? undefined;
  protected readonly prefetchDelegate = inject(CoreCourseModulePrefetchDelegate);
  protected readonly siteId = inject(CoreSitesProvider).getCurrentSiteId();
  protected readonly textUtils = inject(CoreTextUtilsProvider);
  protected readonly translate = inject(CoreTranslateProvider);

  private readonly pages = inject(CorePagesProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly statusObserver = this.events.on(
    CoreCourseModulePrefetchDelegate.MODULE_STATUS_CHANGED,
    ({ moduleId, status }) => moduleId === this.module?.id && void this.showStatus(status),
    this.siteId,
  );
  private downloadedBytes = 0;
  private wasViewed = false;
  private refreshing?: { sync: boolean; isOver: Promise<void> };

  /** The first fetch has ended, well or not. */
  get loaded(): boolean {
    return this.content.loaded;
  }

  get isOnline(): boolean {
    return this.app.isOnline();
  }

  /** Whether the menu offers to refresh the screen. */
  get showsRefresh(): boolean {
    return true;
  }

  /** Whether the menu offers the whole description. */
  get showsExpandDescription(): boolean {
    return !!this.description;
  }

  /** Whether the menu offers to delete what is stored. */
  get showsRemoveFiles(): boolean {
    return this.isStored;
  }

  /** Whether the activity hides an item of the menu, such as "displayRefresh" or "displaySize". */
  isItemHidden(_name: string): boolean {
    return false;
  }

  ngOnInit(): void {
    this.componentId = this.module?.id;
    this.description = this.module?.description ?? '';
    this.externalUrl = this.module?.url ?? '';
    this.blog =
      this.pages.has('AddonBlogEntriesPage') && !!this.sites.getCurrentSite()?.canUseAdvancedFeature('enableblogs');
    void this.loadStatus();
    this.content.shown.subscribe(() => this.logFirstView());
    void this.content.load().then(() => (this.refreshIcon = 'refresh'));
  }

  ngOnDestroy(): void {
    if (this.wasViewed) {
      void this.courseProvider.checkModuleCompletion(this.module, this.courseId, this.siteId).catch(() => undefined);
    }
    this.statusObserver.off();
  }

  expandDescription(_event?: unknown): void {
    this.textUtils.expandText(
      this.translate.instant('core.description'),
      this.description,
      this.component,
      this.module.id,
      [],
      true,
      'module',
      this.module.id,
      this.courseId,
    );
  }

  gotoBlog(_event?: unknown): void {
    void this.navCtrl?.pushByName('AddonBlogEntriesPage', { cmId: this.module.id });
  }

  /**
   * Loads everything again. A second call waits for the first, but with `sync` it sends the offline work if the first
   * one hasn't.
   *
   * @param refresher The control for pull-to-refresh.
   * @param done Called at the end, for the item of the page's menu.
   * @param sync Sends the offline work first, and tells the user what has become of it.
   */
  async doRefresh(refresher?: CoreCourseRefresher | null, done?: unknown, sync = false): Promise<void> {
    while (sync && this.refreshing && !this.refreshing.sync) {
      await this.refreshing.isOver;
    }
    this.refreshing ??= { sync, isOver: this.refresh(sync).finally(() => (this.refreshing = undefined)) };
    await this.refreshing.isOver;
    refresher?.complete();
    if (typeof done === 'function') {
      done();
    }
  }

  /** Downloads the activity, or its newest version. */
  async prefetch(done?: unknown): Promise<void> {
    // It may take long to find out the size.
    this.prefetchStatusIcon = 'spinner';
    const status = await this.prefetchDelegate
      .getModuleStatus(this.module, this.courseId, this.siteId)
      .catch(() => undefined);
    try {
      await this.courseHelper.confirmAndPrefetchModule(
        this.module,
        this.courseId,
        status !== CoreConstants.NOT_DOWNLOADED,
        this.siteId,
      );
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'core.errordownloading', true);
    } finally {
      await this.loadStatus();
      if (typeof done === 'function') {
        done();
      }
    }
  }

  async removeFiles(): Promise<void> {
    try {
      await this.courseHelper.confirmRemoveFiles(this.size, [this.module], this.siteId);
      await this.prefetchDelegate.removeModuleFiles(this.module, this.courseId, this.siteId);
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'core.errordeletefile', true);
    } finally {
      await this.loadStatus();
    }
  }

  /** Tells the site that the user has seen the activity. */
  protected logView(): Promise<void> {
    return this.courseProvider.viewModule(this.module, this.courseId, this.siteId);
  }

  /** @param _sync Sends the offline work first. */
  protected async refresh(_sync: boolean): Promise<void> {
    this.refreshIcon = 'spinner';
    await this.content.refresh();
    this.refreshIcon = 'refresh';
  }

  private logFirstView(): void {
    if (!this.wasViewed) {
      this.wasViewed = true;
      void this.logView().catch(() => undefined);
    }
  }

  private async loadStatus(): Promise<void> {
    await this.showStatus(
      await this.prefetchDelegate
        .getModuleStatus(this.module, this.courseId, this.siteId)
        .catch(() => CoreConstants.NOT_DOWNLOADABLE),
    );
  }

  private async showStatus(status: CoreDownloadStatus): Promise<void> {
    const [icon, text] = PREFETCH_ITEM[status] ?? ['', ''];
    this.prefetchStatusIcon = icon;
    this.isDownloaded = hasStoredCopy(status);
    this.prefetchText = text && this.translate.instant(text);
    this.downloadedBytes = Number(
      await this.prefetchDelegate.getModuleDownloadedSize(this.module, this.courseId, this.siteId).catch(() => 0),
    );
    this.isStored = this.downloadedBytes > 0 || this.isDownloaded;
    if (this.downloadedBytes > 0 && !this.size) {
      // Only a menu says it, and the first size costs the browser as much as drawing a page.
      await new Promise((resolve) => setTimeout(resolve, SIZE_DELAY));
    }
    this.size = this.downloadedBytes > 0 ? this.textUtils.bytesToSize(this.downloadedBytes) : '';
  }
}
