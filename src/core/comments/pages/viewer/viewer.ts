import { Component, type OnDestroy, type OnInit, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonFab } from '@ionic/angular/ion-fab';
import { IonFabButton } from '@ionic/angular/ion-fab-button';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreUserComponentsModule } from '.@core/user/components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreEventsProvider } from '@providers/events';
import { CoreListLoader } from '@providers/loader/list-loader';
import { CoreNavigatorProvider } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';
import { type CoreOfflineChange, type CoreOfflineItem, CoreOfflineQueue } from '@providers/offline/queue';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { CoreTextUtilsProvider } from '@providers/utils/text';

import { type CoreCommentsPart, CoreCommentsProvider, areaOf } from '../../providers/comments';
import { CoreCommentsOfflineProvider, type CoreCommentsWork } from '../../providers/offline';
import { CoreCommentsSyncProvider } from '../../providers/sync';
import type { CoreCommentsCommentRecord } from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    CoreCommentsViewerPage: {
      contextLevel: string;
      instanceId: number | string;
      componentName: string;
      itemId: number | string;
      area?: string;
      /** Site text. */
      title?: string;
      courseId?: number | string;
    };
  }
}

/** The comments on one thing, with those that the site doesn't have yet. */
@Component({
  selector: 'page-core-comments-viewer',
  imports: [
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    CoreUserComponentsModule,
    IonContent,
    IonFab,
    IonFabButton,
    IonHeader,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'viewer.html',
})
export class CoreCommentsViewerPage implements OnInit, OnDestroy {
  readonly params = inject(CoreNavParams<'CoreCommentsViewerPage'>).data;
  showDelete = false;
  /** What the site doesn't have yet. */
  waiting: CoreOfflineItem<CoreCommentsWork>[] = [];
  isSyncing = false;

  private readonly comments = inject(CoreCommentsProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly navigator = inject(CoreNavigatorProvider);
  private readonly offline = inject(CoreCommentsOfflineProvider);
  private readonly sync = inject(CoreCommentsSyncProvider);
  protected readonly textUtils = inject(CoreTextUtilsProvider);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly site = inject(CoreSitesProvider).getCurrentSite()!;
  private readonly area = areaOf(
    this.params.contextLevel,
    this.params.instanceId,
    this.params.componentName,
    this.params.itemId,
    this.params.area,
  );
  private readonly syncId = this.offline.syncIdOf(this.area);

  readonly title = this.params.title || this.translate.instant('core.comments.comments');
  /** In the middle of a sentence, where German keeps its capitals. */
  protected readonly listName = this.translate.inSentence('core.comments.comments');
  /** Whoever may add comments here may delete those that say so. */
  readonly canChange = this.site.wsAvailable('core_comment_add_comment');
  readonly me = {
    id: this.site.getUserId(),
    fullname: this.site.getInfo()?.fullname,
    profileimageurl: this.site.getInfo()?.userpictureurl,
  };

  readonly list = new CoreListLoader<CoreCommentsCommentRecord, CoreCommentsPart>({
    fetch: ({ siteId, preSets, from, count }) => this.comments.getComments(this.area, from, count, siteId, preSets),
    invalidate: () => this.comments.invalidateArea(this.area, this.site),
    id: ({ id }) => id,
    pageSize: CoreCommentsProvider.COMMENTS_PER_PAGE,
    errorMessage: 'core.comments.errorloadcomments',
  });

  private readonly observers = [
    this.events.on(CoreOfflineQueue.CHANGED, (change) => this.isOwn(change) && void this.loadWaiting(), this.site.id),
    this.events.on(CoreOfflineQueue.SENT, (change) => this.isOwn(change) && void this.list.reload(true), this.site.id),
  ];

  get pending(): CoreOfflineItem<CoreCommentsWork>[] {
    return this.waiting.filter(({ work }) => !work.commentid);
  }

  get canDeleteComments(): boolean {
    return (
      this.canChange && (!!this.waiting.length || this.list.items.some((comment) => comment.delete || this.showDelete))
    );
  }

  ngOnInit(): void {
    void this.loadWaiting();
    void this.list.load();
  }

  ngOnDestroy(): void {
    this.observers.forEach((observer) => observer.off());
  }

  protected deletionOf({ id }: CoreCommentsCommentRecord): CoreOfflineItem<CoreCommentsWork> | undefined {
    return this.waiting.find(({ work }) => work.commentid === id);
  }

  toggleDelete(): void {
    this.showDelete = !this.showDelete;
  }

  /** @param done Closes the page's menu. */
  async refreshComments(done?: () => void): Promise<void> {
    await this.list.refresh();
    done?.();
  }

  /** Sends what waits. */
  async synchronise(done?: () => void): Promise<void> {
    this.isSyncing = true;
    try {
      const { warnings } = await this.sync.sync(this.syncId, this.site.id);
      this.showSyncWarnings(warnings);
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'core.errorsync', true);
    }
    this.isSyncing = false;
    done?.();
  }

  showSyncWarnings(warnings: string[]): void {
    const message = this.textUtils.buildMessage(warnings);
    if (message) {
      this.domUtils.showErrorModal(message);
    }
  }

  /** @param item A waiting comment, to change it. */
  addComment(item?: CoreOfflineItem<CoreCommentsWork>): void {
    const { contextLevel, instanceId, componentName, itemId, area } = this.params;
    void this.navigator.openModal('CoreCommentsAddPage', {
      contextLevel,
      instanceId,
      componentName,
      itemId,
      area,
      content: item?.work.content,
      localId: item?.localId,
    });
  }

  async deleteComment({ id, content }: CoreCommentsCommentRecord): Promise<void> {
    await this.confirmAnd('core.comments.confirmdelete', () =>
      this.offline.save({ ...this.area, content: this.textUtils.cleanTags(content), commentid: id }, {}, this.site.id),
    );
  }

  async discard(item: CoreOfflineItem<CoreCommentsWork>): Promise<void> {
    await this.confirmAnd('core.comments.confirmdelete', () => this.undo(item));
  }

  /** Takes back what waits. */
  async undo(item: CoreOfflineItem<CoreCommentsWork>): Promise<void> {
    if (!(await this.offline.remove(item))) {
      this.domUtils.showErrorModal('core.offline.sentmeanwhile', true);
    }
  }

  private async confirmAnd(question: string, work: () => Promise<unknown>): Promise<void> {
    try {
      await this.domUtils.showConfirm(
        this.translate.instant(question),
        undefined,
        this.translate.instant('core.delete'),
      );
      await work();
    } catch (error) {
      // Nothing when the user has thought better of it.
      this.domUtils.showErrorModal(error);
    }
  }

  private isOwn({ component, syncId }: CoreOfflineChange): boolean {
    return component === this.offline.component && syncId === this.syncId;
  }

  private async loadWaiting(): Promise<void> {
    this.waiting = await this.offline.getItems(this.syncId, this.site.id);
  }
}
