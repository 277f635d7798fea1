/*
 * Brings waiting comments and deletions to the site and keeps the cached lists in step. `send`,
 * `sendChange` and `withdraw` each write to the site first and then go through `amend`, which
 * edits the cached answers and afterwards invalidates them. A write that fails therefore leaves
 * the cache untouched. `autoSynced` turns the id of a synchronisation back into the fields of its
 * area and announces them as an event.
 */
import { Injectable, inject } from '@angular/core';

import type { CoreSiteEvent } from '@classes/events';
import type { CoreSite } from '@classes/site';
import { CoreEventsProvider } from '@providers/events';
import type { CoreOfflineSending } from '@providers/offline/queue';
import { type CoreOfflineDescription, CoreSyncBaseProvider } from '@providers/offline/sync-base';

import type { CoreCommentsArea, CoreCommentsCommentRecord } from '../server';
import { CoreCommentsProvider } from './comments';
import { type CoreCommentsAnswer, CoreCommentsOfflineProvider, type CoreCommentsWork } from './offline';

/** Sends comments and deletions. */
@Injectable({ providedIn: 'root' })
export class CoreCommentsSyncProvider extends CoreSyncBaseProvider<CoreCommentsWork, string> {
  /** The background has sent what waited for one list of comments. */
  static readonly AUTO_SYNCED = 'comments_auto_synced' as CoreSiteEvent<{
    contextLevel: string;
    instanceId: number;
    componentName: string;
    itemId: number;
    area: string;
    /** Empty: the user has been told by then. */
    warnings: string[];
  }>;

  protected readonly offline = inject(CoreCommentsOfflineProvider);
  private readonly comments = inject(CoreCommentsProvider);
  private readonly events = inject(CoreEventsProvider);

  /**
   * A `commentid` makes the work a deletion, otherwise its content is added as a new comment. The
   * rest pattern leaves in `area` just what names the list, which is needed both as parameters and
   * to find the cached answers.
   */
  async send({ content, commentid, ...area }: CoreCommentsWork, { site, write }: CoreOfflineSending): Promise<void> {
    if (commentid) {
      await write('core_comment_delete_comment', { commentid });
      await this.removeStored(commentid, area, site);
    } else {
      const { comment } = await write('core_comment_add_comment', { ...area, content });
      await this.amend(area, site, (known, from) =>
        // The answer may come twice.
        from || known.some(({ id }) => id === comment.id) ? known : [comment, ...known],
      );
    }
  }

  /**
   * Changes a comment that the site already has. Its id comes from the answer to the earlier
   * sending, so that answer must hold a comment.
   */
  override async sendChange(
    { content, commentid: _, ...area }: CoreCommentsWork,
    answer: CoreCommentsAnswer,
    { site, write }: CoreOfflineSending,
  ): Promise<void> {
    const { comment } = await write('core_comment_update_comment', { commentid: answer.comment!.id, content });
    await this.amend(area, site, (known) => known.map((other) => (other.id === comment.id ? comment : other)));
  }

  override async withdraw(
    { content: _, commentid, ...area }: CoreCommentsWork,
    answer: CoreCommentsAnswer,
    { site, write }: CoreOfflineSending,
  ): Promise<void> {
    // What has been deleted on the site stays deleted.
    if (!commentid) {
      // The work of a new comment carries no id of its own; the site gave it one in its answer.
      await write('core_comment_delete_comment', { commentid: answer.comment!.id });
      await this.removeStored(answer.comment!.id, area, site);
    }
  }

  describe({ content, commentid }: CoreCommentsWork): CoreOfflineDescription {
    return commentid
      ? { name: this.translate.instant('core.comments.deletionof', { $a: shorten(content) }) }
      : { name: this.translate.instant('core.comments.comment'), text: content };
  }

  override autoSynced(id: string, siteId: string): void {
    // Reverses `syncIdOf` of the offline provider, which joins the fields with spaces. The area
    // comes last and may contain spaces itself: "module 12 mod_data 5 my area" gives "my" and
    // "area", joined again to "my area".
    const [contextLevel, instanceId, componentName, itemId, ...area] = id.split(' ');
    this.events.trigger(
      CoreCommentsSyncProvider.AUTO_SYNCED,
      {
        contextLevel,
        instanceId: Number(instanceId),
        componentName,
        itemId: Number(itemId),
        area: area.join(' '),
        warnings: [],
      },
      siteId,
    );
  }

  private removeStored(id: number, area: CoreCommentsArea, site: CoreSite): Promise<void> {
    return this.amend(area, site, (known) => known.filter((comment) => comment.id !== id));
  }

  /** The user sees it on the device too when the site can't be asked again. */
  private async amend(
    area: CoreCommentsArea,
    site: CoreSite,
    change: (known: CoreCommentsCommentRecord[], from: number) => CoreCommentsCommentRecord[],
  ): Promise<void> {
    await site.amendWsCache('core_comment_get_comments', area, (answer, { from }) => {
      const comments = change(answer.comments, from);
      // Must run before the comments are replaced, as it needs the old length: 7 becomes 8 for one
      // added, and an edited comment leaves it at 7.
      answer.total += comments.length - answer.comments.length;
      answer.comments = comments;
    });
    await this.comments.invalidateArea(area, site);
  }
}

/**
 * A text of 40 characters stays whole; one of 41 keeps its first 40 and gets the ellipsis.
 */
function shorten(text: string): string {
  return text.length > 40 ? `${text.slice(0, 40)}…` : text;
}
