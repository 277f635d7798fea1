/*
 * Shows tabs in their variants: hidden, closed, with a badge, with an icon, and one that comes and
 * goes. The tabs wait for a flag that turns true shortly after the page is created. A button in
 * the last tab adds or removes the grades, and the page passes its own entering and leaving on to
 * the tabs.
 */
import { Component, ViewChild } from '@angular/core';

import { CoreTabsComponent } from '@components/tabs/tabs';

import { GALLERY_PARTS } from '../gallery-page';

@Component({
  selector: 'page-gallery-tabs',
  imports: [GALLERY_PARTS],
  template: `<ion-header>
      <ion-toolbar core-back-button><ion-title>Tabs</ion-title></ion-toolbar>
    </ion-header>
    <core-tabs [selectedIndex]="0" [hideUntil]="loaded" (tabChange)="changes = changes + 1">
      <core-tab title="Hidden" [show]="false"><ng-template>Never built</ng-template></core-tab>
      <core-tab title="Contents">
        <ng-template>
          <ion-content>
            <core-refresher (refresh)="refresh($event)" />
            <div class="core-narrow core-padding">
              <p>Refreshed {{ refreshed }} times, changed {{ changes }} times</p>
              <label class="core-label">Note <input class="core-input" name="note" /></label>
              @for (line of lines; track line) {
                <p>Line {{ line }}</p>
              }
            </div>
          </ion-content>
        </ng-template>
      </core-tab>
      <core-tab title="Participants" badge="3">
        <ng-template>
          <div class="core-narrow core-padding">
            <p>Everybody in the course</p>
            @for (line of lines; track line) {
              <p>Participant {{ line }}</p>
            }
          </div>
        </ng-template>
      </core-tab>
      @if (graded) {
        <core-tab title="Grades" icon="stats-chart"
          ><ng-template><p class="core-padding">Your grades</p></ng-template></core-tab
        >
      }
      <core-tab title="Closed" [enabled]="false"><ng-template>Never built</ng-template></core-tab>
      <core-tab title="Competencies and learning plans">
        <ng-template>
          <div class="core-padding">
            <button type="button" class="core-button" (click)="graded = !graded">Switch grades</button>
          </div>
        </ng-template>
      </core-tab>
    </core-tabs>`,
})
export class GalleryTabsPage {
  /**
   * Undefined until the view has been built, hence the optional calls in both hooks.
   */
  @ViewChild(CoreTabsComponent) private tabs?: CoreTabsComponent;

  protected readonly lines = Array.from({ length: 60 }, (_, index) => index + 1);
  protected loaded = false;
  /**
   * The grades stand before other tabs and so move them: counted from 0 with the hidden one, the
   * tab with the button is at 4 without grades and at 5 with them. It is the open tab whenever
   * this happens.
   */
  protected graded = false;
  protected refreshed = 0;
  protected changes = 0;

  constructor() {
    // Keeps hideUntil false for 300 milliseconds, long enough for the waiting state to be seen.
    setTimeout(() => (this.loaded = true), 300);
  }

  /**
   * Ionic calls this hook and the one for leaving on the page that its outlet shows, not on
   * components within it, so the tabs learn of both only from here.
   */
  ionViewDidEnter(): void {
    this.tabs?.viewDidEnter();
  }

  ionViewDidLeave(): void {
    this.tabs?.viewDidLeave();
  }

  /**
   * Waits 300 milliseconds in place of a real request, so the refresher can be seen at work. The
   * count rises before complete(), so the new number is there when the refresher is told to end.
   */
  protected refresh(refresher: { complete(): void }): void {
    setTimeout(() => {
      this.refreshed++;
      refresher.complete();
    }, 300);
  }
}
