import { Directive, Injector, Input, type OnDestroy, type OnInit, inject } from '@angular/core';

import { CoreRatingSyncProvider } from '@core/rating/providers/sync';
import type { CoreEventObserver } from '@providers/events';
import { isWaiting } from '@providers/offline/item';
import { type CoreOfflineChange, CoreOfflineQueue } from '@providers/offline/queue';
import type { CoreSyncBaseProvider } from '@providers/offline/sync-base';

import { CoreCourseResourceIndexBaseComponent } from './resource-index';

/**
 * The frame of an activity whose users do something that may have to wait on the device: it follows that work and
 * offers to send it.
 */
@Directive()
export abstract class CoreCourseActivityIndexBaseComponent<Instance extends { name?: string } = any>
  extends CoreCourseResourceIndexBaseComponent<Instance>
  implements OnInit, OnDestroy
{
  /** The group to show first, in activities where groups work separately. */
  @Input() group?: number;

  /** The activity has work that has not been sent yet. */
  hasOffline = false;
  /** The site has refused some of the work. */
  hasRefused = false;
  syncIcon = 'sync';
  /** The type's name in the user's language. */
  moduleName = '';

  override readonly canBePulled: boolean = true;
  readonly syncPriority: number = 600;
  override readonly downloadPriority: number = 500;
  override readonly removeFilesPriority: number = 400;

  /** The activity's own sync provider. With it the frame follows the offline work and can send it. */
  protected readonly sync?: CoreSyncBaseProvider<any, any>;
  /** The activity's items are rated, so that waiting ratings count as its offline work, too. */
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
      !component || this.getWorkSources().some(([sync, id]) => component === sync.component && syncId === id);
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

  /** The sync id of the activity's offline work: see `syncIdOf` of its offline provider. */
  protected getSyncId(): number | string {
    return this.module.instance;
  }

  /** Updates `hasOffline` and `hasRefused`. */
  protected async checkOffline(): Promise<void> {
    const items = await Promise.all(this.getWorkSources().map(([sync, id]) => sync.getItems(id, this.siteId)));
    this.hasOffline = items.flat().some(isWaiting);
    this.hasRefused = items.flat().some(({ isRefused }) => isRefused);
  }

  /** @param isWanted The user has asked for it. */
  protected async synchronise(isWanted: boolean): Promise<void> {
    const [first, ...others] = this.getWorkSources();
    await first?.[0].synchronise(first[1], isWanted, this.siteId, others);
  }

  protected override async refresh(sync: boolean): Promise<void> {
    this.syncIcon = 'spinner';
    if (sync) {
      await this.synchronise(true);
    }
    await super.refresh(sync);
    this.syncIcon = 'sync';
  }

  private getWorkSources(): [sync: CoreSyncBaseProvider<any, any>, id: number | string][] {
    const ratings = this.hasRatedItems && this.injector.get(CoreRatingSyncProvider);

    return [
      ...(this.sync ? [[this.sync, this.getSyncId()] as [typeof this.sync, number | string]] : []),
      ...(ratings ? [[ratings, ratings.idOfModule(this.module.id)] as [typeof ratings, string]] : []),
    ];
  }

  /**
   * Updates the state of the offline work. A loader without `addOwnWork` has to load again, because it may show that
   * work.
   */
  private offlineChanged(): void {
    void this.checkOffline();
    if (!this.content.addsOwnWork) {
      void this.content.reload();
    }
  }
}
