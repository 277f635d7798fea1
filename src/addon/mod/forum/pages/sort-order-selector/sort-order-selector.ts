import { Component, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { moveInMenu } from '@providers/nav/menu-keys';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreModalRef } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';

import type { AddonModForumSortOrder } from '../../providers/forum';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonModForumSortOrderSelectorPage: { sortOrders: AddonModForumSortOrder[]; selected?: number | string };
  }
}

/** Lets the user choose how a forum sorts its discussions. It gives back the order. */
@Component({
  selector: 'page-addon-mod-forum-sort-order-selector',
  imports: [CoreComponentsModule, CorePipesModule, IonContent, IonHeader, IonTitle, IonToolbar],
  template: `<ion-header>
      <ion-toolbar>
        <ion-title>{{ 'core.sort' | translate }}</ion-title>
        <core-close-button slot="end" (click)="closeModal()" />
      </ion-toolbar>
    </ion-header>
    <ion-content>
      <div
        id="addon-mod-forum-sort-order-selector"
        class="core-card core-menu-card"
        role="menu"
        aria-labelledby="addon-mod-forum-sort-order-button"
        (keydown)="moveInMenu($event)"
      >
        @for (order of sortOrders; track order) {
          <button
            type="button"
            role="menuitem"
            [class.core-primary-selected-item]="isSelected(order)"
            [attr.aria-current]="isSelected(order) || null"
            (click)="selectSortOrder(order)"
          >
            <span class="core-menu-text">{{ order.label | translate }}</span>
            @if (isSelected(order)) {
              <core-icon name="checkmark" />
            }
          </button>
        }
      </div>
    </ion-content>`,
  styleUrl: '../../components/menu.scss',
})
export class AddonModForumSortOrderSelectorPage {
  private readonly params = inject(CoreNavParams<'AddonModForumSortOrderSelectorPage'>);
  private readonly modal = inject(CoreModalRef);
  readonly sortOrders: AddonModForumSortOrder[] = this.params.get('sortOrders') ?? [];
  readonly selected: number | string | undefined = this.params.get('selected');

  protected readonly moveInMenu = moveInMenu;

  isSelected({ value }: AddonModForumSortOrder): boolean {
    return this.selected !== undefined && Number(this.selected) === value;
  }

  selectSortOrder(order: AddonModForumSortOrder): void {
    void this.modal.dismiss(order);
  }

  closeModal(): void {
    void this.modal.dismiss();
  }
}
