import { Component, type OnDestroy, inject } from '@angular/core';

import { CoreEventsProvider } from '@providers/events';
import { CoreListLoader } from '@providers/loader/list-loader';

import { AddonMessagesProvider } from '../../providers/messages';
import { type AddonMessagesListedUser, AddonMessagesUserListComponent, USER_LIST_PARTS } from './users';

/** Who would like to be a contact of the user. Whoever got an answer stays in the list until it is loaded again. */
@Component({
  selector: 'addon-messages-contact-requests',
  imports: [USER_LIST_PARTS],
  templateUrl: 'users.html',
})
export class AddonMessagesContactRequestsComponent extends AddonMessagesUserListComponent implements OnDestroy {
  readonly emptyMessage = 'addon.messages.nocontactrequests';
  override readonly areRequests = true;
  readonly users = new CoreListLoader<AddonMessagesListedUser>({
    fetch: ({ siteId, preSets, from, count }) => this.messages.getContactRequests(from, count, siteId, preSets),
    invalidate: (siteId) => this.messages.invalidateContacts(siteId),
    id: ({ id }) => id,
    pageSize: AddonMessagesProvider.USERS_PER_PAGE,
    errorMessage: 'addon.messages.errorloadusers',
  });

  private readonly observer = inject(CoreEventsProvider).on(
    AddonMessagesProvider.MEMBER_INFO_CHANGED_EVENT,
    ({ userId }) => void this.update(userId),
    this.users.siteId,
  );

  ngOnDestroy(): void {
    this.observer.off();
  }

  private async update(userId: number): Promise<void> {
    const listed = this.users.items.find(({ id }) => id === userId);
    const user = listed && (await this.messages.getUser(userId, this.users.siteId).catch(() => undefined));
    if (user) {
      Object.assign(listed, user, { confirmedOrDeclined: !user.contactrequestreceived });
    }
  }
}
