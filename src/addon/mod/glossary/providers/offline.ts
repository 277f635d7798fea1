import { Injectable } from '@angular/core';

import type { CoreOfflineItem } from '@providers/offline/item';
import { CoreOfflineBaseProvider } from '@providers/offline/offline-base';

import { AddonModGlossaryProvider } from './glossary';

/** An entry that somebody writes. */
export interface AddonModGlossaryWork {
  glossaryid: number;
  cmid: number;
  concept: string;
  definition: string;
  categories: number[];
  /** One in each line. */
  aliases: string;
  /** The glossary has links at all; the others count only with the first. */
  haslinks: boolean;
  usedynalink: boolean;
  casesensitive: boolean;
  fullmatch: boolean;
}

export type AddonModGlossaryOfflineEntryRecord = CoreOfflineItem<AddonModGlossaryWork>;

@Injectable({ providedIn: 'root' })
export class AddonModGlossaryOfflineProvider extends CoreOfflineBaseProvider<
  AddonModGlossaryWork,
  number,
  { entryid: number }
> {
  readonly component = AddonModGlossaryProvider.COMPONENT;
  protected syncIdOf = ({ glossaryid }: AddonModGlossaryWork): number => glossaryid;
}
