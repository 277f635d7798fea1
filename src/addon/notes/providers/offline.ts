import { Injectable } from '@angular/core';

import { CoreOfflineBaseProvider } from '@providers/offline/offline-base';

import type { AddonNotesNoteRecord, AddonNotesType } from '../server';

/** A new note, or the deletion of one that the site has. */
export interface AddonNotesWork {
  courseid: number;
  /** Whom it is about. */
  userid: number;
  publishstate: AddonNotesType;
  /** As it was typed, or what the deleted note says. */
  text: string;
  /** Of the note to delete. */
  noteid?: number;
}

export type AddonNotesAnswer = { note?: AddonNotesNoteRecord };

/** Keeps notes and deletions on the device until the site has them. */
@Injectable({ providedIn: 'root' })
export class AddonNotesOfflineProvider extends CoreOfflineBaseProvider<AddonNotesWork, number, AddonNotesAnswer> {
  readonly component = 'AddonNotes';

  protected syncIdOf = ({ courseid }: AddonNotesWork): number => courseid;
  protected override keyOf = ({ noteid }: AddonNotesWork): number | undefined => noteid;
}
