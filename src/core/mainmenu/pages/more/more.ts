import { Component, type OnDestroy, type OnInit, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { IonSpinner } from '@ionic/angular/ion-spinner';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import type { CoreSiteInfoRecord } from '@classes/server';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreLoginHelperProvider } from '@core/login/providers/helper';
import { CoreUserComponentsModule } from '.@core/user/components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreEventsProvider } from '@providers/events';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavigatorProvider } from '@providers/nav/navigator';
import { CorePagesProvider } from '@providers/nav/pages';
import { CoreOfflineQueue } from '@providers/offline/queue';
import { CoreOfflineStore } from '@providers/offline/store';
import { CoreSitesProvider } from '@providers/sites';

import { CoreMainMenuDelegate, type CoreMainMenuHandlerData } from '../../providers/delegate';
import { type CoreMainMenuCustomItem, CoreMainMenuProvider } from '../../providers/mainmenu';

declare module '@classes/pages' {
  interface CorePageParams {
    CoreMainMenuMorePage: {};
  }
}

/** The last tab of the main menu: the account, and everything that has no tab of its own. */
@Component({
  selector: 'page-core-mainmenu-more',
  imports: [
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    CoreUserComponentsModule,
    IonContent,
    IonHeader,
    IonItem,
    IonLabel,
    IonList,
    IonSpinner,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'more.html',
})
export class CoreMainMenuMorePage implements OnInit, OnDestroy {
  siteInfo?: CoreSiteInfoRecord;
  siteName = '';
  siteUrl = '';
  logoutLabel = 'core.mainmenu.changesite';
  showWeb = false;
  showHelp = false;
  docsUrl?: string;
  customItems: CoreMainMenuCustomItem[] = [];
  /** The entries that the main menu has no room for. */
  handlers: CoreMainMenuHandlerData[] = [];
  handlersLoaded = false;
  /** Work that the site doesn't have, and how much of it was refused. */
  unsent = 0;
  refused = 0;
  readonly hasSettings = inject(CorePagesProvider).has('CoreSettingsListPage');

  private readonly delegate = inject(CoreMainMenuDelegate);
  private readonly events = inject(CoreEventsProvider);
  private readonly loginHelper = inject(CoreLoginHelperProvider);
  private readonly mainMenu = inject(CoreMainMenuProvider);
  private readonly nav = inject(CoreNavController);
  private readonly navigator = inject(CoreNavigatorProvider);
  private readonly store = inject(CoreOfflineStore);
  private readonly sites = inject(CoreSitesProvider);

  private allHandlers: CoreMainMenuHandlerData[] = [];
  private readonly observers = [
    this.events.on(CoreEventsProvider.LANGUAGE_CHANGED, () => this.loadSiteInfo()),
    this.events.on(CoreEventsProvider.SITE_UPDATED, () => this.loadSiteInfo(), this.sites.getCurrentSiteId()),
    this.events.on(CoreOfflineQueue.SETTLED, () => void this.loadUnsent(), this.sites.getCurrentSiteId()),
  ];
  private readonly updateHandlers = (): void => {
    this.handlers = this.allHandlers.slice(this.mainMenu.getNumItems());
    this.handlersLoaded = this.delegate.areHandlersLoaded();
  };
  private readonly handlersSubscription = this.delegate.getHandlers().subscribe((handlers) => {
    this.allHandlers = handlers;
    this.updateHandlers();
  });

  ngOnInit(): void {
    this.loadSiteInfo();
    addEventListener('resize', this.updateHandlers);
  }

  ionViewWillEnter(): void {
    void this.loadUnsent();
  }

  ngOnDestroy(): void {
    this.observers.forEach((observer) => observer.off());
    this.handlersSubscription.unsubscribe();
    removeEventListener('resize', this.updateHandlers);
  }

  openHandler({ page, pageParams }: CoreMainMenuHandlerData): void {
    void this.nav.pushByName(page, pageParams);
  }

  openItem({ label, url }: CoreMainMenuCustomItem): void {
    void this.nav.push('CoreViewerIframePage', { title: label, url });
  }

  async openUnsent(): Promise<void> {
    await this.navigator.openModal('CoreMainMenuUnsentPage');
    await this.loadUnsent();
  }

  openSettings(): void {
    void this.nav.push('CoreSettingsListPage');
  }

  logout(): void {
    void this.loginHelper.leaveSite();
  }

  private async loadUnsent(): Promise<void> {
    const items = await this.store.getAll(this.sites.getCurrentSiteId());
    this.refused = items.filter(({ isRefused }) => isRefused).length;
    this.unsent = items.length - this.refused;
  }

  private loadSiteInfo(): void {
    const site = this.sites.getCurrentSite();
    if (!site) {
      return;
    }
    this.siteInfo = site.getInfo();
    this.siteName = site.getSiteName();
    this.siteUrl = site.getURL();
    this.logoutLabel = this.loginHelper.getLogoutLabel(site);
    this.showWeb = !site.isFeatureDisabled('CoreMainMenuDelegate_website');
    this.showHelp = !site.isFeatureDisabled('CoreMainMenuDelegate_help');
    site.getDocsUrl().then(
      (url) => (this.docsUrl = url),
      () => undefined,
    );
    void this.mainMenu.getCustomMenuItems().then((items) => (this.customItems = items));
  }
}
