/*
 * Lists forty entries in a split view and opens the chosen one as a page in it. The mark on the
 * row and the opened page are separate states, so opening and closing each have to change both.
 * The button for closing stands in the header, outside the split view, and reaches it through the
 * view query.
 */
import { Component, ViewChild } from '@angular/core';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';

import { CoreSplitViewComponent } from '@components/split-view/split-view';

import { GALLERY_PARTS } from '../gallery-page';

@Component({
  selector: 'page-gallery-split',
  imports: [GALLERY_PARTS, IonItem, IonLabel, IonList],
  template: `<ion-header>
      <ion-toolbar core-back-button>
        <ion-title>Split view</ion-title>
        <button slot="end" type="button" class="core-icon-button" aria-label="Close entry" (click)="close()">
          <core-icon name="close" />
        </button>
      </ion-toolbar>
    </ion-header>
    <core-split-view>
      <ion-content>
        <ion-list>
          @for (entry of entries; track entry) {
            <ion-item
              button
              [detail]="false"
              [class.core-split-item-selected]="entry === selected"
              (click)="open(entry)"
            >
              <ion-label>
                <h2>{{ entry }}</h2>
                <p>Mina Sato · 4 replies</p>
              </ion-label>
            </ion-item>
          }
        </ion-list>
      </ion-content>
    </core-split-view>`,
})
export class GallerySplitPage {
  @ViewChild(CoreSplitViewComponent) private splitView!: CoreSplitViewComponent;

  /**
   * The index counts from 0, so adding 1 gives 'Entry 1' to 'Entry 40'. The names must differ,
   * since they serve as track key and as the mark of the chosen row.
   */
  protected readonly entries = Array.from({ length: 40 }, (_, index) => `Entry ${index + 1}`);
  protected selected = '';

  /**
   * Marks the row at once and does not wait for push(), so its result has no say in the mark.
   */
  protected open(entry: string): void {
    this.selected = entry;
    void this.splitView.push('GalleryEntryPage', { name: entry });
  }

  protected close(): void {
    this.selected = '';
    this.splitView.emptyDetails();
  }
}
