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
    AddonMessagesIndexPage: {};
  }
}

/** What users have written to each other, on sites without conversations. */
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
  templateUrl: 'index.html',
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

  gotoDiscussion(discussionUserId: number, messageId?: number): void {
    void this.splitviewCtrl.push('AddonMessagesDiscussionPage', {
      userId: discussionUserId,
      ...(messageId && { message: messageId }),
    });
  }
}
