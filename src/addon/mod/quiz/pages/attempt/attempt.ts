import { Component, type OnInit, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreSitesProvider } from '@providers/sites';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import {
  AddonModQuizHelperProvider,
  type AddonModQuizQuizRecord,
  type AddonModQuizShownAttempt,
} from '../../providers/helper';
import { AddonModQuizOfflineProvider } from '../../providers/offline';
import { AddonModQuizProvider } from '../../providers/quiz';

export interface AddonModQuizAttemptPageParams {
  courseId: number;
  quizId: number;
  attemptId: number;
}

declare module '@classes/pages' {
  interface CorePageParams {
    AddonModQuizAttemptPage: AddonModQuizAttemptPageParams;
  }
}

/** What became of one attempt, and the way to its review. */
@Component({
  selector: 'page-addon-mod-quiz-attempt',
  imports: [CoreComponentsModule, CoreDirectivesModule, CorePipesModule, IonContent, IonHeader, IonTitle, IonToolbar],
  templateUrl: 'attempt.html',
})
export class AddonModQuizAttemptPage implements OnInit {
  private readonly params = inject(CoreNavParams<'AddonModQuizAttemptPage'>).data;

  readonly courseId = this.params.courseId;
  readonly quizId = this.params.quizId;
  readonly attemptId = this.params.attemptId;
  readonly component = AddonModQuizProvider.COMPONENT;
  componentId?: number;
  quiz?: AddonModQuizQuizRecord;
  attempt?: AddonModQuizShownAttempt;
  loaded = false;

  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly helper = inject(AddonModQuizHelperProvider);
  private readonly nav = inject(CoreNavController);
  private readonly offline = inject(AddonModQuizOfflineProvider);
  private readonly quizProvider = inject(AddonModQuizProvider);
  private readonly siteId = inject(CoreSitesProvider).getCurrentSiteId();

  async ngOnInit(): Promise<void> {
    await this.fetchQuizData();
    this.loaded = true;
  }

  async doRefresh(refresher: { complete(): void }): Promise<void> {
    await this.refreshData();
    refresher.complete();
  }

  openReview(): void {
    const { courseId, quizId, attemptId } = this;
    void this.nav.push('AddonModQuizReviewPage', { courseId, quizId, attemptId });
  }

  async fetchQuizData(): Promise<void> {
    const { courseId, quizId, attemptId, siteId } = this;
    try {
      const [record, options, attempts, item] = await Promise.all([
        this.quizProvider.getQuizById(courseId, quizId, siteId),
        this.quizProvider.getCombinedReviewOptions(quizId, siteId),
        this.quizProvider.getUserAttempts(quizId, siteId),
        this.offline.getItem(quizId, attemptId, siteId),
      ]);
      const attempt = attempts.find(({ id }) => id === attemptId);
      this.quiz = this.helper.describeQuiz(record, options);
      this.componentId = record.coursemodule;
      this.attempt = attempt && this.helper.describeAttempt(this.quiz, attempt, item?.work);
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'addon.mod_quiz.errorgetattempt', true);
    }
  }

  async refreshData(): Promise<void> {
    await Promise.all([
      this.quizProvider.invalidateQuizData(this.courseId, this.siteId),
      this.quizProvider.invalidateUserData(this.quizId, this.siteId),
    ]).catch(() => undefined);
    await this.fetchQuizData();
  }
}
