import { type AfterViewChecked, Component, ElementRef, inject, viewChild } from '@angular/core';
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
import { isInSight } from '@directives/scroller';
import { CoreVirtualForDirective } from '@directives/virtual-for';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreAnnouncer } from '@providers/nav/announcer';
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
  /** The menu itself, which the player closes when the time is up. */
  menu?: CoreModalRef;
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
export class AddonModLessonMenuModalPage implements AfterViewChecked {
  readonly pageInstance: AddonModLessonMenuOwner = inject(CoreNavParams<'AddonModLessonMenuModalPage'>).data.page;
  private readonly announcer = inject(CoreAnnouncer);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly list = viewChild<CoreVirtualForDirective<AddonModLessonMenuPage>>(CoreVirtualForDirective);
  private readonly modal = inject(CoreModalRef);
  private entries: AddonModLessonMenuPage[] = [];
  private pages?: AddonModLessonMenuPage[];
  /** The menu is open, but doesn't show yet where the user is. */
  private isSeeking = false;

  constructor() {
    this.pageInstance.menu = this.modal;
  }

  /** Of a long lesson they are not looked for with each change of the screen. */
  get shownPages(): AddonModLessonMenuPage[] {
    const { lessonPages } = this.pageInstance;
    if (lessonPages !== this.pages) {
      this.pages = lessonPages;
      this.entries = lessonPages.filter(({ display, displayinmenublock }) => display && displayinmenublock);
    }

    return this.entries;
  }

  /** Before that the list has no height, and nothing can be scrolled. */
  ionViewDidEnter(): void {
    this.isSeeking = true;
  }

  /** The pages may come later than the menu. */
  ngAfterViewChecked(): void {
    if (this.isSeeking && this.shownPages.length) {
      this.isSeeking = false;
      this.showCurrent();
    }
  }

  loadPage(pageId: number): void {
    void this.pageInstance.changePage?.(pageId);
    this.closeModal();
  }

  closeModal(): void {
    void this.modal.dismiss();
  }

  /**
   * What stands above the list can be reached nowhere else, so it only goes where the page would be out of sight. A list
   * that has just appeared learns the heights of its rows with the next frames, and may miss the page until then.
   */
  private showCurrent(frames = 5): void {
    requestAnimationFrame(() =>
      setTimeout(() => {
        const { currentPage, eolData } = this.pageInstance;
        const current = this.shownPages.find(({ id }) => !eolData && id === currentPage);
        const row = this.element.querySelector<HTMLElement>('.core-nav-item-selected');
        if (frames && current && !(row && isInSight(row))) {
          this.list()?.scrollTo(current);
          this.showCurrent(frames - 1);
        } else if (row) {
          void this.announcer.moveFocusTo(() => row);
        }
      }),
    );
  }
}
