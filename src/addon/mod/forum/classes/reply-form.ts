import { inject } from '@angular/core';

import { CoreForm } from '@components/form/core-form';

import { AddonModForumProvider } from '../providers/forum';
import { AddonModForumHelperProvider } from '../providers/helper';
import { AddonModForumOfflineProvider, type AddonModForumReplyWork } from '../providers/offline';
import { AddonModForumTypedPost } from './typed-post';

/** The one reply form of a page, which stands in one of its posts. Made while the page is constructed. */
export class AddonModForumReplyForm {
  /** The post in which it stands: the one that is answered, or an unsent reply that is changed; 0 for none. */
  place = 0;
  advanced = false;
  /** The reply that the user has just posted, by its local id. */
  posted = 0;

  private readonly forums = inject(AddonModForumProvider);

  readonly form: CoreForm<AddonModForumReplyWork> = new CoreForm<AddonModForumReplyWork>({
    offline: inject(AddonModForumOfflineProvider),
    check: inject(AddonModForumHelperProvider).checkPost,
    saved: (_answer, _work, localId) => {
      this.posted = localId;
      this.close();
      this.hasPosted();
    },
    removed: () => {
      this.close();
      this.hasPosted();
    },
    // The form closes as soon as the reply is stored. The page then shows it among the posts, with what the site says.
    patience: 0,
    asksBeforeLeaving: true,
    canStillSave: async ({ work: { discussionid, parent }, siteId, preSets }) =>
      !!(await this.forums.getPost(parent, discussionid, siteId, preSets))?.canreply,
  });
  readonly data = new AddonModForumTypedPost(this.form);

  /** @param hasPosted Called once a reply is among the user's work, or no longer: `posted` says which. */
  constructor(private readonly hasPosted: () => void) {}

  /** @param localId Of an unsent reply. */
  async open(place: number, value: AddonModForumReplyWork, localId?: number): Promise<void> {
    // A reply that is still being stored, perhaps with a large file, closes the form once it is.
    await this.form.whenSaved();
    if (place !== this.place && (await this.form.mayLeave())) {
      await this.form.begin({ value, localId, about: ['reply', value.parent] });
      this.advanced = this.form.files.length > 0;
      this.place = place;
    }
  }

  async cancel(): Promise<void> {
    if (await this.form.mayLeave()) {
      this.close();
    }
  }

  private close(): void {
    this.place = 0;
    this.form.end();
  }
}
