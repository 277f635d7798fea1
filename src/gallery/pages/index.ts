/*
 * Lists the gallery's pages by name and opens the one that is tapped. The names come from the keys
 * of GALLERY_PAGES, so a page added there turns up here without a change.
 */
import { Component, inject } from '@angular/core';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';

import { CoreNavController } from '@providers/nav/nav-controller';

import { GALLERY_PARTS } from '../gallery-page';
import { GALLERY_PAGES } from '../pages';

@Component({
  selector: 'page-gallery-index',
  imports: [GALLERY_PARTS, IonItem, IonLabel, IonList],
  template: `<ion-header>
      <ion-toolbar core-back-button><ion-title>Gallery</ion-title></ion-toolbar>
    </ion-header>
    <ion-content>
      <ion-list>
        @for (page of pages; track page) {
          <ion-item button (click)="nav.pushByName(page)"
            ><ion-label>{{ page }}</ion-label></ion-item
          >
        }
      </ion-list>
    </ion-content>`,
})
export class GalleryIndexPage {
  protected readonly nav = inject(CoreNavController);
  /**
   * Keys of an object can't repeat, which lets the template track each row by its name.
   */
  protected readonly pages = Object.keys(GALLERY_PAGES);
}
