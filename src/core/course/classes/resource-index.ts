import { Directive, EventEmitter, Input, type OnDestroy, type OnInit, Output, inject } from '@angular/core';

import { CoreAppProvider } from '@providers/app';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { CoreCourseProvider } from '../providers/course';
import type { CoreCourseModuleRecord } from '../server';

/** What pull-to-refresh hands over. */
export interface CoreCourseRefresher {
  complete(): unknown;
}

/**
 * The frame of every activity's screen: loading, refreshing, downloading, and the menu of the page. An activity extends
 * it, says in `fetchContent` what it shows, and puts its template into `core-course-index`.
 */
@Directive()
export abstract class CoreCourseResourceIndexBaseComponent<Instance extends { name?: string } = any> implements OnInit, OnDestroy {
  @Input() module!: CoreCourseModuleRecord;
  @Input() courseId!: number;
  /** The activity's own record, once it has been fetched. */
  @Output() readonly dataRetrieved = new EventEmitter<Instance>();

  /** The owner of the activity's files. */
  abstract readonly component: string;
  componentId = 0;
  /** The first fetch has ended, well or not. */
  loaded = false;
  description = '';
  externalUrl = '';
  /** Blog entries can be shown for the activity. */
  blog = false;
  isOnline = true;
  refreshIcon = 'spinner';
  /** Empty when the activity can't be downloaded. */
  prefetchStatusIcon = '';
  prefetchText = '';
  /** What the activity occupies on the device, ready to be read; empty when that is nothing. */
  size = '';

  protected readonly app = inject(CoreAppProvider);
  protected readonly courseProvider = inject(CoreCourseProvider);
  protected readonly domUtils = inject(CoreDomUtilsProvider);
  protected readonly navCtrl = inject(CoreNavController, { optional: true });

  ngOnInit(): void {
    this.componentId = this.module?.id;
    this.description = this.module?.description ?? '';
    this.externalUrl = this.module?.url ?? '';
    void this.load(false);
  }

  ngOnDestroy(): void {
    // Follows.
  }

  expandDescription(_event?: unknown): void {
    // Follows.
  }

  gotoBlog(_event?: unknown): void {
    void this.navCtrl?.push('AddonBlogEntriesPage', { cmId: this.module.id });
  }

  /** @param done Called when the work has ended, as the page's menu wants it. */
  async doRefresh(refresher?: CoreCourseRefresher | null, done?: (() => void) | null, _showErrors = false): Promise<void> {
    try {
      await this.invalidateContent().catch(() => undefined);
      await this.load(true);
    } finally {
      refresher?.complete();
      done?.();
    }
  }

  async prefetch(done?: () => void): Promise<void> {
    done?.();
  }

  async removeFiles(): Promise<void> {
    // Follows.
  }

  /** Fetches what the screen shows, and emits `dataRetrieved`. A failure is shown by the frame. */
  protected abstract fetchContent(refresh: boolean): Promise<void>;

  /** Marks stale what `fetchContent` reads. */
  protected abstract invalidateContent(): Promise<void>;

  private async load(refresh: boolean): Promise<void> {
    this.refreshIcon = 'spinner';
    try {
      await this.fetchContent(refresh);
    } catch (error) {
      this.domUtils.showErrorModal(error);
    } finally {
      this.loaded = true;
      this.refreshIcon = 'refresh';
    }
  }
}
