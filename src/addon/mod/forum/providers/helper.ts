import { Injectable, inject } from '@angular/core';

import type { CoreAttachment } from '@classes/attachment';
import { CoreFileUploaderProvider } from '@providers/fileuploader';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

import type { AddonModForumOriginalData } from '../classes/reply-form';
import type { AddonModForumRecord } from '../server';

/** What several screens of a forum do. */
@Injectable({ providedIn: 'root' })
export class AddonModForumHelperProvider {
  private readonly timeUtils = inject(CoreTimeUtilsProvider);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly uploader = inject(CoreFileUploaderProvider);

  /** Whether a form holds something that the user would lose. */
  hasPostDataChanged(
    data: { subject: string; message: string | null; files: CoreAttachment[]; isprivatereply?: boolean },
    original?: AddonModForumOriginalData | null,
  ): boolean {
    return (
      !!original &&
      ((data.subject || '') !== (original.subject || '') ||
        (data.message || '') !== (original.message || '') ||
        !!data.isprivatereply !== !!original.isprivatereply ||
        this.uploader.haveFilesChanged(original.files ?? [], data.files))
    );
  }

  /** Until when posts are wanted, or taken; empty when that doesn't matter. */
  getAvailabilityMessage({ duedate, cutoffdate }: AddonModForumRecord): string {
    const now = Date.now() / 1000;
    const isClosed = cutoffdate > 0 && cutoffdate < now;
    const date = isClosed ? cutoffdate : duedate;
    if (!date) {
      return '';
    }
    const name = isClosed ? 'cutoffdatereached' : date < now ? 'thisforumhasduedate' : 'thisforumisdue';

    return this.translate.instant(`addon.mod_forum.${name}`, { $a: this.timeUtils.formatDate(date * 1000) });
  }
}
