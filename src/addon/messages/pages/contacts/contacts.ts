import { Component, type OnDestroy, type OnInit, ViewChild, inject } from '@angular/core';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreSplitViewComponent } from '@components/split-view/split-view';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreEventsProvider } from '@providers/events';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreSitesProvider } from '@providers/sites';

import { AddonMessagesConfirmedContactsComponent } from '../../components/users/confirmed-contacts';
import { AddonMessagesContactRequestsComponent } from '../../components/users/contact-requests';
import { AddonMessagesProvider } from '../../providers/messages';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonMessagesContactsPage: {};
  }
}

type ContactsTab = 'contacts' | 'requests';

/** The user's contacts, and who would like to become one. */
@Component({
  selector: 'page-addon-messages-contacts',
  imports: [
    AddonMessagesConfirmedContactsComponent,
    AddonMessagesContactRequestsComponent,
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    IonHeader,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'contacts.html',
})
export class AddonMessagesContactsPage implements OnDestroy, OnInit {
  @ViewChild(CoreSplitViewComponent) private splitView!: CoreSplitViewComponent;

  private readonly messages = inject(AddonMessagesProvider);
  private readonly nav = inject(CoreNavController);
  readonly siteId = inject(CoreSitesProvider).getCurrentSiteId();

  contactRequestsCount = 0;
  /** Whom the user has opened last, by tab. */
  selectedUserId: Partial<Record<ContactsTab, number>> = {};
  conversationUserId?: number;

  private readonly observer = inject(CoreEventsProvider).on(
    AddonMessagesProvider.CONTACT_REQUESTS_COUNT_EVENT,
    ({ count }) => (this.contactRequestsCount = count),
    this.siteId,
  );

  ngOnInit(): void {
    // The event brings the number.
    this.messages.getContactRequestsCount(this.siteId).catch(() => undefined);
  }

  ionViewDidEnter(): void {
    if (!this.splitView.isOn()) {
      this.selectedUserId = {};
      this.conversationUserId = undefined;
    }
  }

  ngOnDestroy(): void {
    this.observer.off();
  }

  gotoSearch(): void {
    void this.nav.push('AddonMessagesSearchPage', {});
  }

  /** @param onInit A list has chosen its first entry by itself, which only shows beside it. */
  async selectUser(tab: ContactsTab, userId = this.selectedUserId[tab], onInit = false): Promise<void> {
    const { shownPage } = this.splitView;
    const isShown = userId === this.conversationUserId && shownPage === 'AddonMessagesDiscussionPage';
    if (!userId || (this.splitView.isOn() ? isShown : onInit)) {
      return;
    }
    // The user may stay with what is being written in another conversation.
    if (await this.splitView.push('AddonMessagesDiscussionPage', { userId })) {
      this.conversationUserId = this.selectedUserId[tab] = userId;
    }
  }
}
