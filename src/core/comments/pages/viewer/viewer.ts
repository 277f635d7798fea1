import { Component, type OnInit, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonFab } from '@ionic/angular/ion-fab';
import { IonFabButton } from '@ionic/angular/ion-fab-button';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreOfflineButtonsComponent } from '@components/offline-menu/offline-buttons';
import { CoreOfflineMenuComponent } from '@components/offline-menu/offline-menu';
import { CoreFilterProvider } from '@providers/filter/filter';
import { CoreUserComponentsModule } from '.@core/user/components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreListLoader } from '@providers/loader/list-loader';
import { CoreNavigatorProvider } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreOfflineList } from '@providers/offline/offline-list';
import type { CoreOfflineItem } from '@providers/offline/queue';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreTextUtilsProvider } from '@providers/utils/text';

import { type CoreCommentsPart, CoreCommentsProvider, areaOf } from '../../providers/comments';
import { type CoreCommentsAnswer, CoreCommentsOfflineProvider, type CoreCommentsWork } from '../../providers/offline';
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
    CoreOfflineButtonsComponent,
    CoreOfflineMenuComponent,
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
export class CoreCommentsViewerPage implements OnInit {
  readonly params = inject(CoreNavParams<'CoreCommentsViewerPage'>).data;

  private readonly comments = inject(CoreCommentsProvider);
  private readonly filters = inject(CoreFilterProvider);
  private readonly navigator = inject(CoreNavigatorProvider);
  private readonly offline = inject(CoreCommentsOfflineProvider);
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
  /** What the site doesn't have yet. */
  readonly unsent = new CoreOfflineList<CoreCommentsWork, string>({
    offline: this.offline,
    sync: inject(CoreCommentsSyncProvider),
    getSyncId: () => this.offline.syncIdOf(this.area),
    getDeletedId: ({ commentid }) => commentid,
    loader: this.list,
    getEntries: () => this.list.items,
    getEntry: ({ comment }: CoreCommentsAnswer) => comment,
    question: 'core.comments.confirmdelete',
  });

  /** Where the comments can't be read, such as on a train, the site says later whether it takes another one. */
  get canAddComments(): boolean {
    return this.canChange && (this.list.value?.canPost ?? !!this.list.error);
  }

  get canDeleteComments(): boolean {
    return (
      this.canChange &&
      (this.unsent.isDeleting || !!this.unsent.waiting.length || this.list.items.some((comment) => comment.delete))
    );
  }

  ngOnInit(): void {
    void this.unsent.load();
    void this.list.load();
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
    await this.unsent.delete({ ...this.area, content: this.filters.plain(content, false), commentid: id });
  }
}
