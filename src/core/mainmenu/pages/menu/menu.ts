import { ChangeDetectorRef, Component, type OnDestroy, type OnInit, ViewChild, inject } from '@angular/core';

import { CoreMainTabComponent } from '@components/main-tabs/main-tab';
import { CoreMainTabsComponent } from '@components/main-tabs/main-tabs';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreAppProvider } from '@providers/app';
import { CoreContentLinksHelperProvider } from '@providers/content-links/helper';
import { CoreEventsProvider } from '@providers/events';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreSitesProvider } from '@providers/sites';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { CoreMainMenuDelegate, type CoreMainMenuHandlerData } from '../../providers/delegate';
import { CoreMainMenuProvider } from '../../providers/mainmenu';

declare module '@classes/pages' {
  interface CorePageParams {
    CoreMainMenuPage: { redirectPage?: string; redirectParams?: object; urlToOpen?: string };
  }
}

interface Redirect {
  redirectPage: string;
  redirectParams?: object;
}

/** The root page of a signed-in site: a row of tabs, each with a stack of its own. */
@Component({
  selector: 'page-core-mainmenu',
  imports: [CoreMainTabsComponent, CoreMainTabComponent, CorePipesModule],
  templateUrl: 'menu.html',
  styleUrl: 'menu.scss',
})
export class CoreMainMenuPage implements OnInit, OnDestroy {
  @ViewChild(CoreMainTabsComponent) private tabBar!: CoreMainTabsComponent;

  /** The entries that have a tab: it stays when there is no longer room for its button, with what is open in it. */
  handlers: CoreMainMenuHandlerData[] = [];
  /** The entries whose tabs have a button. */
  tabs: CoreMainMenuHandlerData[] = [];
  loaded = false;
  showTabs = false;
  readonly tabsPlacement = 'bottom';
  redirectPage = '';
  redirectParams: object = {};
  /** The connection changed a moment ago. */
  showNetwork = false;

  private readonly app = inject(CoreAppProvider);
  private readonly changes = inject(ChangeDetectorRef);
  private readonly contentLinks = inject(CoreContentLinksHelperProvider);
  private readonly delegate = inject(CoreMainMenuDelegate);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly mainMenu = inject(CoreMainMenuProvider);
  private readonly params = inject(CoreNavParams<'CoreMainMenuPage'>);
  private readonly sites = inject(CoreSitesProvider);
  private readonly siteId = this.sites.getCurrentSiteId();

  private readonly mainMenuId = this.app.getMainMenuId();
  private entries: CoreMainMenuHandlerData[] = [];
  private pendingRedirect?: Redirect = this.params.get('redirectPage') ? (this.params.data as Redirect) : undefined;
  private urlToOpen?: string = this.params.get('urlToOpen');
  private opened = false;
  private networkTimer?: ReturnType<typeof setTimeout>;

  private readonly handlersSubscription = this.delegate.getHandlers().subscribe((handlers) => {
    // The site may switch off where the user is writing. The tab goes with later news, once the user has left it.
    const isNeeded = this.handlers.some((entry) => this.isOpen(entry) && !handlers.includes(entry));
    if (!isNeeded || this.siteId !== this.sites.getCurrentSiteId()) {
      this.entries = handlers;
      this.updateTabs();
    }
  });
  private readonly redirectObserver = this.events.on(
    CoreEventsProvider.LOAD_PAGE_MAIN_MENU,
    // What the menu opens with would cover a page that is asked for before.
    (redirect) => (this.opened ? this.redirect(redirect) : (this.pendingRedirect = redirect)),
    this.siteId,
  );
  private readonly onResize = (): void => this.updateTabs();
  private readonly networkSubscription = this.app.onlineChanges.subscribe((isOnline) => this.networkChanged(isOnline));

  get isOnline(): boolean {
    return this.app.isOnline();
  }

  ngOnInit(): void {
    this.showTabs = true;
    this.app.setMainMenuOpen(this.mainMenuId, true);
    addEventListener('resize', this.onResize);
  }

  ionViewDidEnter(): void {
    this.open();
  }

  ngOnDestroy(): void {
    this.handlersSubscription.unsubscribe();
    this.redirectObserver.off();
    removeEventListener('resize', this.onResize);
    this.networkSubscription.unsubscribe();
    clearTimeout(this.networkTimer);
    this.app.setMainMenuOpen(this.mainMenuId, false);
  }

  private isOpen({ page, pageParams }: CoreMainMenuHandlerData): boolean {
    const tab = this.tabBar?.selected;

    return tab?.root === page && (!pageParams || tab.rootParams === pageParams);
  }

  private updateTabs(): void {
    this.tabs = this.entries.slice(0, this.mainMenu.getNumItems());
    // A site may have many more entries, and each tab costs time at the start.
    this.handlers = this.entries.filter((entry) => this.tabs.includes(entry) || this.handlers.includes(entry));
    this.loaded = this.delegate.areHandlersLoaded();
    this.open();
  }

  /** Decides once what the menu opens with. */
  private open(): void {
    if (this.opened || !this.loaded || !this.tabBar) {
      return;
    }
    this.opened = true;
    this.afterCheck(() => {
      if (this.pendingRedirect) {
        this.redirect(this.pendingRedirect);
        this.pendingRedirect = undefined;
      } else {
        this.tabBar.selectFirst();
      }
      if (this.urlToOpen) {
        const url = this.urlToOpen;
        this.urlToOpen = undefined;
        this.afterCheck(() =>
          this.contentLinks
            .openReceived(url, this.tabBar.selected?.nav)
            .catch((error) => this.domUtils.showErrorModal(error)),
        );
      }
    });
  }

  private redirect({ redirectPage, redirectParams }: Redirect): void {
    this.redirectPage = redirectPage;
    this.redirectParams = redirectParams ?? {};
    this.afterCheck(() => void this.tabBar.selectRedirect());
  }

  /** Tabs, and the stack of one that was just selected, exist after a check of the template, which may be late. */
  private afterCheck(work: () => void): void {
    setTimeout(() => {
      this.changes.detectChanges();
      work();
    });
  }

  private networkChanged(isOnline: boolean): void {
    this.showNetwork = true;
    clearTimeout(this.networkTimer);
    // Being offline stays in view: what the user does now is sent later.
    if (isOnline) {
      this.networkTimer = setTimeout(() => (this.showNetwork = false), 3000);
    }
  }
}
