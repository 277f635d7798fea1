import { Injectable } from '@angular/core';

import { CoreOfflineBaseProvider } from '@providers/offline/offline-base';

import type { AddonModChoiceRecord } from '../server';
import { AddonModChoiceProvider } from './choice';

export interface AddonModChoiceAnswer {
  cmid: number;
  /** None when the user takes the answer back. */
  options: number[];
  /** What the options say, for whoever reads what has not been sent. */
  texts: string[];
  /** Of the activity. */
  name: string;
}

@Injectable({ providedIn: 'root' })
export class AddonModChoiceOfflineProvider extends CoreOfflineBaseProvider<
  AddonModChoiceAnswer,
  number,
  AddonModChoiceRecord
> {
  readonly component = AddonModChoiceProvider.COMPONENT;
  protected syncIdOf = ({ cmid }: AddonModChoiceAnswer): number => cmid;
  // Only the last answer counts.
  protected override keyOf = ({ cmid }: AddonModChoiceAnswer): number => cmid;
}
