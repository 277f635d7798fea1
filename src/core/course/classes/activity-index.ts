import { Directive, Input, type OnDestroy, type OnInit } from '@angular/core';

import type { CoreEventObserver } from '@providers/events';
import type { CoreSyncResult } from '@providers/sync-base';

import { CoreCourseResourceIndexBaseComponent } from './resource-index';

/**
 * The frame of activities that keep work on the device until it can be sent. `fetchContent` also sets `hasOffline`.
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
  syncIcon = 'sync';
  /** The type's name in the user's language. */
  moduleName = '';

  readonly syncPriority: number = 600;
  override readonly downloadPriority: number = 500;
  override readonly removeFilesPriority: number = 400;

  /** The event with which the activity's synchronisation provider tells of what it has sent in the background. */
  protected readonly syncEventName?: string;
  private syncObserver?: CoreEventObserver;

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

    if (this.syncEventName) {
      this.syncObserver = this.events.on(
        this.syncEventName,
        (data) => this.isAutoSyncOfThis(data) && void this.doRefresh(),
        this.siteId,
      );
    }
  }

  override ngOnDestroy(): void {
    super.ngOnDestroy();
    this.syncObserver?.off();
  }

  /** Sends the offline work, as `sync` of the activity's synchronisation provider does. */
  protected async synchronise(): Promise<CoreSyncResult | undefined> {
    return undefined;
  }

  /** Whether the data of `syncEventName` speaks of this very activity. */
  protected isAutoSyncOfThis(_data: any): boolean {
    return false;
  }

  protected override async refresh(sync: boolean): Promise<void> {
    this.syncIcon = 'spinner';
    if (sync) {
      try {
        (await this.synchronise())?.warnings.forEach((warning) => this.domUtils.showErrorModal(warning));
      } catch (error) {
        this.domUtils.showErrorModalDefault(error, 'core.errorsync', true);
      }
    }
    await super.refresh(sync);
    this.syncIcon = 'sync';
  }
}
