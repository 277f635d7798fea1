import { Component, inject } from '@angular/core';

import { CoreSplitViewComponent } from '@components/split-view/split-view';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavParams } from '@providers/nav/page-view';

import { GALLERY_PARTS } from '../gallery-page';

@Component({
  selector: 'page-gallery-entry',
  imports: [GALLERY_PARTS],
  template: `<ion-header>
      <ion-toolbar core-back-button
        ><ion-title>{{ name }}</ion-title></ion-toolbar
      >
    </ion-header>
    <ion-content>
      <div class="core-narrow core-padding core-form">
        <label class="core-label">Reply <input class="core-input" name="reply" /></label>
        <button type="button" class="core-button" (click)="more()">Open a page over everything</button>
        <button type="button" class="core-button" (click)="done()">Done</button>
      </div>
    </ion-content>`,
})
export class GalleryEntryPage {
  protected readonly name = inject(CoreNavParams).get<string>('name');
  private readonly nav = inject(CoreNavController);
  private readonly splitView = inject(CoreSplitViewComponent, { optional: true });

  protected more(): void {
    void (this.splitView?.getMasterNav() ?? this.nav).push('GalleryEntryPage', { name: `More of ${this.name}` });
  }

  /** A form closes itself unless it stands beside its list. */
  protected done(): void {
    if (!this.splitView?.isOn()) {
      void this.nav.pop();
    }
  }
}
