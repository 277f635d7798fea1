import { Component, ElementRef, type OnDestroy, type OnInit, ViewChild, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreSplitViewComponent } from '@components/split-view/split-view';
import { addTakenRatings } from '@core/rating/place';
import { CoreRatingOfflineProvider, type CoreRatingWork } from '@core/rating/providers/offline';
import type { CoreRatingInfoRecord } from '@core/rating/server';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CoreVirtualForDirective } from '@directives/virtual-for';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreAppProvider } from '@providers/app';
import { CoreEventsProvider } from '@providers/events';
import { CoreLoader } from '@providers/loader/loader';
import { CoreAnnouncer } from '@providers/nav/announcer';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavParams } from '@providers/nav/page-view';
import { type CoreOfflineItem, isUnfinished, isWaiting } from '@providers/offline/item';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

import { type AddonModForumSort, arrangePosts, flattenPostHierarchy } from '../../classes/arrange-posts';
import { AddonModForumReplyForm } from '../../classes/reply-form';
import { AddonModForumPostComponent, type AddonModForumShownPost } from '../../components/post/post';
import { AddonModForumProvider } from '../../providers/forum';
import { AddonModForumHelperProvider } from '../../providers/helper';
import {
  AddonModForumOfflineProvider,
  type AddonModForumOfflineReplyRecord,
  type AddonModForumReplyWork,
  type AddonModForumWork,
  repliesIn,
} from '../../providers/offline';
import type {
  AddonModForumAccessInfoRecord,
  AddonModForumDiscussionRecord,
  AddonModForumDiscussionState,
  AddonModForumPostsRecord,
  AddonModForumRecord,
  AddonModForumSitePost,
} from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    /** A link knows only the discussion. */
    AddonModForumDiscussionPage: {
      courseId?: number;
      cmId?: number;
      forumId?: number;
      discussion?: AddonModForumDiscussionRecord;
      discussionId?: number;
      trackPosts?: boolean;
      /** The post to begin with. */
      postId?: number;
      /** A reply that the user goes on with. */
      localId?: number;
    };
  }
}

interface Answer extends AddonModForumPostsRecord {
  forum: AddonModForumRecord;
  access: AddonModForumAccessInfoRecord;
}

interface Content extends Answer {
  items: AddonModForumOfflineReplyRecord[];
  /** What the site doesn't have of the user's ratings. */
  ratings: CoreOfflineItem<CoreRatingWork>[];
}

/** A reply in its place. The record stays the same for as long as the page is open, and the form in it too. */
interface Row {
  post: AddonModForumShownPost;
  depth: number;
  parent?: AddonModForumShownPost;
}

/** Deeper replies aren't indented further, and say whom they answer. */
const MAX_INDENT = 5;

const PLAYABLE = /<(iframe|object|embed|video|audio)\b/i;

