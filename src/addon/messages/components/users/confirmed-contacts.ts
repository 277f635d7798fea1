/*
 * Fills the shared user list with the user's contacts, a page at a time. The loader defined here
 * says how they are fetched, told apart and invalidated, and that changed member information loads
 * them again.
 */
import { Component } from '@angular/core';

import { CoreListLoader } from '@providers/loader/list-loader';

import { AddonMessagesProvider } from '../../providers/messages';
import { type AddonMessagesListedUser, AddonMessagesUserListComponent, USER_LIST_PARTS } from './users';

/** The user's contacts. */
@Component({
  selector: 'addon-messages-confirmed-contacts',
  imports: [USER_LIST_PARTS],
  templateUrl: 'users.html',
})
export class AddonMessagesConfirmedContactsComponent extends AddonMessagesUserListComponent {
  readonly emptyMessage = 'addon.messages.nocontactsgetstarted';
  readonly users = new CoreListLoader<AddonMessagesListedUser>({
    // The loader decides where a page begins and how long it is; this only passes both on.
    fetch: ({ siteId, preSets, from, count }) => this.messages.getContacts(from, count, siteId, preSets),
    invalidate: (siteId) => this.messages.invalidateContacts(siteId),
    id: ({ id }) => id,
    pageSize: AddonMessagesProvider.USERS_PER_PAGE,
    reloadOn: [AddonMessagesProvider.MEMBER_INFO_CHANGED_EVENT],
    errorMessage: 'addon.messages.errorloadusers',
  });
}
