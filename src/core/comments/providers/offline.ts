import { Injectable } from '@angular/core';

import { CoreOfflineBaseProvider } from '@providers/offline/offline-base';

import type { CoreCommentsArea, CoreCommentsCommentRecord } from '../server';

/** A new comment, or a deletion of one that the site has. */
export interface CoreCommentsWork extends CoreCommentsArea {
  /** As it was typed, or what the deleted comment says. */
  content: string;
  /** Of the comment to delete. */
  commentid?: number;
}

export type CoreCommentsAnswer = { comment?: CoreCommentsCommentRecord };

/** Keeps comments and deletions on the device until the site has them. */
@Injectable({ providedIn: 'root' })
export class CoreCommentsOfflineProvider extends CoreOfflineBaseProvider<CoreCommentsWork, string, CoreCommentsAnswer> {
  readonly component = 'CoreComments';

  syncIdOf({ contextlevel, instanceid, component, itemid, area }: CoreCommentsArea): string {
    return [contextlevel, instanceid, component, itemid, area].join(' ');
  }

  /** A comment is deleted once, but many may be written. */
  protected override keyOf({ commentid }: CoreCommentsWork): number | undefined {
    return commentid;
  }
}
