/*
 * Puts the same list component into two of three tabs, each time with a split view of its own. The
 * kind changes only the words, while the chosen row is kept by each list for itself, so a choice
 * under one tab leaves the other alone. A tap opens the entry's page in the list's own split view
 * and marks the row afterwards.
 */
import { Component, Input, ViewChild } from '@angular/core';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';

import { CoreSplitViewComponent } from '@components/split-view/split-view';

import { GALLERY_PARTS } from '../gallery-page';

/** A list that a feature adds to a page as one of its tabs. */
@Component({
  selector: 'gallery-entries',
  imports: [GALLERY_PARTS, IonItem, IonLabel, IonList],
  template: `<core-split-view>
    <ion-content>
      <core-refresher />
      <ion-list>
        @for (entry of [1, 2, 3]; track entry) {
          <ion-item button [detail]="false" [class.core-split-item-selected]="entry === selected" (click)="open(entry)">
            <ion-label>{{ kind }} {{ entry }}</ion-label>
          </ion-item>
        }
      </ion-list>
    </ion-content>
  </core-split-view>`,
})
export class GalleryEntriesComponent {
  @Input() kind = '';

  @ViewChild(CoreSplitViewComponent) private splitView!: CoreSplitViewComponent;

  /**
   * No row is marked at first, as the entries count from 1.
   */
  protected selected = 0;

  /**
   * Marks the row only once push() has given a true value; otherwise the row chosen before stays
   * marked. Entry 2 of kind 'Person' opens with the name 'About Person 2'.
   */
  protected async open(entry: number): Promise<void> {
    if (await this.splitView.push('GalleryEntryPage', { name: `About ${this.kind} ${entry}` })) {
      this.selected = entry;
    }
  }
}

@Component({
  selector: 'page-gallery-split-tabs',
  imports: [GALLERY_PARTS, GalleryEntriesComponent],
  template: `<ion-header>
      <ion-toolbar core-back-button><ion-title>Lists in tabs</ion-title></ion-toolbar>
    </ion-header>
    <core-tabs>
      <core-tab title="Discussions"
        ><ng-template><gallery-entries kind="Discussion" /></ng-template
      ></core-tab>
      <core-tab title="People"
        ><ng-template><gallery-entries kind="Person" /></ng-template
      ></core-tab>
      <core-tab title="Rules"
        ><ng-template><p class="core-padding">Be kind.</p></ng-template></core-tab
      >
    </core-tabs>`,
})
export class GallerySplitTabsPage {}
