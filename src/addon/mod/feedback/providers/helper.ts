/*
 * Opens one of the two report pages of a feedback activity, and hands it the module, the course
 * and the chosen group.
 */
import { Injectable } from '@angular/core';

import type { CoreCourseModuleRecord } from '@core/course/server';
import type { CoreNavController } from '@providers/nav/nav-controller';

/** The reports that open from the activity. */
export type AddonModFeedbackFeature = 'NonRespondents' | 'Respondents';

@Injectable({ providedIn: 'root' })
export class AddonModFeedbackHelperProvider {
  async openFeature(
    feature: AddonModFeedbackFeature,
    navCtrl: CoreNavController | undefined,
    module: CoreCourseModuleRecord,
    courseId: number,
    group = 0,
  ): Promise<void> {
    // Without a controller nothing opens, and the promise still resolves. A caller that names no
    // group passes on 0.
    await navCtrl?.push(
      feature === 'Respondents' ? 'AddonModFeedbackRespondentsPage' : 'AddonModFeedbackNonRespondentsPage',
      { module, courseId, group },
    );
  }
}
