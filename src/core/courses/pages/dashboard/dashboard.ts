/*
 * Builds the start page from up to two tabs, site home and dashboard, and falls back to the user's
 * courses when there is neither. The start reads the site, loads both parts side by side and then
 * chooses the tab, so the tabs appear once both have settled. The parts come through a provider
 * that may lack either of them. Site events later re-read the permissions and look again for a
 * missing site home, while one download switch is passed on to the blocks and to listeners.
 */
import {
  Component,
  type OnDestroy,
  type OnInit,
  type QueryList,
  type Type,
  ViewChild,
  ViewChildren,
  inject,
} from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import type { CoreDynamicComponent } from '@components/dynamic-component/dynamic-component';
import { CoreTabsComponent } from '@components/tabs/tabs';
import type { CoreBlockRecord } from '@core/block/server';
import { CoreCoursesProvider } from '@providers/courses';
import { CoreEventsProvider } from '@providers/events';
import { CoreLoader } from '@providers/loader/loader';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreSitesProvider } from '@providers/sites';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { CoreCoursesMyCoursesComponent } from '../../components/my-courses/my-courses';
import {
  type CoreDashboardBlockHost,
  type CoreDashboardSiteHome,
  CoreCoursesDashboardProvider,
} from '../../providers/dashboard';

declare module '@classes/pages' {
  interface CorePageParams {
    CoreCoursesDashboardPage: {};
  }
}

interface Refresher {
  complete(): void;
}

/** Every site can fill these. */
const FALLBACK_BLOCKS: CoreBlockRecord[] = [
  { name: 'myoverview', visible: true },
  { name: 'timeline', visible: true },
];

