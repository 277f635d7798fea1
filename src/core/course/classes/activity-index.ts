import { Directive, Injector, Input, type OnDestroy, type OnInit, inject } from '@angular/core';

import { CoreRatingSyncProvider } from '@core/rating/providers/sync';
import type { CoreEventObserver } from '@providers/events';
import { isWaiting } from '@providers/offline/item';
import { type CoreOfflineChange, CoreOfflineQueue } from '@providers/offline/queue';
import type { CoreSyncBaseProvider, CoreSyncResult } from '@providers/offline/sync-base';

import { CoreCourseResourceIndexBaseComponent } from './resource-index';

/**
 * The frame of activities that keep work on the device until it can be sent.
 */
@Directive()
export abstract class CoreCourseActivityIndexBaseComponent<Instance extends { name?: string } = any>
  extends CoreCourseResourceIndexBaseComponent<Instance>
  implements OnInit, OnDestroy
{
  /** The group to show first, in activities that groups do each for themselves. */
  @Input() group?: number;

  /** The activity has work that has not been sent yet. */
  hasOffline = false;
  /** The site won't take some of the work. */
  hasRefused = false;
  syncIcon = 'sync';
  /** The type's name in the user's language. */
  moduleName = '';

  override readonly canBePulled: boolean = true;
  readonly syncPriority: number = 600;
  override readonly downloadPriority: number = 500;
  override readonly removeFilesPriority: number = 400;

  /** The activity's synchronisation provider. With it the frame sends the offline work and follows it. */
  protected readonly sync?: CoreSyncBaseProvider<any, any>;
  /** Its items are rated: ratings that wait are work of the activity, too. */
  protected readonly hasRatedItems: boolean = false;
  private readonly injector = inject(Injector);
  private syncObservers: CoreEventObserver[] = [];

  override get showsRefresh(): boolean {
    return this.loaded && !this.hasOffline && this.isOnline;
  }

  /** Whether the menu offers to send the offline work. */
  get showsSync(): boolean {
    return this.loaded && this.hasOffline && this.isOnline;
  }

  override ngOnInit(): void {
    super.ngOnInit();
    this.moduleName = this.module?.modnametranslated ?? '';

    const isOwn = ({ component, syncId }: CoreOfflineChange): boolean =>
      this.getWork().some(([sync, id]) => component === sync.component && syncId === id);
    this.syncObservers = [
      this.events.on(CoreOfflineQueue.CHANGED, (change) => isOwn(change) && this.offlineChanged(), this.siteId),
      this.events.on(
        CoreOfflineQueue.SYNCED,
        (change) => isOwn(change) && !this.content.addsOwnWork && void this.content.reload(true),
        this.siteId,
      ),
    ];
    void this.checkOffline();
  }

  override ngOnDestroy(): void {
    super.ngOnDestroy();
    this.syncObservers.forEach((observer) => observer.off());
  }

  /** What the activity's offline work has in common. */
  protected getSyncId(): number | string {
    return this.module.instance!;
  }

  /** Finds out `hasOffline` and `hasRefused`. */
  protected async checkOffline(): Promise<void> {
    const items = await Promise.all(this.getWork().map(([sync, id]) => sync.getItems(id, this.siteId)));
    this.hasOffline = items.flat().some(isWaiting);
    this.hasRefused = items.flat().some(({ isRefused }) => isRefused);
  }

  /** Sends the offline work. */
  protected async synchronise(): Promise<CoreSyncResult> {
    const results = await Promise.all(this.getWork().map(([sync, id]) => sync.sync(id, this.siteId)));

    return {
      updated: results.some(({ updated }) => updated),
      warnings: results.flatMap(({ warnings }) => warnings),
    };
  }

  protected override async refresh(sync: boolean): Promise<void> {
    this.syncIcon = 'spinner';
    if (sync) {
      try {
        (await this.synchronise()).warnings.forEach((warning) => this.domUtils.showErrorModal(warning));
      } catch (error) {
        this.domUtils.showErrorModalDefault(error, 'core.errorsync', true);
      }
    }
    await super.refresh(sync);
    this.syncIcon = 'sync';
  }

  private getWork(): [sync: CoreSyncBaseProvider<any, any>, id: number | string][] {
    const ratings = this.hasRatedItems && this.injector.get(CoreRatingSyncProvider);

    return [
      ...(this.sync ? [[this.sync, this.getSyncId()] as [typeof this.sync, number | string]] : []),
      ...(ratings ? [[ratings, ratings.idOfModule(this.module.id)] as [typeof ratings, string]] : []),
    ];
  }

  /** The screen may show the offline work beside what the site has. */
  private offlineChanged(): void {
    void this.checkOffline();
    if (!this.content.addsOwnWork) {
      void this.content.reload();
    }
  }
}
