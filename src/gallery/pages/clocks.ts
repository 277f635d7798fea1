import { Component } from '@angular/core';

import { GALLERY_PARTS, GalleryPartComponent } from '../gallery-page';

@Component({
  selector: 'page-gallery-clocks',
  imports: [GALLERY_PARTS, GalleryPartComponent],
  template: `<ion-header>
      <ion-toolbar core-back-button><ion-title>Clocks</ion-title></ion-toolbar>
    </ion-header>
    <ion-content>
      <gallery-part name="Time left">
        <core-timer [endTime]="now + 3725" timerText="Time left:" align="center" />
        <core-timer [endTime]="now + 80" timerText="Time left:" timeLeftClass="gallery-timer-" />
        <core-timer [endTime]="now + 4" timerText="Time left:" align="right" (finished)="finished = finished + 1" />
        <p>Finished {{ finished }} times</p>
      </gallery-part>
      <gallery-part name="Time passed">
        <core-chrono [running]="running" [endTime]="3000" [reset]="reset" (onEnd)="ended = ended + 1" />
        <p>Ended {{ ended }} times</p>
        <button type="button" class="core-button" (click)="running = !running; reset = false">Run or hold</button>
        <button type="button" class="core-button" (click)="running = false; reset = true">Back to zero</button>
      </gallery-part>
    </ion-content>`,
})
export class GalleryClocksPage {
  protected readonly now = Math.round(Date.now() / 1000);
  protected finished = 0;
  protected ended = 0;
  protected running = false;
  protected reset = false;
}
