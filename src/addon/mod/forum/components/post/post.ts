import { Component, ElementRef, EventEmitter, Input, Output, inject } from '@angular/core';
import { FormsModule } from '@angular/forms';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreOfflineItemComponent } from '@components/offline-item/offline-item';
import { CoreRatingComponentsModule } from '.@core/rating/components/components.module';
import type { CoreRatingInfoRecord } from '@core/rating/server';
import { CoreTagComponentsModule } from '.@core/tag/components/components.module';
import { CoreTagProvider } from '@core/tag/providers/tag';
import { CoreFilterProvider } from '@providers/filter/filter';
import { CoreUserComponentsModule } from '.@core/user/components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreAnnouncer } from '@providers/nav/announcer';
import { CoreNavigatorProvider } from '@providers/nav/navigator';
import { CoreOfflineQueue } from '@providers/offline/queue';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { CoreTextUtilsProvider } from '@providers/utils/text';

import type { AddonModForumReplyForm } from '../../classes/reply-form';
import { AddonModForumProvider } from '../../providers/forum';
import type { AddonModForumOfflineReplyRecord } from '../../providers/offline';
import type { AddonModForumAccessInfoRecord, AddonModForumPostRecord, AddonModForumRecord } from '../../server';
import { AddonModForumPostFieldsComponent } from '../post-fields/post-fields';

/** A post as the discussion shows it: with what the site doesn't have of it yet. */
export type AddonModForumShownPost = AddonModForumPostRecord & {
  item?: AddonModForumOfflineReplyRecord;
  /** Without what the user has made of it. */
  onSite?: AddonModForumPostRecord;
};

let lastId = 0;

/** One post of a discussion, with the form in which the user answers it. */
@Component({
  selector: 'addon-mod-forum-post',
  imports: [
    AddonModForumPostFieldsComponent,
    CoreComponentsModule,
    CoreDirectivesModule,
    CoreOfflineItemComponent,
    CorePipesModule,
    CoreRatingComponentsModule,
    CoreTagComponentsModule,
    CoreUserComponentsModule,
    FormsModule,
  ],
  templateUrl: 'post.html',
  styleUrls: ['post.scss', '../form.scss'],
})
export class AddonModForumPostComponent {
  @Input({ required: true }) post!: AddonModForumShownPost;
  @Input() courseId?: number;
  @Input() discussionId!: number;
  @Input() component = AddonModForumProvider.COMPONENT;
  @Input() componentId?: number;
  /** The page's one form. */
  @Input({ required: true }) reply!: AddonModForumReplyForm;
  @Input() trackPosts = false;
  @Input() forum: Partial<AddonModForumRecord> = {};
  @Input() accessInfo: Partial<AddonModForumAccessInfoRecord> = {};
  /** How all posts of the discussion are rated. */
  @Input() ratingInfo?: CoreRatingInfoRecord;
  @Input() parentSubject?: string;
  /** Whom it answers, where its place doesn't show that. */
  @Input() parentName?: string;
  @Input() showsParentName = false;

  /** The posts of the discussion have changed. */
  @Output() readonly onPostChange = new EventEmitter<void>();

  readonly uniqueId = String(++lastId);
  readonly tagsEnabled = inject(CoreTagProvider).areTagsAvailableInSite();

  private readonly announcer = inject(CoreAnnouncer);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly filters = inject(CoreFilterProvider);
  private readonly forums = inject(AddonModForumProvider);
  private readonly navigator = inject(CoreNavigatorProvider);
  private readonly queue = inject(CoreOfflineQueue);
  private readonly siteId = inject(CoreSitesProvider).getCurrentSiteId();
  private readonly textUtils = inject(CoreTextUtilsProvider);
  private readonly translate = inject(CoreTranslateProvider);

  /** A subject that only repeats what is answered says nothing. */
  get displaySubject(): boolean {
    const { subject, parent } = this.post;
    const [own, answered] = [subject, this.parentSubject].map((text) => this.filters.plain(text).replace(ANSWER, ''));

    return parent ? own !== answered && !!own : own.length > LONG_SUBJECT;
  }

  get optionsMenuEnabled(): boolean {
    const { id, item, canedit, candelete, wordcount, url } = this.post;

    return !id || !!item || !!canedit || !!candelete || !!wordcount || !!url;
  }

  /** What is on its way needn't worry anybody. */
  get waitingText(): string | undefined {
    const { siteId, component, forum } = this;

    return this.queue.isSending(siteId, component, forum.id!) ? this.translate.instant('core.sending') : undefined;
  }

  /** Whether the form stands in this post. */
  get isFormOpen(): boolean {
    const { id, item } = this.post;

    return !!this.reply.place && this.reply.place === (id ?? item?.localId);
  }

  async showReplyForm(): Promise<void> {
    const { id, subject } = this.post;
    await this.reply.open(id!, {
      kind: 'reply',
      forumid: this.forum.id!,
      discussionid: this.discussionId,
      parent: id!,
      subject: this.textUtils.escapeHTML(this.replySubject(this.filters.plain(subject))),
      message: '',
      isprivatereply: false,
    });
    // The subject is there already.
    this.goToForm();
  }

  /** Changes what the user has written, wherever it is by now. */
  async edit(): Promise<void> {
    const { post, component, componentId, forum } = this;
    if (post.item?.work.kind === 'reply') {
      await this.reply.open(post.item.localId, post.item.work, post.item.localId);
      this.goToForm('form .core-warning-card');

      return;
    }
    const { data } = await this.navigator.openModal('AddonModForumEditPostPage', {
      post: post.onSite ?? post,
      discussionId: this.discussionId,
      component,
      componentId,
      forum,
    });
    if (data) {
      this.onPostChange.emit();
    }
  }

  async showOptionsMenu(event: Event): Promise<void> {
    const { post } = this;
    const { data } = await this.navigator.openPopover('AddonForumPostOptionsMenuComponent', { post }, event);
    if (data === 'edit') {
      await this.edit();
    } else if (data === 'delete') {
      await this.delete();
    }
  }

  /** @param reason What is to be read before, if it is there. */
  private goToForm(reason = ''): void {
    const find = (selector: string): HTMLElement | null => this.element.querySelector<HTMLElement>(selector);
    void this.announcer.moveFocusTo(() => (reason && find(reason)) || find('core-rich-text-editor [role="textbox"]'));
  }

  private async delete(): Promise<void> {
    const { post } = this;
    const { item } = post;
    try {
      if (item) {
        await this.queue.confirmDiscard(item);
        if (!(await this.queue.discard(item))) {
          this.domUtils.showErrorModal('core.offline.sentmeanwhile', true);
        }
      } else {
        await this.domUtils.showConfirm(
          this.translate.instant(`addon.mod_forum.${post.parent ? 'deletesure' : 'deletealldiscussion'}`),
          undefined,
          this.translate.instant('core.delete'),
        );
        const loading = this.domUtils.showModalLoading();
        await this.forums
          .deletePost(post, { forum: this.forum.id!, discussion: this.discussionId }, this.siteId)
          .finally(() => loading.dismiss());
      }
      this.onPostChange.emit();
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'addon.mod_forum.errordelete', true);
    }
  }

  private replySubject(subject: string): string {
    return ANSWER.test(subject) ? subject : `${this.translate.instant('addon.mod_forum.re')} ${subject}`;
  }
}

/** "Re:", as people write it who read the application in another language, or have written it elsewhere. */
const ANSWER = /^(?:(?:re|aw|antw|رد)\s*:\s*)+/i;
/** In letters: the bar of a phone has no room for more. */
const LONG_SUBJECT = 50;
