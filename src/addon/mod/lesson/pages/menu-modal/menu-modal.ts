import { Component, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import type { CoreSiteFile } from '@classes/attachment';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreModalRef } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';

import type { AddonModLessonMenuPage, AddonModLessonRecord } from '../../server';

/** The player, which does what the user chooses in the menu. */
export interface AddonModLessonMenuOwner {
  lesson?: AddonModLessonRecord;
  component: string;
  courseId: number;
  mediaFile?: CoreSiteFile;
  displayMenu: boolean;
  loadingMenu: boolean;
  lessonPages: AddonModLessonMenuPage[];
  currentPage: number;
  eolData?: object;
  changePage?(pageId: number): unknown;
}

declare module '@classes/pages' {
  interface CorePageParams {
    AddonModLessonMenuModalPage: { page: AddonModLessonMenuOwner };
  }
}

/** The file that belongs to a lesson, and its pages. */
@Component({
  selector: 'page-addon-mod-lesson-menu-modal',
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
  templateUrl: 'menu-modal.html',
})
export class AddonModLessonMenuModalPage {
  readonly pageInstance: AddonModLessonMenuOwner = inject(CoreNavParams<'AddonModLessonMenuModalPage'>).data.page;
  private readonly modal = inject(CoreModalRef);
  private entries: AddonModLessonMenuPage[] = [];
  private pages?: AddonModLessonMenuPage[];

  /** Of a long lesson they are not looked for with each change of the screen. */
  get shownPages(): AddonModLessonMenuPage[] {
    const { lessonPages } = this.pageInstance;
    if (lessonPages !== this.pages) {
      this.pages = lessonPages;
      this.entries = lessonPages.filter(({ display, displayinmenublock }) => display && displayinmenublock);
    }

    return this.entries;
  }

  loadPage(pageId: number): void {
    void this.pageInstance.changePage?.(pageId);
    this.closeModal();
  }

  closeModal(): void {
    void this.modal.dismiss();
  }
}
