/*
 * Shows one folder of the files that are kept for an account, to manage them or to pick one,
 * depending on the parameters with which the page is opened. The loader fetches with the account,
 * path and types held in the fields, so a new account or path takes effect with the restart that
 * follows it. An event about a file stored for the same account reloads the list, while a deletion
 * or a new name is applied to the entries already loaded.
 */
import { Component, type OnDestroy, type OnInit, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import type { CoreAttachment } from '@classes/attachment';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreEventsProvider } from '@providers/events';
import { CoreFileProvider, type CoreFileSystemEntry } from '@providers/file';
import { CoreLoader } from '@providers/loader/loader';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreModalRef, CoreNavigatorProvider } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTextUtilsProvider } from '@providers/utils/text';

import { CoreSharedFilesProvider } from '../../providers/sharedfiles';

declare module '@classes/pages' {
  interface CorePageParams {
    CoreSharedFilesListPage: {
      /**
       * The current account if left out.
       */
      siteId?: string;
      /** Only files of these types. */
      mimetypes?: string[];
      isModal?: boolean;
      /** Files can be renamed and deleted. */
      manage?: boolean;
      /** A tap on a file gives it to whoever has opened the page. */
      pick?: boolean;
      /**
       * Relative to the folder of the account; the top if left out.
       */
      path?: string;
    };
  }
}

/** The files that were shared into the application for an account. */
@Component({
  selector: 'page-core-shared-files-list',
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
  templateUrl: 'list.html',
})
export class CoreSharedFilesListPage implements OnInit, OnDestroy {
  private readonly params = inject(CoreNavParams<'CoreSharedFilesListPage'>);
  readonly mimetypes: string[] | undefined = this.params.get('mimetypes');
  readonly isModal = !!this.params.get('isModal');
  readonly manage = !!this.params.get('manage');
  readonly pick = !!this.params.get('pick');
  /**
   * May still be empty here; the fetch then fills it in.
   */
  siteId: string = this.params.get('siteId') || inject(CoreSitesProvider).getCurrentSiteId();
  /** Files that belong to no account yet. */
  waiting = 0;
  path: string = this.params.get('path') ?? '';

  private readonly file = inject(CoreFileProvider);
  /**
   * This and the navigation controller may be missing, depending on how the page was opened; calls
   * through them then do nothing.
   */
  private readonly modal = inject(CoreModalRef, { optional: true });
  private readonly navCtrl = inject(CoreNavController, { optional: true });
  private readonly navigator = inject(CoreNavigatorProvider);
  private readonly sharedFiles = inject(CoreSharedFilesProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly textUtils = inject(CoreTextUtilsProvider);

  readonly files = new CoreLoader<CoreFileSystemEntry[]>({
    fetch: async () => {
      // Before anybody has signed in, the first account stands in the choice.
      this.siteId ||= (await this.sites.getSortedSites())[0]?.id ?? '';

      // The types restrict only files. Folders are listed whatever they contain.
      return this.sharedFiles.getSiteSharedFiles(this.siteId, this.path, this.mimetypes);
    },
    isEmpty: (files) => !files.length,
    // Only a list that manages files needs the count, and nothing waits for it.
    onShown: () => this.manage && void this.sharedFiles.getInbox().then(({ length }) => (this.waiting = length)),
    reloadOnReturn: true,
    errorMessage: 'core.sharedfiles.errorload',
  });
  /**
   * Compares with the account at the time of the event, so it goes on working after changeSite.
   */
  private readonly observer = inject(CoreEventsProvider).on(
    CoreEventsProvider.FILE_SHARED,
    ({ siteId }) => siteId === this.siteId && void this.files.reload(),
  );

  ngOnInit(): void {
    void this.files.load();
  }

  ngOnDestroy(): void {
    this.observer.off();
  }

  /** Name of the folder; empty at the top. */
  get folderName(): string {
    return this.file.getFileAndDirectoryFromPath(this.path).name;
  }

  chooseAccount(): void {
    // Goes onto the root navigation, so it does not depend on this page having a controller of its
    // own.
    void this.navigator.getRoot().push('CoreSharedFilesChooseSitePage');
  }

  openFolder({ name }: CoreFileSystemEntry): void {
    const path = this.textUtils.concatenatePaths(this.path, name);
    // In a modal the same page moves into the folder and starts over; otherwise the folder becomes
    // a further page, and going back leads to this one.
    if (this.isModal) {
      this.path = path;
      void this.files.restart();
    } else {
      const { manage, pick, siteId, mimetypes, isModal } = this;
      // The new page gets every setting of this one, including an account that was chosen here, or
      // it would fall back to the current account and to a plain list.
      void this.navCtrl?.push('CoreSharedFilesListPage', { path, manage, pick, siteId, mimetypes, isModal });
    }
  }

  /** What was shown or on its way belongs to another account. */
  changeSite(siteId: string): void {
    this.siteId = siteId;
    // A folder of the previous account need not exist in this one.
    this.path = '';
    void this.files.restart();
  }

  filePicked(file: CoreFileSystemEntry): void {
    // The file is the result for whoever opened the modal; closeModal dismisses without one.
    void this.modal?.dismiss(file);
  }

  fileDeleted({ fullPath }: CoreFileSystemEntry): void {
    this.files.changeAnswer((files) => {
      const index = files.findIndex((file) => file.fullPath === fullPath);
      // An index of -1 would make splice remove the last entry instead of none.
      if (index >= 0) {
        files.splice(index, 1);
      }
    });
  }

  fileRenamed({ fullPath }: CoreFileSystemEntry, { file }: { file: CoreAttachment }): void {
    this.files.changeAnswer((files) => {
      const index = files.findIndex((other) => other.fullPath === fullPath);
      if (index >= 0) {
        // Takes the place of the old entry even if the new name sorts elsewhere; the order is made
        // again by the next fetch.
        files[index] = file as CoreFileSystemEntry;
      }
    });
  }

  closeModal(): void {
    void this.modal?.dismiss();
  }
}
