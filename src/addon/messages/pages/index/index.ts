import { Component, type OnDestroy, ViewChild, inject } from '@angular/core';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreSplitViewComponent } from '@components/split-view/split-view';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreEventsProvider } from '@providers/events';
import { CoreSitesProvider } from '@providers/sites';

import { AddonMessagesContactsComponent } from '../../components/contacts/contacts';
import { AddonMessagesDiscussionsComponent } from '../../components/discussions/discussions';
import { AddonMessagesProvider } from '../../providers/messages';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonMessagesIndexPage: object;
  }
}

/** Discussions and contacts on sites without conversations: everybody is found by their id. */
@Component({
  selector: 'page-addon-messages-index',
  imports: [
    AddonMessagesContactsComponent,
    AddonMessagesDiscussionsComponent,
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    IonHeader,
    IonTitle,
    IonToolbar,
  ],
  template: `<ion-header>
      <ion-toolbar core-back-button>
        <ion-title>{{ 'addon.messages.messages' | translate }}</ion-title>
      </ion-toolbar>
    </ion-header>
    <core-split-view>
      <core-tabs>
        <core-tab [title]="'addon.messages.discussions' | translate">
          <ng-template><addon-messages-discussions /></ng-template>
        </core-tab>
        <core-tab [title]="'addon.messages.contacts' | translate">
          <ng-template><addon-messages-contacts /></ng-template>
        </core-tab>
      </core-tabs>
    </core-split-view>`,
})
export class AddonMessagesIndexPage implements OnDestroy {
  @ViewChild(CoreSplitViewComponent) private splitviewCtrl!: CoreSplitViewComponent;

  readonly siteId = inject(CoreSitesProvider).getCurrentSiteId();

  private readonly loadSplitViewObserver = inject(CoreEventsProvider).on(
    AddonMessagesProvider.SPLIT_VIEW_LOAD_EVENT,
    ({ discussion, message, onlyWithSplitView }) => {
      if (discussion && (!onlyWithSplitView || this.splitviewCtrl.isOn())) {
        this.gotoDiscussion(discussion, message);
      }
    },
    this.siteId,
  );

  ngOnDestroy(): void {
    this.loadSplitViewObserver.off();
  }

  gotoDiscussion(userId: number, message?: number): void {
    void this.splitviewCtrl.push('AddonMessagesDiscussionPage', message ? { userId, message } : { userId });
  }
}
