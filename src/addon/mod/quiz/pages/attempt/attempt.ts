import { Component, type OnInit, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { type CoreLoad, CoreLoader } from '@providers/loader/loader';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavParams } from '@providers/nav/page-view';

import {
  AddonModQuizHelperProvider,
  type AddonModQuizQuizRecord,
  type AddonModQuizShownAttempt,
} from '../../providers/helper';
import { AddonModQuizOfflineProvider } from '../../providers/offline';
import { AddonModQuizProvider } from '../../providers/quiz';
import type { AddonModQuizAttemptRecord } from '../../server';

interface Answer {
  quiz: AddonModQuizQuizRecord;
  attempt?: AddonModQuizAttemptRecord;
}

interface Content extends Answer {
  attempt?: AddonModQuizShownAttempt;
}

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

  private readonly helper = inject(AddonModQuizHelperProvider);
  private readonly nav = inject(CoreNavController);
  private readonly offline = inject(AddonModQuizOfflineProvider);
  private readonly quizProvider = inject(AddonModQuizProvider);

  readonly content = new CoreLoader<Content, unknown, Answer>({
    fetch: (load) => this.read(load),
    addOwnWork: async ({ quiz, attempt }, { getItems }) => {
      const items = await getItems(this.offline, this.quizId);
      const item = items.findLast(({ work }) => work.attemptid === this.attemptId);

      return { quiz, attempt: attempt && this.helper.describeAttempt(quiz, attempt, item) };
    },
    invalidate: (siteId) =>
      Promise.all([
        this.quizProvider.invalidateQuizData(this.courseId, siteId),
        this.quizProvider.invalidateUserData(this.quizId, siteId),
      ]),
    isEmpty: ({ attempt }) => !attempt,
    reloadOn: [AddonModQuizProvider.ATTEMPT_FINISHED_EVENT],
    // Some quizzes show what was right only once they are closed.
    changesAt: ({ quiz: { timeclose } }) => [timeclose],
    errorMessage: 'addon.mod_quiz.errorgetattempt',
  });

  get quiz(): AddonModQuizQuizRecord | undefined {
    return this.content.value?.quiz;
  }

  get attempt(): AddonModQuizShownAttempt | undefined {
    return this.content.value?.attempt;
  }

  ngOnInit(): void {
    void this.content.load();
  }

  openReview(): void {
    const { courseId, quizId, attemptId } = this;
    void this.nav.push('AddonModQuizReviewPage', { courseId, quizId, attemptId });
  }

  private async read({ siteId, preSets }: CoreLoad): Promise<Answer> {
    const { courseId, quizId, attemptId } = this;
    const [record, options, attempts] = await Promise.all([
      this.quizProvider.getQuizById(courseId, quizId, siteId, preSets),
      this.quizProvider.getCombinedReviewOptions(quizId, siteId, preSets),
      this.quizProvider.getUserAttempts(quizId, siteId, preSets),
    ]);
    const quiz = this.helper.describeQuiz(record, options);

    return { quiz, attempt: attempts.find(({ id }) => id === attemptId) };
  }
}
