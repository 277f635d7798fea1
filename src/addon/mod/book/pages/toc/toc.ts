import { Component, ElementRef, inject } from '@angular/core';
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
import { CoreModalRef } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';

import type { AddonModBookChapter } from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonModBookTocPage: {
      moduleId: number;
      chapters?: AddonModBookChapter[];
      selected?: number | string;
      courseId: number;
    };
  }
}

/** The chapters of a book, of which the user chooses one. */
@Component({
  selector: 'page-addon-mod-book-toc',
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
  templateUrl: 'toc.html',
  styles: `
    .addon-mod_book-part {
      --padding-start: calc(var(--space-4) + var(--space-5));
    }
  `,
})
export class AddonModBookTocPage {
  private readonly params = inject(CoreNavParams<'AddonModBookTocPage'>).data;

  readonly moduleId = this.params.moduleId;
  readonly courseId = this.params.courseId;
  readonly chapters = this.params.chapters ?? [];
  readonly selected = Number(this.params.selected);

  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly modal = inject(CoreModalRef);

  /** Before that the list has no height, and nothing can be scrolled. */
  ionViewDidEnter(): void {
    this.element.querySelector('.core-nav-item-selected')?.scrollIntoView({ block: 'center' });
  }

  loadChapter(id: number): void {
    void this.modal.dismiss(id);
  }

  closeModal(): void {
    void this.modal.dismiss();
  }
}
