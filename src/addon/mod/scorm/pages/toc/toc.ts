import { Component, ElementRef, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreModalRef } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';

import type { AddonModScormScoRecord } from '../../classes/contents';
import { AddonModScormContentsComponent } from '../../components/contents/contents';
import { AddonModScormProvider } from '../../providers/scorm';
import type { AddonModScormAccessRecord } from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    /** Gives back the chosen entry. */
    AddonModScormTocPage: {
      toc: AddonModScormScoRecord[];
      attemptToContinue?: number;
      mode: string;
      selected?: number;
      moduleId: number;
      courseId: number;
      accessInfo?: AddonModScormAccessRecord;
    };
  }
}

const MODES: Record<string, string> = {
  [AddonModScormProvider.MODEBROWSE]: 'addon.mod_scorm.browsemode',
  [AddonModScormProvider.MODEREVIEW]: 'addon.mod_scorm.reviewmode',
};

/** The contents of the package that is being played, from which the learner chooses. */
@Component({
  selector: 'page-addon-mod-scorm-toc',
  imports: [
    AddonModScormContentsComponent,
    CoreComponentsModule,
    CorePipesModule,
    IonContent,
    IonHeader,
    IonTitle,
    IonToolbar,
  ],
  template: `<ion-header>
      <ion-toolbar>
        <ion-title>{{ 'addon.mod_scorm.toc' | translate }}</ion-title>
        <core-close-button slot="end" (click)="close()" />
      </ion-toolbar>
    </ion-header>
    <ion-content>
      @if (params.attemptToContinue) {
        <p class="core-hint core-padding">
          {{ 'addon.mod_scorm.dataattemptshown' | translate: { number: params.attemptToContinue } }}
        </p>
      }
      @if (modeText) {
        <p class="core-hint core-padding">{{ modeText | translate }}</p>
      }
      <nav [attr.aria-label]="'addon.mod_scorm.toc' | translate">
        <addon-mod-scorm-contents
          [toc]="params.toc"
          [selected]="params.selected"
          [moduleId]="params.moduleId"
          [courseId]="params.courseId"
          [showScores]="!!params.accessInfo?.canviewscores"
          (chosen)="loadSco($event)"
        />
      </nav>
    </ion-content>`,
})
export class AddonModScormTocPage {
  readonly params = inject(CoreNavParams<'AddonModScormTocPage'>).data;
  readonly modeText = MODES[this.params.mode] ?? '';

  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly modal = inject(CoreModalRef);

  /** Before that the list has no height, and nothing can be scrolled. */
  ionViewDidEnter(): void {
    this.element.querySelector('.core-nav-item-selected')?.scrollIntoView({ block: 'center' });
  }

  loadSco(sco: AddonModScormScoRecord): void {
    void this.modal.dismiss(sco);
  }

  close(): void {
    void this.modal.dismiss();
  }
}
