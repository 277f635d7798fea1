/*
 * Shows one folder of the private or the site files and lets the user upload to the private ones.
 * The area and path decide what the loader fetches; uploads that are still waiting are then added
 * to the answer. Opening a folder pushes this same page with the folder's link, while changing the
 * area restarts the loader in place. What the user may see and upload is worked out at the start
 * and again whenever the site's data is updated.
 */
import { Component, type OnDestroy, type OnInit, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonFab } from '@ionic/angular/ion-fab';
import { IonFabButton } from '@ionic/angular/ion-fab-button';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreCanceledError } from '@classes/errors';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreAppProvider } from '@providers/app';
import { CoreEventsProvider } from '@providers/events';
import { CoreLoader } from '@providers/loader/loader';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavParams } from '@providers/nav/page-view';
import type { CoreOfflineItem } from '@providers/offline/queue';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { CoreTextUtilsProvider } from '@providers/utils/text';

import { type AddonFilesEntry, type AddonFilesFolder, AddonFilesProvider } from '../../providers/files';
import { AddonFilesHelperProvider } from '../../providers/helper';
import { AddonFilesOfflineProvider } from '../../providers/offline';
import type { AddonFilesPrivateInfoRecord } from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    /** `root` is the area, "my" for the user's own files; `path` the `link` of a folder. */
    AddonFilesListPage: { title?: string; root?: 'my' | 'site'; path?: string };
  }
}

/**
 * What a fetch brings back, before the waiting uploads are added.
 */
interface Answer {
  files: AddonFilesEntry[];
  /** Of the private files. */
  info?: AddonFilesPrivateInfoRecord;
}

interface Listing extends Answer {
  /** What the site doesn't have yet. */
  waiting: CoreOfflineItem[];
}