/** One discussion of a forum. */
@Component({
  selector: 'page-addon-mod-forum-discussion',
  imports: [
    AddonModForumPostComponent,
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    IonContent,
    IonHeader,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'discussion.html',
  styleUrl: 'discussion.scss',
})
export class AddonModForumDiscussionPage implements OnDestroy, OnInit {
  @ViewChild(CoreVirtualForDirective) private list?: CoreVirtualForDirective<Row>;

  private readonly params = inject(CoreNavParams<'AddonModForumDiscussionPage'>).data;
  private readonly time = inject(CoreTimeUtilsProvider);
  courseId = this.params.courseId;
  cmId = this.params.cmId;
  forumId = this.params.forumId;
  postId = this.params.postId || undefined;
  discussion?: AddonModForumDiscussionRecord = this.params.discussion;
  /**
   * The first post as the list has it: it can be read while the others are loaded. The site may have another text by
   * then, so nothing may stand in it that somebody could have begun meanwhile.
   */
  private readonly listed?: AddonModForumShownPost =
    this.discussion && !PLAYABLE.test(this.discussion.message)
      ? { ...this.discussion, canreply: false, canedit: false, candelete: false, postread: true }
      : undefined;
  readonly discussionId: number = this.discussion?.discussion ?? this.params.discussionId ?? 0;
  trackPosts = !!this.params.trackPosts;

  /** Its texts would be built anew if they learned only later where they stand. */
  forum: Partial<AddonModForumRecord> = { cmid: this.cmId };
  accessInfo: Partial<AddonModForumAccessInfoRecord> = {};
  posts: AddonModForumShownPost[] = [];
  rows: Row[] = [];
  sort: AddonModForumSort = 'nested';
  readonly reply: AddonModForumReplyForm = new AddonModForumReplyForm(() =>
    this.reply.posted ? this.goToPosted() : void this.postListChanged(),
  );
  /** How the posts are rated. */
  ratingInfo?: CoreRatingInfoRecord;
  postHasOffline = false;
  hasRefused = false;
  hasOfflineRatings = false;
  availabilityMessage = '';
  refreshIcon = 'refresh';
  syncIcon = 'sync';
  readonly component = AddonModForumProvider.COMPONENT;

  private readonly announcer = inject(CoreAnnouncer);
  private readonly app = inject(CoreAppProvider);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly events = inject(CoreEventsProvider);
  private readonly forums = inject(AddonModForumProvider);
  private readonly helper = inject(AddonModForumHelperProvider);
  private readonly offline = inject(AddonModForumOfflineProvider);
  private readonly site = inject(CoreSitesProvider).getCurrentSite()!;
  private readonly ratings = inject(CoreRatingOfflineProvider);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly siteId = this.site.getId();

  readonly discussionStr = this.translate.instant('addon.mod_forum.discussion');
  private readonly nav = inject(CoreNavController);
  private readonly splitView = inject(CoreSplitViewComponent, { optional: true });
  readonly isSplitViewOn = !!this.splitView?.isOn();

  readonly content = new CoreLoader<Content, unknown, Answer>({
    fetch: async ({ siteId, preSets }) => {
      const whole = this.forums.getDiscussion(this.discussionId, siteId, preSets);
      const cmId = this.cmId ?? (await whole).cmid;
      const [info, posts] = await Promise.all([this.forums.getForum(cmId, siteId, preSets), whole]);

      return { ...info, ...posts };
    },
    addOwnWork: async (answer, { getItems }) => {
      const { cmid: instanceid, discussion, posts } = answer;
      const [ratings, all] = await Promise.all([
        getItems(this.ratings, this.ratings.syncIdOf({ contextlevel: 'module', instanceid })),
        getItems(this.offline, discussion.forum),
      ]);
      const items = repliesIn(all, this.discussionId);
      const taken = items.filter(({ isTaken }) => isTaken);
      // What the site has made of the user's posts since it was asked for these.
      const newest = new Map<number, AddonModForumSitePost>(taken.map((item) => [item.answer.id, item.answer]));
      const known = new Set(posts.map(({ id }) => id));
      const added = taken.filter(({ work, answer: { id } }) => work.kind === 'reply' && !known.has(id));
      // The user is changing a reply that the site has already.
      const changed = new Set(
        items.flatMap((item) => (item.work.kind === 'reply' && isWaiting(item) ? (item.answer?.id ?? []) : [])),
      );

      await this.readSentIds();

      return {
        ...answer,
        discussion: { ...discussion, ...newest.get(discussion.id) },
        posts: [...posts, ...added.map((item): AddonModForumSitePost => item.answer)]
          .filter(({ id }) => !changed.has(id))
          .map((post) => newest.get(post.id) ?? post),
        ratinginfo: addTakenRatings(answer.ratinginfo, ratings),
        ratings: ratings.filter(({ work, isTaken }) => !isTaken && work.itemsetid === this.discussionId),
        items: items.filter(({ isTaken }) => !isTaken),
      };
    },
    invalidate: async (siteId) => {
      await this.forums.invalidateDiscussion(this.forum.id ?? 0, this.discussionId, siteId);
      await this.forums.invalidateForum(this.cmId ?? 0, siteId);
    },
    onShown: (content) => this.show(content),
    hasUnsaved: () => this.reply.form.isInUse,
    errorMessage: 'addon.mod_forum.errorgetdiscussion',
  });

  private hasRecovered = false;
  private readonly known = new Map<number, Row>();
  /** The site's ids of the user's posts, by their local ones. */
  private readonly sentIds = new Map<number, number | undefined>();
  /** What was new when the page was opened stays marked until it is left. */
  private readonly unread = new Set<number>();
  /** How many of them the site was told of. */
  private markedAsRead = 0;
  private hasAskedForPost = false;
  private readonly observers = [
    this.events.on(
      AddonModForumProvider.CHANGE_DISCUSSION_EVENT,
      ({ discussionId, changes, isGone }) => {
        if (discussionId === this.discussionId && isGone) {
          // Another page may lie above this one.
          void this.nav.remove(this, { force: false });
        } else if (discussionId === this.discussionId && this.discussion) {
          const { locked } = this.discussion;
          this.content.changeAnswer(({ discussion }) => Object.assign(discussion, changes));
          this.discussion = { ...this.discussion, ...changes };
          if (this.discussion.locked !== locked) {
            // Only the site knows who may reply now.
            void this.content.reload();
          }
        }
      },
      this.siteId,
    ),
  ];

  /** Something of the discussion waits on the device. */
  get hasWaiting(): boolean {
    return this.postHasOffline || this.hasOfflineRatings;
  }

  /** It has one element from the beginning, so that the focus stays in it when the site answers. */
  protected get first(): AddonModForumShownPost | undefined {
    if (!this.content.loaded) {
      return this.listed;
    }

    return this.content.error ? undefined : this.discussion;
  }

  get isOnline(): boolean {
    return this.app.isOnline();
  }

  get discussionLoaded(): boolean {
    return this.content.loaded;
  }

  /** The post in which something is being written. */
  get rowWithForm(): Row | undefined {
    return this.known.get(this.reply.place);
  }

  ngOnInit(): void {
    void this.content.load();
  }

  ngOnDestroy(): void {
    this.observers.forEach((observer) => observer.off());
  }

  /** @param done Of the menu, or the refresher itself. */
  async doRefresh(refresher?: { complete(): unknown } | null, done?: () => void, sync = false): Promise<void> {
    const icon = sync ? 'syncIcon' : 'refreshIcon';
    const idle = this[icon];
    this[icon] = 'spinner';
    if (sync) {
      await this.helper.synchronise(this.forumId!, this.cmId!, this.siteId);
    }
    await this.content.refresh(refresher);
    this[icon] = idle;
    done?.();
  }

  async postListChanged(): Promise<void> {
    await this.content.reload();
  }

  changeSort(sort: AddonModForumSort): void {
    this.sort = sort;
    this.arrange(this.getAllPosts());
    if (sort === 'flat-newest' && this.rows.length) {
      // The list would stay with the post that was read, among the old ones.
      this.goTo(this.rows[0]);
    }
  }

  async changeState(state: AddonModForumDiscussionState): Promise<void> {
    await this.helper.changeDiscussion(this.discussion!, state, this.siteId);
  }

  getAllPosts(): AddonModForumShownPost[] {
    return this.posts.flatMap((post) => this.flattenPostHierarchy(post));
  }

  flattenPostHierarchy(parent: AddonModForumShownPost): AddonModForumShownPost[] {
    return flattenPostHierarchy(parent);
  }

  protected indentOf({ depth }: Row): number {
    return Math.min(depth, MAX_INDENT);
  }

  protected showsParentName({ depth, parent }: Row): boolean {
    return (this.sort !== 'nested' && !!parent?.parent) || depth > MAX_INDENT;
  }

  private show({ forum, access, courseid, cmid, discussion, posts, items, ratinginfo, ratings }: Content): void {
    this.forum = forum;
    this.accessInfo = access;
    this.courseId ??= courseid;
    this.cmId ??= cmid;
    this.forumId ??= forum.id;
    this.trackPosts ||= forum.istracked;
    this.ratingInfo = ratinginfo;
    this.postHasOffline = items.some(isWaiting);
    this.hasRefused = [...items, ...ratings].some(({ isRefused }) => isRefused);
    this.hasOfflineRatings = ratings.some(isWaiting);
    this.availabilityMessage = this.helper.getAvailabilityMessage(forum, this.time.timestamp());

    const [first, ...replies] = [discussion, ...posts].map((post) => {
      if (!post.postread) {
        this.unread.add(post.id);
      }

      return { ...post, postread: !this.unread.has(post.id), ...this.changesOf(post.id, items), onSite: post };
    });
    this.discussion = first as AddonModForumShownPost as AddonModForumDiscussionRecord;
    this.arrange([...replies, ...this.getUnsent(items)]);
    this.goToPosted();
    this.markAsRead({ courseid, cmid, discussion, posts });
    void this.recover();
    if (this.postId) {
      // The posts are drawn first.
      setTimeout(() => this.goToPost());
    }
  }

  private arrange(replies: AddonModForumShownPost[]): void {
    const { known, rowWithForm } = this;
    const ids = new Set(replies.map(keyOf));
    // What the site has got stays in its place, with the focus in it.
    for (const [key, row] of known) {
      const id = key < 0 && !ids.has(key) && row !== rowWithForm ? this.idOnSite(key) : undefined;
      if (id && !known.has(id)) {
        known.delete(key);
        known.set(id, row);
      }
    }
    if (rowWithForm && !ids.has(keyOf(rowWithForm.post))) {
      // It has been deleted, or sent. What is being written in it is still there, in the place of the site's post.
      const sent = this.idOnSite(keyOf(rowWithForm.post));
      replies = [...replies.filter(({ id }) => !sent || id !== sent), rowWithForm.post];
    }
    this.posts = arrangePosts(replies, this.sort);

    const depths = new Map<number | undefined, number>();
    const flat = this.getAllPosts();
    const byId = new Map([this.discussion!, ...flat].map((post) => [post.id, post]));
    this.rows = flat.map((post) => {
      const depth = this.sort === 'nested' ? (depths.get(post.parent) ?? -1) + 1 : 0;
      depths.set(post.id ?? NaN, depth);
      const row = known.get(keyOf(post)) ?? { post, depth };
      known.set(keyOf(post), Object.assign(row, { post, depth, parent: byId.get(post.parent) }));

      return row;
    });
  }

  /** What the site doesn't have yet of a post that it knows. */
  private changesOf(postId: number, items: AddonModForumOfflineReplyRecord[]): Partial<AddonModForumShownPost> {
    const item = items.find(({ work }) => work.kind === 'edit' && work.postid === postId);

    if (!item) {
      return {};
    }
    const { subject, message } = item.work;

    return { item, subject, message, written: message, attachments: item.files };
  }

  private getUnsent(items: AddonModForumOfflineReplyRecord[]): AddonModForumShownPost[] {
    const author = this.helper.getAuthor(this.site);

    return items.flatMap((item) =>
      item.work.kind === 'reply'
        ? [{ ...item.work, ...author, item, attachments: item.files, created: item.time / 1000 }]
        : [],
    );
  }

  private markAsRead(whole: AddonModForumPostsRecord): void {
    if (this.trackPosts && this.unread.size > this.markedAsRead) {
      this.markedAsRead = this.unread.size;
      void this.forums.markAsRead(whole, this.siteId).catch(() => undefined);
    }
  }

  /** Opens the form again that a reload or a crash has closed. */
  private async recover(): Promise<void> {
    if (this.hasRecovered) {
      return;
    }
    this.hasRecovered = true;
    const drafts = await this.offline.getDrafts(this.forumId!, this.siteId);
    const last = drafts.reverse().find(({ draft }) => this.isReply(draft!.work));
    if (last && !this.reply.place) {
      const work = last.draft!.work as AddonModForumReplyWork;
      // The form compares what it shows with what it began with, and deletes a draft that is the same. So it must not
      // begin with the draft: it finds that by itself.
      const start = isUnfinished(last) ? { ...work, message: '' } : (last.work as AddonModForumReplyWork);
      // A waiting reply is changed in its own place. Everything else is written below the post that it answers.
      await this.reply.open(this.known.has(last.localId) ? last.localId : work.parent, start, last.localId);
      if (this.params.localId) {
        // It may stand far below what is on the screen.
        this.postId = this.reply.place;
        setTimeout(() => this.goToPost());
      }
    }
  }

  private isReply(work: AddonModForumWork): boolean {
    return work.kind === 'reply' && work.discussionid === this.discussionId;
  }

  /** Whoever has replied sees the reply, and goes on there. */
  private goToPosted(): void {
    const { posted } = this.reply;
    const row = posted && (this.known.get(posted) ?? this.known.get(this.idOnSite(posted) ?? 0));
    if (!row || !this.rows.includes(row)) {
      return;
    }
    this.reply.posted = 0;
    this.goTo(row);
  }

  private goTo(row: Row): void {
    const find = (part = ''): HTMLElement | null =>
      this.element.querySelector<HTMLElement>(`#addon-mod_forum-post-${keyOf(row.post)}${part}`);
    // The posts are drawn first.
    setTimeout(() => {
      if (!find()) {
        this.list?.scrollTo(row);
      }
      // Until the texts are there, it would move away again.
      const hasText = (): boolean => !row.post.message || !!find(' ~ core-format-text:not(:empty)');
      void this.announcer.moveFocusTo(() => (hasText() ? find() : null));
    });
  }

  private async readSentIds(): Promise<void> {
    const localIds = [this.reply.posted, ...this.known.keys()].filter((id) => id < 0);
    for (const localId of localIds) {
      this.sentIds.set(localId, (await this.offline.answerTo(localId, this.siteId))?.id);
    }
  }

  private idOnSite(localId: number): number | undefined {
    return this.sentIds.get(localId);
  }

  private goToPost(): void {
    const row = this.known.get(this.postId!);
    if (row && this.list) {
      this.postId = undefined;
      this.list.scrollTo(row);
      this.element.querySelector<HTMLElement>(`#addon-mod_forum-post-${row.post.id}`)?.focus({ preventScroll: true });
    } else if (!row && this.postId !== this.discussion?.id && !this.hasAskedForPost) {
      // It is newer than what is stored, which may still count as current.
      this.hasAskedForPost = true;
      void this.content.reload(true);
    }
  }
}

/** What the site doesn't have yet has a number below 0. */
function keyOf({ id, item }: AddonModForumShownPost): number {
  return id ?? item?.localId ?? 0;
}
