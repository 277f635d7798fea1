/*
 * Draws ten thousand rows through coreVirtualFor and moves a tapped row to the top. Every third
 * row has a longer text, so the heights differ.
 */
import { Component } from '@angular/core';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';

import { GALLERY_PARTS } from '../gallery-page';

@Component({
  selector: 'page-gallery-long-list',
  imports: [GALLERY_PARTS, IonItem, IonLabel, IonList],
  template: `<ion-header>
      <ion-toolbar core-back-button><ion-title>Long list</ion-title></ion-toolbar>
    </ion-header>
    <ion-content>
      <ion-list>
        <ion-item *coreVirtualFor="let row of rows" button [detail]="false" (click)="bringUp(row)">
          <ion-label>
            <h2>Person {{ row }}</h2>
            @if (row % 3 === 0) {
              <p>Has more to say about herself than the others, over more than one line of text on a small screen</p>
            }
          </ion-label>
        </ion-item>
      </ion-list>
    </ion-content>`,
})
export class GalleryLongListPage {
  protected rows = Array.from({ length: 10000 }, (_, index) => index + 1);

  /** As a message does with its conversation. */
  protected bringUp(row: number): void {
    // Takes the row out of its old place before it goes first, so none is doubled and the length
    // stays. In 1, 2, 3, 4 a tap on 3 gives 3, 1, 2, 4.
    this.rows = [row, ...this.rows.filter((other) => other !== row)];
  }
}
