/*
 * Puts touch and keyboard behaviour side by side to be tried by hand: holding and tapping, fields
 * that keep the keyboard or grow, a shortened text, and a floating button over the last line. The
 * template does the work, and its handlers write into told and resized, which are shown next to
 * the controls.
 */
import { Component } from '@angular/core';
import { IonFab } from '@ionic/angular/ion-fab';
import { IonFabButton } from '@ionic/angular/ion-fab-button';

import { GALLERY_PARTS, GalleryPartComponent } from '../gallery-page';

@Component({
  selector: 'page-gallery-gestures',
  imports: [GALLERY_PARTS, GalleryPartComponent, IonFab, IonFabButton],
  template: `<ion-header>
      <ion-toolbar core-back-button><ion-title>Gestures</ion-title></ion-toolbar>
    </ion-header>
    <ion-content>
      <gallery-part name="Presses">
        <button type="button" class="core-button" (longPress)="told = 'Held'" (click)="told = 'Tapped'">
          Tap or hold
        </button>
        <div role="presentation" (click)="told = 'Around'">
          <button type="button" class="core-button" (onClick)="told = 'Alone'">Tap inside</button>
        </div>
        <output>{{ told }}</output>
      </gallery-part>
      <gallery-part name="Fields">
        <input class="core-input" aria-label="Word" core-auto-focus="false" core-keep-keyboard="#gallery-add" />
        <button id="gallery-add" type="button" class="core-button">Add word</button>
        <textarea
          class="core-input"
          aria-label="Lines"
          rows="1"
          core-auto-rows
          (onResize)="resized = resized + 1"
        ></textarea>
        <p>Resized {{ resized }} times</p>
      </gallery-part>
      <gallery-part name="Text">
        <core-format-text
          maxHeight="60"
          fullOnClick="true"
          fullTitle="All about cells"
          highlight="membrane"
          filter="false"
          [text]="text"
        />
      </gallery-part>
      <p>The last line</p>
      <ion-fab core-fab slot="fixed" vertical="bottom" horizontal="end">
        <ion-fab-button aria-label="New entry"><core-icon name="add" /></ion-fab-button>
      </ion-fab>
    </ion-content>`,
})
export class GalleryGesturesPage {
  /**
   * Thirty paragraphs, far more than the maxHeight of 60 leaves room for. The word is in bold and
   * has a capital, while highlight asks for "membrane".
   */
  protected readonly text = '<p>A cell has a <b>Membrane</b>.</p>'.repeat(30);
  /**
   * Holds just the latest result. 'Around' means that the click has reached the element around the
   * inner button.
   */
  protected told = 'Nothing yet';
  protected resized = 0;
}
