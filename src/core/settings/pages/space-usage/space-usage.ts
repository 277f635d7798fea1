/*
 * Lists the stored accounts with the space that each takes up, adds the numbers up, and deletes
 * the stored data of one account after a confirmation. A `CoreLoader` holds the rows, which join
 * the record of a site with its measured usage. The totals are computed from these rows whenever
 * they are read, so they need no update of their own. A deletion doesn't touch the rows either but
 * loads them again.
 */
import { Component, type OnInit, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreCourseUnderWay } from '@core/course/providers/under-way';
import { CoreAppProvider } from '@providers/app';
import { CoreFilterProvider } from '@providers/filter/filter';
import { CoreLoader } from '@providers/loader/loader';
import { type CoreStoredSiteRecord, CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { CoreTextUtilsProvider } from '@providers/utils/text';

import { CoreSettingsStorageProvider, type CoreSiteStorageUsage } from '../../providers/storage';

/**
 * The page takes no parameters.
 */
declare module '@classes/pages' {
  interface CorePageParams {
    CoreSettingsSpaceUsagePage: {};
  }
}

/** Without its numbers when they could not be found out. */
type SiteRow = CoreStoredSiteRecord & Partial<CoreSiteStorageUsage>;

/** What each account takes up on the device, with the way to free it. */
@Component({
  selector: 'page-core-settings-space-usage',
  imports: [
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    IonContent,
    IonHeader,
    IonItem,
    IonLabel,
    IonList,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'space-usage.html',
  styles: `
    /* The numbers stand in one column, and among large letters below the names. */
    ion-label.core-settings-usage {
      display: flex;
      flex-wrap: wrap;
      align-items: center;
      gap: var(--space-1) var(--space-4);

      > :first-child {
        flex: 1 1 8rem;
      }
    }

    @container (width >= 18rem) {
      .core-settings-numbers {
        text-align: end;
      }
    }
  `,
})
export class CoreSettingsSpaceUsagePage implements OnInit {
  /**
   * Read once, when the page is created.
   */
  readonly currentSiteId = inject(CoreSitesProvider).getCurrentSiteId();
  /** Of what is not deleted here, in bytes. */
  ownUsage = 0;

  private readonly app = inject(CoreAppProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly filter = inject(CoreFilterProvider);
  private readonly sitesProvider = inject(CoreSitesProvider);
  private readonly storage = inject(CoreSettingsStorageProvider);
  private readonly textUtils = inject(CoreTextUtilsProvider);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly underWay = inject(CoreCourseUnderWay);

  /**
   * Sites are measured side by side. A failed measurement is caught for its own site, since one
   * rejection would otherwise make `Promise.all` reject and lose the whole list. Spreading
   * `undefined` adds nothing, so that row simply has no numbers.
   */
  readonly sites = new CoreLoader<SiteRow[]>({
    fetch: async () =>
      Promise.all(
        this.filter.formatSiteNames(await this.sitesProvider.getSortedSites()).map(async (site) => ({
          ...site,
          ...(await this.storage.getUsage(site.id).catch(() => undefined)),
        })),
      ),
    // Not awaited, so `ownUsage` is 0 until the folders are measured. A folder that can't be
    // measured counts as 0 there.
    onShown: () => void this.storage.getOwnUsage().then((size) => (this.ownUsage = size)),
    errorMessage: 'core.settings.errormeasure',
  });

  ngOnInit(): void {
    void this.sites.load();
  }

  /**
   * Rows without numbers count as 0, so the total covers only what could be measured: 6, nothing
   * and 10 give 16.
   */
  get totalUsage(): number {
    return this.sum('spaceUsage');
  }

  get totalEntries(): number {
    return this.sum('cacheEntries');
  }

  /**
   * Asks first, then deletes behind a loading modal. The default of 0 gives a row that was not
   * measured a size to show in the question.
   */
  async deleteSiteStorage({ id, siteName, spaceUsage = 0 }: SiteRow): Promise<void> {
    try {
      await this.domUtils.showConfirm(
        await this.describeDeletion(id, siteName, spaceUsage),
        this.translate.instant('core.settings.deletesitefilestitle'),
        this.translate.instant('core.delete'),
      );
    } catch {
      // Nothing has been deleted and no loading modal opened yet, so there is nothing to undo.
      return;
    }
    const loading = this.domUtils.showModalLoading();
    try {
      await this.storage.deleteSiteStorage(id);
    } catch {
      this.domUtils.showErrorModal('core.settings.errordeletesitefiles', true);
    } finally {
      // Also after a failure, because a deletion that rejects may have removed a part already. The
      // modal stays until the new numbers are there.
      await this.sites.reload();
      loading.dismiss();
    }
  }

  private async describeDeletion(siteId: string, sitename: string, size: number): Promise<string> {
    const underWay = await this.underWay.getNames(siteId);

    // A condition that doesn't hold leaves 0 or `false` in the list, which `filter(Boolean)`
    // drops. Online with nothing under way, only the first paragraph is left; offline with two
    // names there are three, the names joined in the second.
    return [
      this.translate.instant('core.settings.deletesitefiles', { sitename, size: this.textUtils.bytesToSize(size) }),
      underWay.length && this.translate.instant('core.course.removefilesunderway', { $a: underWay.join(', ') }),
      !this.app.isOnline() && this.translate.instant('core.settings.deletesitefilesoffline'),
    ]
      .filter(Boolean)
      .join('\n\n');
  }

  /**
   * Before the first load there is no value, and the sum is 0.
   */
  private sum(field: keyof CoreSiteStorageUsage): number {
    return (this.sites.value ?? []).reduce((sum, site) => sum + (site[field] ?? 0), 0);
  }
}
