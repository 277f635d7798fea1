import { Injectable, inject } from '@angular/core';

import { CoreOfflineBaseProvider } from '@providers/offline/offline-base';
import type { CoreOfflineSending } from '@providers/offline/queue';
import { type CoreOfflineDescription, CoreSyncBaseProvider } from '@providers/offline/sync-base';

/** A note on one of the gallery's boards, which take no exclamation marks. */
export interface GalleryNote {
  board: 'kept' | 'sent';
  text: string;
}

declare module '@classes/server' {
  interface ServerFunctions {
    gallery_add_note: { params: { text: string }; answer: null };
  }
}

@Injectable({ providedIn: 'root' })
export class GalleryNotesOffline extends CoreOfflineBaseProvider<GalleryNote, string> {
  readonly component = 'GalleryNotes';

  protected syncIdOf({ board }: GalleryNote): string {
    return board;
  }
}

@Injectable({ providedIn: 'root' })
export class GalleryNotesSync extends CoreSyncBaseProvider<GalleryNote, string> {
  protected readonly offline = inject(GalleryNotesOffline);

  send({ text }: GalleryNote, { write }: CoreOfflineSending): Promise<unknown> {
    return write('gallery_add_note', { text });
  }

  describe({ text }: GalleryNote): CoreOfflineDescription {
    return { name: 'Why does salt draw water out?', text };
  }
}
