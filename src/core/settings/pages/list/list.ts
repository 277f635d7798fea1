/*
 * Puts together the list of settings pages from fixed entries and those of the delegate, and opens
 * the chosen one in the split view. The list is built twice: with the fixed entries while the page
 * is created, and again once the handlers have loaded. On the first entry a page may be opened
 * without a tap, either the one from the navigation parameters or the general one.
 */
import { Component, type OnInit, ViewChild, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreSplitViewComponent } from '@components/split-view/split-view';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreAppProvider } from '@providers/app';
import { CoreNavParams } from '@providers/nav/page-view';
import { CorePagesProvider } from '@providers/nav/pages';

import { CoreSettingsDelegate } from '../../providers/delegate';

/**
 * Gives `CoreNavParams` the type of `page`, which may be left out.
 */
declare module '@classes/pages' {
  interface CorePageParams {
    CoreSettingsListPage: { page?: string };
  }
}

/** A build may come without the page. */
interface Entry {
  title: string;
  icon?: string;
  class?: string;
  page: string;
  params?: object;
}

/**
 * Also what is opened first beside the list when no page was asked for.
 */
const GENERAL: Entry = {
  title: 'core.settings.general',
  icon: 'options',
  page: 'CoreSettingsGeneralPage',
};
const SPACE_USAGE: Entry = {
  title: 'core.settings.spaceusage',
  icon: 'pie-chart',
  page: 'CoreSettingsSpaceUsagePage',
};
const SYNCHRONISATION: Entry = {
  title: 'core.settings.synchronization',
  icon: 'sync',
  page: 'CoreSettingsSynchronizationPage',
};
const SHARED_FILES: Entry = {
  title: 'core.sharedfiles.sharedfiles',
  icon: 'folder',
  page: 'CoreSharedFilesListPage',
  params: { manage: true },
};
const ABOUT: Entry = {
  title: 'core.settings.about',
  icon: 'information-circle',
  page: 'CoreSettingsAboutPage',
};

/** All settings of the application, those of its features among them. */
@Component({
  selector: 'page-core-settings-list',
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
export class CoreSettingsListPage implements OnInit {
  /**
   * Set only with the view, so field initialisers can't use it.
   */
  @ViewChild(CoreSplitViewComponent) private splitView!: CoreSplitViewComponent;

  private readonly app = inject(CoreAppProvider);
  private readonly pages = inject(CorePagesProvider);
  /** Page of the entry that was opened last. */
  selectedPage?: string = inject(CoreNavParams<'CoreSettingsListPage'>).get('page');
  /** Entries of features. */
  handlers: Entry[] = [];

  /**
   * Initialisers run from top to bottom, and `getEntries` reads `app`, `pages` and `handlers`.
   * This line has to stay below those three.
   */
  protected entries = this.getEntries();

  private readonly delegate = inject(CoreSettingsDelegate);
  private isNew = true;

  /**
   * `handlers` has to be set before `getEntries` runs again, as it reads them from there.
   */
  async ngOnInit(): Promise<void> {
    await this.delegate.handlersLoaded();
    this.handlers = this.delegate.getHandlers();
    this.entries = this.getEntries();
  }

  ionViewWillEnter(): void {
    // Ionic calls this hook on every return to the page as well. Without the flag, coming back
    // would open a page again.
    if (this.isNew) {
      this.isNew = false;
      if (this.selectedPage) {
        this.openHandler(this.selectedPage);
      } else if (this.splitView.isOn()) {
        // Only beside the list; otherwise the general page would cover the list at once.
        this.openHandler(GENERAL.page);
      }
    }
  }

  openHandler(page: string, params?: object): void {
    this.selectedPage = page;
    void this.splitView.pushByName(page, params);
  }

  private getEntries(): Entry[] {
    // The desktop has no way for other programs to share files.
    const files = this.app.isDesktop() ? [] : [SHARED_FILES];

    // Features stand between the fixed entries and the last one, `ABOUT`. On a desktop without
    // feature entries that leaves at most four.
    return [GENERAL, SPACE_USAGE, SYNCHRONISATION, ...files, ...this.handlers, ABOUT].filter(({ page }) =>
      this.pages.has(page),
    );
  }
}