/** One folder of the private or the site files. */
@Component({
  selector: 'page-addon-files-list',
  imports: [
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    IonContent,
    IonFab,
    IonFabButton,
    IonHeader,
    IonItem,
    IonLabel,
    IonList,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'list.html',
  styleUrl: 'list.scss',
})
export class AddonFilesListPage implements OnInit, OnDestroy {
  /**
   * Stands before title, path and root, whose initial values read it. Fields are set from top to
   * bottom, so the services they use have to come first as well.
   */
  private readonly params = inject(CoreNavParams<'AddonFilesListPage'>);
  private readonly app = inject(CoreAppProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly files = inject(AddonFilesProvider);
  private readonly helper = inject(AddonFilesHelperProvider);
  private readonly navCtrl = inject(CoreNavController);
  private readonly offline = inject(AddonFilesOfflineProvider);
  private readonly site = inject(CoreSitesProvider).getCurrentSite();
  private readonly textUtils = inject(CoreTextUtilsProvider);
  private readonly translate = inject(CoreTranslateProvider);

  /**
   * An empty title falls back to the general one too.
   */
  readonly title = this.params.get('title') || this.translate.instant('addon.files.files');
  readonly path: string | undefined = this.params.get('path');
  /** A folder belongs to the area that it was opened from. */
  root?: 'my' | 'site' = this.path
    ? this.files.openLink(this.path).area === 'site'
      ? 'site'
      : 'my'
    : this.params.get('root');
  showPrivateFiles = false;
  showSiteFiles = false;
  showUpload = false;

  /**
   * The callbacks ask for the folder when they run, so one loader serves both areas.
   */
  readonly listing = new CoreLoader<Listing, unknown, Answer>({
    fetch: async ({ siteId, preSets }) => {
      const folder = this.getFolder();
      const [files, info] = await Promise.all([
        this.files.getFiles(folder, siteId, preSets),
        // Without the quota line the list is still worth showing.
        this.isPrivateTop ? this.files.getPrivateFilesInfo(siteId, preSets).catch(() => undefined) : undefined,
      ]);

      return { files, info };
    },
    addOwnWork: async (answer, { getItems }) => {
      const known = new Set(answer.files.map(({ filename }) => filename));
      const items = this.isPrivateTop ? await getItems(this.offline) : [];

      // An upload is shown until the site has taken it and one of its file names is in the list.
      // Once "Notes.txt" has been taken, it stays as waiting while an older list lacks the name,
      // and goes as soon as the list has it, so it isn't shown twice.
      return {
        ...answer,
        waiting: items.filter(
          ({ isTaken, answer: sent }) => !isTaken || !sent.filenames.some((name: string) => known.has(name)),
        ),
      };
    },
    // Drops the whole area and not just this folder.
    invalidate: (siteId) => this.files.invalidateFiles(this.getFolder().area, siteId),
    // Waiting uploads alone are enough to show the list, even when the site has no files yet.
    isEmpty: ({ files, waiting }) => !files.length && !waiting.length,
    errorMessage: 'addon.files.errorloadfiles',
  });
  private readonly observer = inject(CoreEventsProvider).on(
    CoreEventsProvider.SITE_UPDATED,
    () => this.setVisibility(),
    this.site?.getId(),
  );

  ngOnInit(): void {
    // Has to come first, as the next line picks the area by these flags.
    this.setVisibility();
    // An area given by the path or the parameters is kept. Otherwise private files go before site
    // files, and when neither may be seen, nothing is loaded.
    this.root ??= this.showPrivateFiles ? 'my' : this.showSiteFiles ? 'site' : undefined;
    if (this.root) {
      void this.listing.load();
    }
  }

  ngOnDestroy(): void {
    // Without this, updates of the site would go on calling a page that is gone.
    this.observer.off();
  }

  get component(): string {
    return this.root === 'my' ? AddonFilesProvider.PRIVATE_FILES_COMPONENT : AddonFilesProvider.SITE_FILES_COMPONENT;
  }

  /** How much of the quota is used, ready to be shown. Nothing without a quota or without files. */
  get quota(): { used: string; total: string } | undefined {
    // Inside a folder and for site files no info is fetched, so there is no quota line there
    // either.
    const { userquota } = this.site?.getInfo() ?? {};
    const { filecount, filesize } = this.listing.value?.info ?? {};

    return userquota && filecount
      ? { used: this.textUtils.bytesToSize(filesize!), total: this.textUtils.bytesToSize(userquota) }
      : undefined;
  }

  /** What was on its way for the other area is dropped. */
  rootChanged(root: string): void {
    // Set before the restart, because the new fetch reads the area from here.
    this.root = root as 'my' | 'site';
    void this.listing.restart();
  }

  /**
   * The link alone tells the new page its area and folder, so no root is passed.
   */
  openFolder({ filename, link }: AddonFilesEntry): void {
    void this.navCtrl.push('AddonFilesListPage', { path: link, title: filename });
  }

  /**
   * Checks the site's version first, then the connection, and asks for a file last. The first two
   * end with a message and leave the list as it is.
   */
  async uploadFile(): Promise<void> {
    if (!(await this.files.versionCanUploadFiles(this.listing.siteId))) {
      this.domUtils.showAlertTranslated('core.notice', 'addon.files.erroruploadnotworking');
    } else if (!this.app.isOnline()) {
      this.domUtils.showErrorModal('core.fileuploader.errormustbeonlinetoupload', true);
    } else {
      try {
        // The info is missing when the quota could not be read, so the helper has to cope without
        // it.
        await this.helper.uploadPrivateFile(this.listing.value?.info, this.listing.siteId);
      } catch (error) {
        if (error instanceof CoreCanceledError) {
          // Nothing has changed when the user backs out, so the list isn't loaded again.
          return;
        }
        // When there is no room, another device may have filled it.
      }
      // Reached after a success and after any failure but a cancellation.
      await this.listing.reload(true);
    }
  }

  /**
   * Changes just the flags. The area that is open stays, even when an update of the site alters
   * what may be seen.
   */
  private setVisibility(): void {
    this.showPrivateFiles = this.files.canViewPrivateFiles();
    this.showSiteFiles = this.files.canViewSiteFiles();
    this.showUpload = this.files.canUploadFiles();
  }

  private get isPrivateTop(): boolean {
    // Quota and waiting uploads belong to the top of the private files. A page opened by a folder
    // link is excluded, even when that folder is private.
    return !this.path && this.getFolder().area === 'private';
  }

  private getFolder(): AddonFilesFolder {
    // A link brings its own area and path. Without one it is the top of the chosen area, where
    // "my" becomes "private", the name that the provider uses.
    return this.path ? this.files.openLink(this.path) : { area: this.root === 'site' ? 'site' : 'private', path: '/' };
  }
}
