import { Component, ElementRef, inject } from '@angular/core';

import { CoreAnnouncer } from '@providers/nav/announcer';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { GALLERY_PARTS, GalleryPartComponent } from '../gallery-page';

@Component({
  selector: 'page-gallery-changes',
  imports: [GALLERY_PARTS, GalleryPartComponent],
  template: `<ion-header>
      <ion-toolbar core-back-button><ion-title>Changes in place</ion-title></ion-toolbar>
    </ion-header>
    <ion-content>
      <gallery-part name="Rows">
        @for (row of rows; track row) {
          <article class="core-entry" [attr.aria-label]="row">
            {{ row }}
            <button type="button" class="core-text-button" (click)="remove(row)">Delete {{ row }}</button>
          </article>
        }
      </gallery-part>
      <gallery-part name="Steps">
        <h3 class="gallery-step">Page {{ step }}</h3>
        @for (page of [step]; track page) {
          <button type="button" class="core-button" (click)="goOn()">Leave page {{ page }}</button>
        }
        <button type="button" class="core-button" [disabled]="isSending" (click)="send()">Send</button>
      </gallery-part>
      <gallery-part name="Waiting">
        @if (hasDraft) {
          <button type="button" class="core-button" (click)="discard()">Discard</button>
        }
        <p>The draft was here</p>
      </gallery-part>
    </ion-content>`,
})
export class GalleryChangesPage {
  protected rows = ['Amsel', 'Drossel', 'Fink'];
  protected step = 1;
  protected isSending = false;
  protected hasDraft = true;

  private readonly announcer = inject(CoreAnnouncer);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  protected remove(row: string): void {
    this.rows = this.rows.filter((other) => other !== row);
    this.announcer.say(`${row} is gone`);
  }

  protected goOn(): void {
    this.step++;
    void this.announcer.moveFocusTo(() => this.element.querySelector<HTMLElement>('.gallery-step'));
  }

  protected send(): void {
    this.isSending = true;
    setTimeout(() => (this.isSending = false), 300);
  }

  /** The button goes when the waiting dialog has taken its focus, but doesn't have it yet. */
  protected async discard(): Promise<void> {
    const loading = this.domUtils.showModalLoading();
    await new Promise((resolve) =>
      addEventListener('ionLoadingWillPresent', () => setTimeout(resolve, 50), { once: true }),
    );
    this.hasDraft = false;
    loading.dismiss();
  }
}
