/*
 * Shows a list that grows by pages, with a refresher, a search box and one failure on the way.
 * Each call of load adds the next rows after a short wait, and the template stops asking once rows
 * has reached total. A search puts an empty box in place of the list until it is cleared.
 */
import { Component } from '@angular/core';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';

import { GALLERY_PARTS } from '../gallery-page';

const PAGE = 20;
/**
 * Not a multiple of PAGE, so the pages bring 20, 20, 20 and 10 rows.
 */
const TOTAL = 70;

@Component({
  selector: 'page-gallery-lists',
  imports: [GALLERY_PARTS, IonItem, IonLabel, IonList],
  template: `<ion-header>
      <ion-toolbar core-back-button><ion-title>Lists</ion-title></ion-toolbar>
    </ion-header>
    <ion-content>
      <core-refresher (refresh)="restart($event)" />
      <core-search-box
        placeholder="Name"
        [lengthCheck]="2"
        autocorrect="off"
        spellcheck="false"
        (onSubmit)="search = $event"
        (onClear)="search = ''"
      />
      @if (search) {
        <core-empty-box icon="search" [message]="'Nobody is called ' + search" />
      } @else {
        <ion-list>
          @for (row of rows; track row) {
            <ion-item
              ><ion-label>Person {{ row }}</ion-label></ion-item
            >
          }
        </ion-list>
        <core-infinite-loading [enabled]="rows.length < total" [error]="failed" (action)="load($event)" />
      }
    </ion-content>`,
})
export class GalleryListsPage {
  protected readonly total = TOTAL;
  protected rows: number[] = [];
  protected failed = false;
  protected search = '';
  private failedOnce = false;

  /** The third page can't be loaded the first time. */
  protected load(done: () => void): void {
    const start = this.rows.length;
    this.failed = false;
    setTimeout(() => {
      // True with 40 rows loaded. The flag is set here, so the next try with 40 rows goes on to
      // add 41 to 60.
      if (start === 2 * PAGE && !this.failedOnce) {
        this.failedOnce = true;
        this.failed = true;
      } else {
        // With start at 60 the length is the smaller of 20 and 10, which gives 61 to 70.
        this.rows = [
          ...this.rows,
          ...Array.from({ length: Math.min(PAGE, TOTAL - start) }, (_, index) => start + index + 1),
        ];
      }
      // Called after a failure too, or the caller would go on waiting.
      done();
    }, 200);
  }

  protected restart(refresher: { complete(): void }): void {
    this.rows = [];
    refresher.complete();
  }
}