/** The first thing that a signed-in user sees: the site home and the dashboard, or the list of the user's courses. */
@Component({
  selector: 'page-core-courses-dashboard',
  imports: [
    CoreComponentsModule,
    CoreCoursesMyCoursesComponent,
    CoreDirectivesModule,
    CorePipesModule,
    IonContent,
    IonHeader,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'dashboard.html',
  styleUrl: 'dashboard.scss',
  host: { '(window:online)': 'connected()' },
})
export class CoreCoursesDashboardPage implements OnInit, OnDestroy {
  @ViewChild(CoreTabsComponent) tabsComponent?: CoreTabsComponent;
  @ViewChild('siteHome') private siteHomeHost?: CoreDynamicComponent;
  @ViewChildren('blockHost') private blockHosts!: QueryList<CoreDynamicComponent>;
  @ViewChild(CoreCoursesMyCoursesComponent) mcComponent?: CoreCoursesMyCoursesComponent;

  siteName = '';
  searchEnabled = false;
  downloadCourseEnabled = false;
  downloadCoursesEnabled = false;
  siteHomeEnabled = false;
  dashboardEnabled = false;
  userId = 0;
  /**
   * Set last in ngOnInit, when firstSelectedTab has its final value.
   */
  tabsReady = false;
  firstSelectedTab = 0;
  downloadEnabled = false;
  downloadEnabledIcon = 'square-outline';

  protected siteHomeType?: Type<CoreDashboardSiteHome>;
  /**
   * Stays undefined when the site disables the dashboard or nobody provides a host, and then no
   * blocks are loaded.
   */
  protected blockType?: Type<CoreDashboardBlockHost>;
  /** Every block gets this record, and a new one when it changes. */
  protected extraData = { downloadEnabled: false };

  private readonly courses = inject(CoreCoursesProvider);
  private readonly dashboard = inject(CoreCoursesDashboardProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly nav = inject(CoreNavController);
  private readonly sites = inject(CoreSitesProvider);

  readonly content = new CoreLoader<CoreBlockRecord[]>({
    fetch: ({ siteId, preSets }) =>
      this.dashboard.hasDashboardBlocks()
        ? this.dashboard.getDashboardBlocks(siteId, preSets).catch((error) => {
            // Blocks from an earlier load are better than the usual ones, so a failed refresh
            // passes its error on to the loader and doesn't replace them.
            if (this.content.value) {
              throw error;
            }

            // The usual blocks say themselves what they need, and what is stored is still of use.
            return FALLBACK_BLOCKS;
          })
        : Promise.resolve(FALLBACK_BLOCKS),
    invalidate: (siteId) => this.dashboard.invalidateDashboardBlocks(siteId),
    isEmpty: (blocks) => !blocks.length,
    reloadOn: [CoreEventsProvider.SITE_ANSWERS_AGAIN],
    errorMessage: 'core.course.errorloadcontents',
  });

  /**
   * Has to stand below the loader and the injected events, since fields are set in order and both
   * are used here. The observers listen for this page's site and are taken off in ngOnDestroy.
   */
  private readonly observers = [
    this.events.on(
      CoreEventsProvider.SITE_UPDATED,
      () => {
        this.readSite();
        // The wish stays as it was but is weighed against the permissions just read. A switch that
        // was on goes off when the site now forbids both kinds of download.
        this.switchDownload(this.downloadEnabled);
      },
      this.content.siteId,
    ),
    ...[CoreEventsProvider.SESSION_RENEWED, CoreEventsProvider.SITE_ANSWERS_AGAIN].map((name) =>
      this.events.on(name, () => this.connected(), this.content.siteId),
    ),
  ];

  /** The site home on the screen. */
  get siteHomeComponent(): CoreDashboardSiteHome | undefined {
    return this.siteHomeHost?.instance;
  }

  /** The user's courses stand in for what the site doesn't have. */
  get showsCourses(): boolean {
    return !this.siteHomeEnabled && !this.dashboardEnabled;
  }

  async ngOnInit(): Promise<void> {
    this.readSite();
    // Hardly any dashboard does without them. The first time they would only be asked for once its blocks are known.
    this.courses.getUserCourses(undefined, { lastKnown: true }).catch(() => undefined);
    // A tab can only be chosen once it is known which of them there are, whatever has failed.
    await Promise.allSettled([this.loadSiteHome(), this.loadDashboardContent()]);

    // A missing info or setting gives undefined, which isn't 0, so the dashboard is then
    // preferred.
    const startsAtSiteHome = this.sites.getCurrentSite()?.getInfo()?.userhomepage === 0;
    // Index 1 exists only with both tabs. A user with userhomepage 0 gets 0, others get 1, and a
    // part that stands alone is at 0.
    this.firstSelectedTab = this.siteHomeEnabled && this.dashboardEnabled && !startsAtSiteHome ? 1 : 0;
    this.tabsReady = true;
  }

  ionViewDidEnter(): void {
    this.tabsComponent?.viewDidEnter();
  }

  ionViewDidLeave(): void {
    this.tabsComponent?.viewDidLeave();
  }

  ngOnDestroy(): void {
    this.observers.forEach((observer) => observer.off());
  }

  /** What could not be known without a connection, a session or an answer comes with it. */
  connected(): void {
    // Runs when the window goes online, the session is renewed or the site answers again. A site
    // home that was found is left as it is.
    if (!this.siteHomeEnabled) {
      void this.loadSiteHome().catch(() => undefined);
    }
  }

  /** Its code is not needed before, and the dashboard is there sooner without it. */
  async showSiteHome(): Promise<void> {
    try {
      // Loaded once and then kept. After a failure the type is still undefined, so the next call
      // tries again.
      this.siteHomeType ??= await this.dashboard.siteHome?.component();
    } catch {
      this.domUtils.showErrorModal('core.erroropenpage', true);
    }
  }

  openSearch(): void {
    void this.nav.push('CoreCoursesSearchPage');
  }

  toggleDownload(): void {
    this.switchDownload(!this.downloadEnabled);
  }

  switchDownload(enable: boolean): void {
    // Either kind of download is enough to allow the switch. With both disabled the result is
    // false, whatever was asked for.
    this.downloadEnabled = (this.downloadCourseEnabled || this.downloadCoursesEnabled) && enable;
    this.downloadEnabledIcon = this.downloadEnabled ? 'checkbox-outline' : 'square-outline';
    // The record keeps its identity while the value is the same, so blocks aren't handed a new one
    // for nothing.
    if (this.extraData.downloadEnabled !== this.downloadEnabled) {
      this.extraData = { downloadEnabled: this.downloadEnabled };
    }
    this.events.trigger(CoreCoursesProvider.EVENT_DASHBOARD_DOWNLOAD_ENABLED_CHANGED, {
      enabled: this.downloadEnabled,
    });
  }

  async refreshDashboard(refresher: Refresher): Promise<void> {
    // Settling in place of failing makes sure that the refresher is completed even if the content
    // or a block fails. Blocks without an instance or without a doRefresh are passed over.
    await Promise.allSettled([
      this.content.refresh(),
      ...this.blockHosts.map(({ instance }) => (instance as CoreDashboardBlockHost | undefined)?.doRefresh?.()),
    ]);
    refresher.complete();
  }

  private async loadSiteHome(): Promise<void> {
    // The callback lets the provider have the question asked again later. Without a provider the
    // answer is false. A rejected question leaves the flag as it was and goes to the caller, which
    // swallows it.
    this.siteHomeEnabled = !!(await this.dashboard.siteHome?.isAvailable(() => void this.loadSiteHome()));
  }

  private async loadDashboardContent(): Promise<void> {
    this.userId = this.sites.getCurrentSiteUserId();
    // The host's code isn't fetched at all for a site that has switched the dashboard off.
    if (!this.dashboard.isDisabledInSite()) {
      this.blockType = await this.dashboard.blockHost?.component();
    }
    if (this.blockType) {
      await this.content.load();
      // Set after the load, so that the tab doesn't appear before its content has been asked for.
      this.dashboardEnabled = true;
    }
  }

  private readSite(): void {
    this.siteName = this.sites.getCurrentSite()?.getSiteName() ?? '';
    this.searchEnabled = !this.courses.isSearchCoursesDisabledInSite();
    this.downloadCourseEnabled = !this.courses.isDownloadCourseDisabledInSite();
    this.downloadCoursesEnabled = !this.courses.isDownloadCoursesDisabledInSite();
  }
}
