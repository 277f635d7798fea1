/*
 * Sets tabs into the content of a page, below a refresher and a line of text that belong to the
 * page and not to a tab. One array of numbers feeds two lists: the first goes through all of it
 * with coreVirtualFor, the second shows a slice from its start that grows on demand. The third tab
 * brings a list with its own split view.
 */
import { Component } from '@angular/core';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';

import { GALLERY_PARTS } from '../gallery-page';
import { GalleryEntriesComponent } from './split-tabs';

/**
 * Both the length of the first slice and the step by which it grows.
 */
const PAGE = 20;

/** Tabs as an activity has them, inside the content of the page that shows it. */
@Component({
  selector: 'page-gallery-tabs-inside',
  imports: [GALLERY_PARTS, GalleryEntriesComponent, IonItem, IonLabel, IonList],
  template: `<ion-header>
      <ion-toolbar core-back-button><ion-title>Tabs in a page</ion-title></ion-toolbar>
    </ion-header>
    <ion-content>
      <core-refresher (refresh)="refresh($event)" />
      <p class="core-padding">Refreshed {{ refreshed }} times</p>
      <core-tabs>
        <core-tab title="Everybody">
          <ng-template>
            <ion-list>
              <ion-item *coreVirtualFor="let row of rows"
                ><ion-label>Person {{ row }}</ion-label></ion-item
              >
            </ion-list>
          </ng-template>
        </core-tab>
        <core-tab title="Posts">
          <ng-template>
            <ion-list>
              @for (post of posts; track post) {
                <ion-item
                  ><ion-label>Post {{ post }}</ion-label></ion-item
                >
              }
            </ion-list>
            <core-infinite-loading enabled="true" (action)="loadMore($event)" />
          </ng-template>
        </core-tab>
        <core-tab title="Discussions">
          <ng-template><gallery-entries kind="Discussion" /></ng-template>
        </core-tab>
      </core-tabs>
    </ion-content>`,
})
export class GalleryTabsInsidePage {
  protected readonly rows = Array.from({ length: 5000 }, (_, index) => index + 1);
  /**
   * Must stay below rows, since fields are filled in the order in which they are written.
   */
  protected posts = this.rows.slice(0, PAGE);
  protected refreshed = 0;

  /**
   * Nothing is fetched, so the refresher is told at once that the work is over. The posts loaded
   * so far stay.
   */
  protected refresh(refresher: { complete(): void }): void {
    this.refreshed++;
    refresher.complete();
  }

  /**
   * Cuts a longer slice from the start instead of appending, so 20 posts become 40. Once all 5000
   * are shown, slice() stops at the end and the length stays the same. The call of done() comes
   * last, when the posts are already in place.
   */
  protected loadMore(done: () => void): void {
    this.posts = this.rows.slice(0, this.posts.length + PAGE);
    done();
  }
}
