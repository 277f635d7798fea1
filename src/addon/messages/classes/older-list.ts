/*
 * Marks the user whose discussion is open and asks for another one to be opened, both by the same
 * event on the current site. gotoDiscussion only triggers the event and leaves discussionUserId
 * alone; the observer sets it, so the mark also follows events that come from elsewhere.
 */
import { Directive, type OnDestroy, inject } from '@angular/core';

import { CoreEventsProvider } from '@providers/events';
import { CoreSitesProvider } from '@providers/sites';

import { AddonMessagesProvider } from '../providers/messages';

/** What the lists of a site without conversations share: they say whom to open, and mark who is. */
@Directive()
export abstract class AddonMessagesOlderList implements OnDestroy {
  discussionUserId?: number;

  protected readonly messages = inject(AddonMessagesProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly siteId = inject(CoreSitesProvider).getCurrentSiteId();
  /**
   * Needs events and siteId, so it has to stand below them: fields are set in order. An event
   * without a discussion keeps the earlier mark.
   */
  private readonly observer = this.events.on(
    AddonMessagesProvider.SPLIT_VIEW_LOAD_EVENT,
    ({ discussion }) => (this.discussionUserId = discussion || this.discussionUserId),
    this.siteId,
  );

  ngOnDestroy(): void {
    this.observer.off();
  }

  gotoDiscussion(userId: number, messageId?: number, onlyWithSplitView?: boolean): void {
    this.events.trigger(
      AddonMessagesProvider.SPLIT_VIEW_LOAD_EVENT,
      { discussion: userId, message: messageId, onlyWithSplitView },
      this.siteId,
    );
  }
}
