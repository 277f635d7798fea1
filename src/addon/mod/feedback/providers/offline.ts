import { Injectable } from '@angular/core';

import { CoreOfflineBaseProvider } from '@providers/offline/offline-base';

import type { AddonModFeedbackAnswers } from '../classes/way';
import { AddonModFeedbackProvider } from './feedback';

/** A response as it is by now. */
export interface AddonModFeedbackWork {
  cmid: number;
  /** Of the feedback. */
  name: string;
  /** How many responses the user had given before this one. */
  attempt: number;
  answers: AddonModFeedbackAnswers;
  /** Where the user goes on. */
  page: number;
  finish: boolean;
  captcha: string;
}

@Injectable({ providedIn: 'root' })
export class AddonModFeedbackOfflineProvider extends CoreOfflineBaseProvider<
  AddonModFeedbackWork,
  number,
  { completed: boolean }
> {
  readonly component = AddonModFeedbackProvider.COMPONENT;
  protected syncIdOf = ({ cmid }: AddonModFeedbackWork): number => cmid;
  // Each holds all pages that were answered before, so the last one counts.
  protected override keyOf = ({ cmid, attempt }: AddonModFeedbackWork): string => `${cmid} ${attempt}`;
}
