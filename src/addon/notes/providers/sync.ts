import { Injectable, inject } from '@angular/core';

import type { CoreSite } from '@classes/site';
import type { CoreOfflineSending } from '@providers/offline/queue';
import { type CoreOfflineDescription, CoreSyncBaseProvider } from '@providers/offline/sync-base';

import type { AddonNotesNoteRecord } from '../server';
import { AddonNotesProvider } from './notes';
import { type AddonNotesAnswer, AddonNotesOfflineProvider, type AddonNotesWork } from './offline';

/** Sends notes and deletions. */
@Injectable({ providedIn: 'root' })
export class AddonNotesSyncProvider extends CoreSyncBaseProvider<AddonNotesWork> {
  override readonly areIndependent = true;
  protected readonly offline = inject(AddonNotesOfflineProvider);
  private readonly notes = inject(AddonNotesProvider);

  async send({ noteid, ...note }: AddonNotesWork, { site, write }: CoreOfflineSending): Promise<void> {
    if (noteid) {
      await write('core_notes_delete_note', { noteid });
      await this.amend(note, site, (known) => without(known, noteid));
    } else {
      const answer = await write('core_notes_create_note', note);
      // The answer may come twice.
      await this.amend(note, site, (known) => [answer.note, ...without(known, answer.note.id)]);
    }
  }

  override async sendChange(
    work: AddonNotesWork,
    { note }: AddonNotesAnswer,
    { site, write }: CoreOfflineSending,
  ): Promise<void> {
    const { text, publishstate } = work;
    const changed = (await write('core_notes_update_note', { noteid: note!.id, publishstate, text })).note;
    // Others may be meant to read it now, so it moves from one list to another.
    await this.amend({ ...work, publishstate: note!.publishstate }, site, (known) => without(known, changed.id));
    await this.amend(work, site, (known) => [changed, ...without(known, changed.id)]);
  }

  override async withdraw(
    work: AddonNotesWork,
    { note }: AddonNotesAnswer,
    { site, write }: CoreOfflineSending,
  ): Promise<void> {
    // What has been deleted on the site stays deleted.
    if (!work.noteid) {
      await write('core_notes_delete_note', { noteid: note!.id });
      await this.amend(work, site, (known) => without(known, note!.id));
    }
  }

  describe({ text, noteid }: AddonNotesWork): CoreOfflineDescription {
    return noteid
      ? { name: this.translate.instant('addon.notes.deletionof', { $a: text.slice(0, 40) }) }
      : { name: this.translate.instant('addon.notes.note'), text };
  }

  /** The lists on the device know it too when the site can't be asked again: that of everybody, and that of the person. */
  private async amend(
    { courseid, publishstate, userid }: Omit<AddonNotesWork, 'text'>,
    site: CoreSite,
    change: (known: AddonNotesNoteRecord[]) => AddonNotesNoteRecord[],
  ): Promise<void> {
    await site.amendWsCache('core_notes_get_notes', { courseid, publishstate }, (answer, request) => {
      if (!request.userid || request.userid === userid) {
        answer.notes = change(answer.notes);
      }
    });
    await this.notes.invalidateNotes(courseid, site.getId());
  }
}

function without(notes: AddonNotesNoteRecord[], noteId: number): AddonNotesNoteRecord[] {
  return notes.filter(({ id }) => id !== noteId);
}
