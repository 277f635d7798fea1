import { Injectable } from '@angular/core';

import { CoreOfflineBaseProvider } from '@providers/offline/offline-base';

import type { AddonModSurveyAnswers } from '../server';
import { AddonModSurveyProvider } from './survey';

export interface AddonModSurveyWork {
  cmid: number;
  /** Of the survey. */
  name: string;
  answers: AddonModSurveyAnswers;
}

@Injectable({ providedIn: 'root' })
export class AddonModSurveyOfflineProvider extends CoreOfflineBaseProvider<AddonModSurveyWork> {
  readonly component = AddonModSurveyProvider.COMPONENT;
  protected syncIdOf = ({ cmid }: AddonModSurveyWork): number => cmid;
  protected override keyOf = ({ cmid }: AddonModSurveyWork): number => cmid;
}
