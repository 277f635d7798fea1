/*
 * Shows the user's contact lists or, as soon as there is a search text, the people found for it.
 * Both come from one loader: search and clearSearch change its choice, and fetch decides by the
 * text what to ask for. Either way the value holds lists by type, so contacts and hasContacts
 * needn't know which of the two is shown.
 */
import { Component, type OnInit } from '@angular/core';

import { CoreLoader } from '@providers/loader/loader';

import { AddonMessagesOlderList } from '../../classes/older-list';
import { AddonMessagesProvider } from '../../providers/messages';
import type { AddonMessagesConversationMemberRecord } from '../../server';
import { USER_LIST_PARTS } from '../users/users';

type People = Record<string, AddonMessagesConversationMemberRecord[]>;

/** So many people are found at once, of the contacts and of the others. */
const MOST_RESULTS = 100;

/** Whom the user knows on a site without conversations, and who else is there. */
@Component({
  selector: 'addon-messages-contacts',
  imports: [USER_LIST_PARTS],
  templateUrl: 'contacts.html',
})
export class AddonMessagesContactsComponent extends AddonMessagesOlderList implements OnInit {
  readonly searchType = 'search';
  readonly contactTypes = [this.searchType, 'contacts', 'strangers'];

  readonly people = new CoreLoader<People, { searchString: string }>({
    choices: { searchString: '' },
    fetch: async ({ siteId, preSets, choices: { searchString } }) => {
      // An empty text means no search. That is how the page starts, and clearSearch comes back to
      // it.
      if (!searchString) {
        return this.messages.getContactLists(siteId, preSets);
      }
      // Both requests run at the same time, and each asks for up to MOST_RESULTS people, so a
      // search may bring 200. If one of them fails, the whole fetch fails.
      const parts = await Promise.all(
        [true, false].map((contacts) =>
          this.messages.searchUsers(searchString, contacts, 0, MOST_RESULTS, siteId, preSets),
        ),
      );

      // Promise.all keeps the order of the requests, whichever is answered first, so contacts
      // stand before the others. The single key replaces the lists that were shown without a
      // search.
      return { [this.searchType]: parts.flatMap(({ items }) => items) };
    },
    invalidate: (siteId) => this.messages.invalidateContacts(siteId),
    reloadOn: [AddonMessagesProvider.MEMBER_INFO_CHANGED_EVENT],
    errorMessage: 'addon.messages.errorloadusers',
  });

  get searchString(): string {
    return this.people.choices.searchString;
  }

  get contacts(): People {
    // There is no value until something has been loaded; the empty record lets hasContacts answer
    // false until then.
    return this.people.value ?? {};
  }

  get hasContacts(): boolean {
    // A type may be there with an empty list, as after a search that finds nobody, so the lengths
    // are looked at and not the keys.
    return Object.values(this.contacts).some(({ length }) => length);
  }

  ngOnInit(): void {
    void this.people.load();
  }

  async refreshData(refresher?: { complete(): unknown } | null): Promise<void> {
    await this.people.refresh(refresher);
  }

  search(searchString: string): void {
    void this.people.choose({ searchString });
  }

  clearSearch(): void {
    this.search('');
  }

  /** A site says nothing of the picture of a deleted user, not even that there is none. */
  protected isDeleted({ profileimageurl }: AddonMessagesConversationMemberRecord): boolean {
    // Only a field that is left out counts. An empty address is still something that the site has
    // said.
    return profileimageurl === undefined;
  }
}
