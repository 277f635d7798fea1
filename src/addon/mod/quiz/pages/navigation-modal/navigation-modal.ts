import { NgTemplateOutlet } from '@angular/common';
import { Component, ElementRef, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { isInSight } from '@directives/scroller';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreAnnouncer } from '@providers/nav/announcer';
import { CoreModalRef } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';

import type { AddonModQuizNavigationEntry, AddonModQuizRecord } from '../../server';

/** The page that has opened the list, and does what the user chooses in it. */
export interface AddonModQuizNavigationOwner {
  quiz?: AddonModQuizRecord;
  navigation: AddonModQuizNavigationEntry[];
  attempt?: { currentpage: number };
  showSummary?: boolean;
  showAll?: boolean;
  changePage?(page: number, fromModal: boolean, slot?: number): unknown;
  switchMode?(): unknown;
}

declare module '@classes/pages' {
  interface CorePageParams {
    AddonModQuizNavigationModalPage: { isReview?: boolean; page: AddonModQuizNavigationOwner };
  }
}

const ICONS: Record<string, [icon: string, colour: string]> = {
  'core-question-requiresgrading': ['fa-question-circle', 'gray'],
  'core-question-correct': ['fa-check', 'success'],
  'core-question-partiallycorrect': ['fa-check-square', 'warning'],
  'core-question-incorrect': ['fa-remove', 'danger'],
  'core-question-notanswered': ['fa-remove', 'danger'],
};

/** Lists the questions of an attempt and leads to each of them. */
@Component({
  selector: 'page-addon-mod-quiz-navigation-modal',
  imports: [
    CoreComponentsModule,
    CorePipesModule,
    IonContent,
    IonHeader,
    IonItem,
    IonLabel,
    IonList,
    IonTitle,
    IonToolbar,
    NgTemplateOutlet,
  ],
  templateUrl: 'navigation-modal.html',
  styleUrl: 'navigation-modal.scss',
})
export class AddonModQuizNavigationModalPage {
  private readonly params = inject(CoreNavParams<'AddonModQuizNavigationModalPage'>).data;

  readonly isReview = !!this.params.isReview;
  readonly pageInstance = this.params.page;

  private readonly announcer = inject(CoreAnnouncer);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly modal = inject(CoreModalRef);

  /** Whoever goes from page to page and never back has nothing to choose. */
  get isFree(): boolean {
    return this.isReview || !this.pageInstance.quiz?.isSequential;
  }

  /** Before that the list has no height, and nothing can be scrolled. */
  ionViewDidEnter(): void {
    const current = this.element.querySelector<HTMLElement>('.core-nav-item-selected');
    if (current) {
      void this.announcer.moveFocusTo(() => current, isInSight(current) ? 'nearest' : 'center');
    }
  }

  iconOf({ stateClass = '' }: AddonModQuizNavigationEntry): [icon: string, colour: string] | undefined {
    return ICONS[stateClass];
  }

  /** Something is left to do for the user. */
  isOpen({ state }: AddonModQuizNavigationEntry): boolean {
    return state === 'notyetanswered' || state === 'invalid';
  }

  isShown({ page }: AddonModQuizNavigationEntry): boolean {
    return !this.pageInstance.showSummary && this.pageInstance.attempt?.currentpage === page;
  }

  closeModal(): void {
    void this.modal.dismiss();
  }

  loadPage(page: number, slot?: number): void {
    void this.pageInstance.changePage?.(page, true, slot);
    this.closeModal();
  }

  switchMode(): void {
    void this.pageInstance.switchMode?.();
    this.closeModal();
  }
}
