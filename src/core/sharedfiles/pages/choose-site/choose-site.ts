/*
 * Shows the files that wait in the inbox together with the stored accounts, and moves all of them
 * to the account that is tapped or discards them after a question. The list is read from the inbox
 * again when files arrive, after a failure and before leaving, so that it follows what is really
 * there. Both ways out end in the same step, which closes the page only once the inbox is empty.
 */
import { Component, type OnDestroy, type OnInit, inject } from '@angular/core';
import type { FileEntry } from '@awesome-cordova-plugins/file/ngx';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreFileErrorCode } from '@classes/errors';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreFileProvider } from '@providers/file';
import { CoreFilterProvider } from '@providers/filter/filter';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreSitesProvider, type CoreStoredSiteRecord } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { CoreMimetypeUtilsProvider } from '@providers/utils/mimetype';

import { CoreSharedFilesHelperProvider } from '../../providers/helper';
import { CoreSharedFilesIntake } from '../../providers/intake';
import { CoreSharedFilesProvider } from '../../providers/sharedfiles';

declare module '@classes/pages' {
  interface CorePageParams {
    CoreSharedFilesChooseSitePage: {};
  }
}

interface WaitingFile {
  entry: FileEntry;
  icon: string;
  /** In bytes. */
  size: number;
}

const NOTICE_MS = 8000;

/** Asks for which account the files are that another program has shared into the application. */
@Component({
  selector: 'page-core-shared-files-choose-site',
  imports: [CoreComponentsModule, CoreDirectivesModule, CorePipesModule, IonContent, IonHeader, IonTitle, IonToolbar],
  templateUrl: 'choose-site.html',
  styleUrl: 'choose-site.scss',
})
export class CoreSharedFilesChooseSitePage implements OnInit, OnDestroy {
  files: WaitingFile[] = [];
  sites: CoreStoredSiteRecord[] = [];
  loaded = false;

  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly file = inject(CoreFileProvider);
  private readonly filter = inject(CoreFilterProvider);
  private readonly helper = inject(CoreSharedFilesHelperProvider);
  private readonly mimetypeUtils = inject(CoreMimetypeUtilsProvider);
  private readonly nav = inject(CoreNavController);
  private readonly sharedFiles = inject(CoreSharedFilesProvider);
  private readonly sitesProvider = inject(CoreSitesProvider);
  private readonly translate = inject(CoreTranslateProvider);
  /**
   * The intake service outlives this page, so the subscription has to be ended when the page is
   * destroyed.
   */
  private readonly arrivals = inject(CoreSharedFilesIntake).arrived.subscribe(() => void this.loadFiles());

  async ngOnInit(): Promise<void> {
    try {
      this.sites = this.filter.formatSiteNames(await this.sitesProvider.getSortedSites());
      await this.loadFiles();
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'core.errordatabase', true);
    }
    // Set after a failure, too, so that the page does not go on waiting.
    this.loaded = true;
  }

  ngOnDestroy(): void {
    this.arrivals.unsubscribe();
  }

  /** What can't be stored stays here, and the user may try another account or make room. */
  async storeInSite({ id, fullName }: CoreStoredSiteRecord): Promise<void> {
    this.loaded = false;
    try {
      // One after another, because each file looks for a free name in the folder before it is
      // moved: two equal names handled at once could both find the same one free. The loop keeps
      // to the array with which it began, as loadFiles puts a new array in place; files that
      // arrive meanwhile are left to leave().
      for (const { entry } of this.files) {
        await this.helper.storeSharedFileInSite(entry, id, true);
      }
      this.domUtils.showToast(
        this.translate.instant('core.sharedfiles.stored', { $a: fullName }),
        false,
        NOTICE_MS,
        '',
        false,
      );
      await this.leave();
    } catch (error) {
      const isFull = (error as { code?: number }).code === CoreFileErrorCode.QuotaExceeded;
      this.domUtils.showErrorModal(isFull ? 'core.sharedfiles.errornospace' : 'core.sharedfiles.errorstore', true);
      // Files stored before the failure have already left the inbox: if the second of three fails,
      // the first is gone from the list and two remain.
      await this.loadFiles();
    } finally {
      this.loaded = true;
    }
  }

  async discard(): Promise<void> {
    // Taken before the question, since an arrival can replace the list while the dialog is open.
    // Only what the user had seen is removed.
    const seen = this.files.map(({ entry }) => entry);
    try {
      await this.domUtils.showConfirm(
        this.translate.instant('core.sharedfiles.confirmdiscard'),
        undefined,
        this.translate.instant('core.discard'),
      );
    } catch {
      // Without a confirmation everything stays as it was.
      return;
    }
    await this.sharedFiles.removeFromInbox(seen);
    await this.leave();
  }

  /** What has arrived meanwhile is still to be asked about. */
  private async leave(): Promise<void> {
    await this.loadFiles();
    if (!this.files.length) {
      await this.nav.pop();
    }
  }

  private async loadFiles(): Promise<void> {
    // The list is replaced only when the sizes of all entries are known; if reading one fails, the
    // previous list stays and the error goes to the caller.
    this.files = await Promise.all(
      (await this.sharedFiles.getInbox()).map(async (entry) => ({
        entry,
        icon: this.mimetypeUtils.getIconForFile(entry.name),
        size: await this.file.getFileSize(entry.fullPath),
      })),
    );
  }
}
