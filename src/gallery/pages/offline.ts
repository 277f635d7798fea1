/*
 * Shows stored notes in two ways, below an entry and by themselves, from one items array. On the
 * first visit it fills the queue with examples; later it shows what is there. Changes in the queue
 * raise an event that makes the page read the items again, and both the listener and the block on
 * sending last until the page is destroyed.
 */
import { Component, type OnDestroy, type OnInit, inject } from '@angular/core';

import { CoreEventsProvider } from '@providers/events';
import { CoreFileProvider } from '@providers/file';
import { type CoreOfflineItem, CoreOfflineQueue } from '@providers/offline/queue';
import { CoreSyncProvider } from '@providers/sync';

import { GALLERY_PARTS, GalleryPartComponent } from '../gallery-page';
import { type GalleryNote, GalleryNotesOffline } from '../notes';

/** Notes that wait and notes that the site has refused. */
@Component({
  selector: 'page-gallery-offline',
  imports: [GALLERY_PARTS, GalleryPartComponent],
  template: `<ion-header>
      <ion-toolbar core-back-button><ion-title>Offline work</ion-title></ion-toolbar>
    </ion-header>
    <ion-content>
      <gallery-part name="Below what the screen draws">
        @for (item of items; track item.localId) {
          <article class="core-entry">
            <header>
              <span class="core-avatar" aria-hidden="true">MS</span>
              <div><h3>Mina Sato</h3></div>
            </header>
            <p>{{ item.work.text }}</p>
            <core-offline-item [item]="item" (edit)="change($event)" />
          </article>
        }
      </gallery-part>
      <gallery-part name="By itself">
        @for (item of items; track item.localId) {
          <core-offline-item [item]="item" whole="true" />
        }
      </gallery-part>
    </ion-content>`,
})
export class GalleryOfflinePage implements OnInit, OnDestroy {
  protected items: CoreOfflineItem<GalleryNote>[] = [];

  private readonly blocks = inject(CoreSyncProvider);
  private readonly file = inject(CoreFileProvider);
  private readonly notes = inject(GalleryNotesOffline);
  /**
   * Declared after notes, which load needs. The result is kept so that ngOnDestroy can take the
   * listener off.
   */
  private readonly observer = inject(CoreEventsProvider).on(CoreOfflineQueue.CHANGED, () => void this.load());

  /**
   * Runs before ngOnInit, so the block is in place when the first notes are stored.
   */
  constructor() {
    // What this board has is not sent while the page is open.
    this.blocks.blockOperation(this.notes.component, 'kept');
  }

  async ngOnInit(): Promise<void> {
    // Examples are added to an empty queue only, or each visit would add four more.
    if (!(await this.notes.getItems()).length) {
      const files = [
        await this.file.writeFile('tmp/potato.txt', 'Soft after an hour'),
        await this.file.writeFile('tmp/table.csv', 'time,weight'),
      ];
      await this.notes.keep({ board: 'kept', text: 'Then the size of the molecule matters.' });
      await this.notes.keep({ board: 'kept', text: 'Or its charge?' });
      // A refused save rejects. The catch lets the method go on to the next note and to the load
      // at the end.
      await this.notes
        .save({ board: 'sent', text: 'Our potato went soft! We put it into salt water for an hour.' })
        .catch(() => undefined);
      await this.notes.save({ board: 'sent', text: 'Here are our results!' }, { files }).catch(() => undefined);
    }
    // Needed when notes were there already, as nothing changes then and no event would fill the
    // list.
    await this.load();
  }

  ngOnDestroy(): void {
    this.observer.off();
    // Must name the same component and board as the constructor, or the block there would outlast
    // the page.
    this.blocks.unblockOperation(this.notes.component, 'kept');
  }

  /**
   * A text pattern replaces the first match alone: "Here are our results!" becomes "Here are our
   * results." The localId and files go along so that save is told which item this is and what
   * belongs to it.
   */
  protected async change({ work, localId, files }: CoreOfflineItem<GalleryNote>): Promise<void> {
    await this.notes.save({ ...work, text: work.text.replace('!', '.') }, { localId, files });
  }

  private async load(): Promise<void> {
    this.items = await this.notes.getItems();
  }
}
