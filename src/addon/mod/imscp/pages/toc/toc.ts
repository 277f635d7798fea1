/*
 * A modal that lists the items of a package and marks the open one. The list and the selected
 * place arrive through `CoreNavParams`, and the chosen place goes back as the data of the
 * dismissed modal. Places are the index plus 1, as the opener counts them too. Items without an
 * href are shown in bold as headings, but can be pressed like the others.
 */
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

import type { AddonModImscpTocItem } from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    /** Items are named by their place in the list, counted from 1. */
    AddonModImscpTocPage: { items?: AddonModImscpTocItem[]; selected?: number };
  }
}

/** The items of a package, of which the user chooses one. */
@Component({
  selector: 'page-addon-mod-imscp-toc',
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
  template: `<ion-header>
      <ion-toolbar core-back-button>
        <ion-title>{{ 'addon.mod_imscp.toc' | translate }}</ion-title>
        <core-close-button slot="end" (click)="closeModal()" />
      </ion-toolbar>
    </ion-header>
    <ion-content>
      <nav [attr.aria-label]="'addon.mod_imscp.toc' | translate">
        <ion-list>
          @for (item of items; track $index) {
            <ion-item
              button
              [detail]="false"
              [style.--padding-start]="'calc(var(--space-4) + ' + (+item.level || 0) + ' * var(--space-5))'"
              [class.core-bold]="!item.href"
              [class.core-nav-item-selected]="$index + 1 === selected"
              [attr.aria-current]="$index + 1 === selected ? 'true' : null"
              (click)="loadItem($index + 1)"
            >
              <ion-label class="ion-text-wrap" dir="auto">{{ item.title }}</ion-label>
            </ion-item>
          }
        </ion-list>
      </nav>
    </ion-content>`,
  styles: `
    .core-bold {
      font-weight: 700;
    }
  `,
})
export class AddonModImscpTocPage {
  /**
   * Has to stand above `items` and `selected`: fields are set in the order they are written, and
   * both read from it.
   */
  private readonly params = inject(CoreNavParams<'AddonModImscpTocPage'>).data;

  readonly items = this.params.items ?? [];
  /**
   * Undefined and 0 mark nothing, because the places compared with it start at 1.
   */
  readonly selected = this.params.selected;

  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly modal = inject(CoreModalRef);

  /** Before that the list has no height, and nothing can be scrolled. */
  ionViewDidEnter(): void {
    // Finds nothing when no item is selected, and the list then stays where it is.
    this.element.querySelector('.core-nav-item-selected')?.scrollIntoView({ block: 'center' });
  }

  loadItem(place: number): void {
    // The first item gives 1 and not 0, so the opener can't take it for a modal that was closed
    // without a choice.
    void this.modal.dismiss(place);
  }

  closeModal(): void {
    // Dismissed without data, which the opener takes as no choice: the open page stays.
    void this.modal.dismiss();
  }
}
