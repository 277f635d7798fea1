import { Component, inject } from '@angular/core';
import { FormsModule } from '@angular/forms';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreForm } from '@components/form/core-form';
import { CoreOfflineItemComponent } from '@components/offline-item/offline-item';
import { CoreCourseActivityIndexBaseComponent } from '@core/course/classes/activity-index';
import { CoreCourseComponentsModule } from '.@core/course/components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreLoader } from '@providers/loader/loader';
import { isWaiting } from '@providers/offline/item';
import type { CoreOfflineItem } from '@providers/offline/queue';

import { AddonModSurveyHelperProvider, type AddonModSurveyQuestionRecord } from '../../providers/helper';
import { AddonModSurveyOfflineProvider, type AddonModSurveyWork } from '../../providers/offline';
import { AddonModSurveyProvider } from '../../providers/survey';
import { AddonModSurveySyncProvider } from '../../providers/sync';
import type { AddonModSurveyAnswers, AddonModSurveyRecord } from '../../server';

interface Content {
  survey: AddonModSurveyRecord;
  items: CoreOfflineItem<AddonModSurveyWork>[];
}

/** The questions of a survey, until the user has answered them. */
@Component({
  selector: 'addon-mod-survey-index',
  imports: [
    CoreComponentsModule,
    CoreCourseComponentsModule,
    CoreDirectivesModule,
    CoreOfflineItemComponent,
    CorePipesModule,
    FormsModule,
  ],
  templateUrl: 'index.html',
  styleUrl: 'index.scss',
})
export class AddonModSurveyIndexComponent extends CoreCourseActivityIndexBaseComponent<AddonModSurveyRecord> {
  readonly component = AddonModSurveyProvider.COMPONENT;

  survey?: AddonModSurveyRecord;
  questions: AddonModSurveyQuestionRecord[] = [];
  /** What the site did not take, once there is no form that shows it. */
  refused: CoreOfflineItem<AddonModSurveyWork>[] = [];

  protected override readonly sync = inject(AddonModSurveySyncProvider);
  private readonly helper = inject(AddonModSurveyHelperProvider);
  private readonly offline = inject(AddonModSurveyOfflineProvider);
  private readonly surveys = inject(AddonModSurveyProvider);

  readonly form: CoreForm<AddonModSurveyWork> = new CoreForm<AddonModSurveyWork>({
    offline: this.offline,
    saved: () => this.content.showOwnWork(),
    // Nothing else could be written in another way.
    canStillSave: async () => !!this.form.problem?.fields,
  });

  readonly content = new CoreLoader<Content, unknown, AddonModSurveyRecord>({
    fetch: ({ siteId, preSets }) => this.surveys.getSurvey(this.module.id, siteId, preSets),
    addOwnWork: async (survey, { getItems }) => {
      const items = await getItems(this.offline, this.module.id);

      return { survey: { ...survey, surveydone: survey.surveydone || items.some(({ isTaken }) => isTaken) }, items };
    },
    invalidate: (siteId) => this.surveys.invalidateSurvey(this.module.id, siteId),
    onShown: ({ survey, items }) => {
      this.survey = survey;
      this.refused = items.filter(({ isRefused }) => isRefused && survey.surveydone);
      this.hasOffline = items.some(isWaiting);
      this.questions = this.helper.formatQuestions(survey.questions);
      if (!survey.surveydone && !this.hasOffline) {
        void this.form.begin({ value: { cmid: this.module.id, name: survey.name, answers: {} } });
      } else if (survey.surveydone) {
        // The user may have answered on another device meanwhile.
        this.form.lockOrEnd();
      }
      this.dataRetrieved.emit(survey);
    },
    errorMessage: 'core.course.erroropenmodule',
  });

  /** By the names of the questions. What has no answer is not in it. */
  get answers(): AddonModSurveyAnswers {
    return this.form.value.answers;
  }

  isValidResponse(): boolean {
    return this.questions.every(({ name, required, multiArray }) => multiArray || !required || this.hasAnswer(name));
  }

  async submit(): Promise<void> {
    try {
      await this.domUtils.showConfirm(this.translate.instant('addon.mod_survey.confirmsubmit'));
      await this.form.save();
    } catch (error) {
      this.domUtils.showErrorModal(error);
    }
  }

  protected override getSyncId = (): number => this.module.id;

  private hasAnswer(name: string): boolean {
    return String(this.answers?.[name] ?? '').trim() !== '';
  }
}
