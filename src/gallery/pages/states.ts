/*
 * Lays out shared parts of the interface in their different states, nearly all with fixed values.
 * Only two fields change, both by buttons. One switch serves two places: it ends the loading state
 * and adds the last row of the list, so the same button also plays the animations for entering and
 * leaving. Both charts read the same numbers and change together.
 */
import { Component } from '@angular/core';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';

import { GALLERY_PARTS, GalleryPartComponent } from '../gallery-page';

/**
 * Plain attributes such as height="260" and inline="true" reach the parts as strings, and
 * fixed-width as an attribute without a value, while bracketed ones such as [progress]="64.4"
 * arrive as numbers. A part that is used here has to take the form in which it is given.
 */
@Component({
  selector: 'page-gallery-states',
  imports: [GALLERY_PARTS, GalleryPartComponent, IonItem, IonLabel, IonList],
  template: `<ion-header>
      <ion-toolbar core-back-button><ion-title>States</ion-title></ion-toolbar>
    </ion-header>
    <ion-content>
      <gallery-part name="Progress">
        <core-progress-bar [progress]="0" />
        <core-progress-bar [progress]="64.4" />
        <core-progress-bar [progress]="100" text="3 of 3 competencies" />
      </gallery-part>
      <gallery-part name="Loading">
        <core-loading [hideUntil]="loaded" message="Reading the course"><p>The course is here</p></core-loading>
        <button type="button" class="core-button" (click)="loaded = !loaded">Switch loading</button>
      </gallery-part>
      <gallery-part name="Chart">
        <core-chart type="pie" [labels]="labels" [data]="data" height="260" />
        <button type="button" class="core-button" (click)="data = [1, 1, 8]">Other numbers</button>
      </gallery-part>
      <gallery-part name="Chart of columns">
        <core-chart type="bar" [labels]="labels" [data]="data" height="260" />
      </gallery-part>
      <gallery-part name="Nothing here">
        <core-empty-box icon="newspaper" message="There is no news yet." inline="true" />
        <core-empty-box image="assets/img/logo.svg" message="With a picture" inline="true" />
        <core-empty-box message="Only words"
          ><button type="button" class="core-text-button">Do something</button></core-empty-box
        >
      </gallery-part>
      <gallery-part name="Notices">
        <div class="core-info-card"><core-icon name="information-circle" />You can come back to this later.</div>
        <div class="core-warning-card"><core-icon name="warning" />You have one attempt left.</div>
      </gallery-part>
      <ion-list>
        <ion-item class="core-nav-item-selected"><ion-label>Chosen</ion-label></ion-item>
        <ion-item class="core-danger-item"><ion-label>Wrong</ion-label></ion-item>
        <ion-item class="core-warning-item"><ion-label>Nearly right</ion-label></ion-item>
        <ion-item class="item-dimmed"><ion-label>Not open yet</ion-label></ion-item>
        @if (loaded) {
          <ion-item animate.enter="core-enter-right" animate.leave="core-leave-right"
            ><ion-label>New</ion-label></ion-item
          >
        }
      </ion-list>
      <gallery-part name="Icons">
        <core-icon name="fa-star" color="warning" label="Starred" />
        <core-icon name="trash" slash="true" />
        <core-icon name="fa-caret-down" fixed-width />
        <core-icon name="arrow-dropleft" />
        <core-show-password name="secret"
          ><input class="core-input" type="password" name="secret" aria-label="Password"
        /></core-show-password>
      </gallery-part>
    </ion-content>`,
})
export class GalleryStatesPage {
  /**
   * Belongs to the numbers in data by position, so both lists need the same length. The second
   * label carries tags to show what a chart does with markup in a label.
   */
  protected readonly labels = ['Osmosis', '<b>Diffusion</b>', 'Active transport'];
  /**
   * Adds up to 22, so the first slice of the pie takes a little over half. The button puts in a
   * new array instead of changing this one, which lets the bindings notice it; of its sum of 10
   * the last slice takes four fifths.
   */
  protected data = [12, 7, 3];
  /**
   * Starts as false, so the page opens in the loading state and without the row 'New'. The button
   * turns it both ways, so the loading state can be brought back.
   */
  protected loaded = false;
}
