/*
 * Loads the attempts of one user in one lesson, together with the report of the attempt that is
 * selected. Course, lesson and user are fixed once from the route parameters, while the selected
 * attempt lives in the loader `content`, through which start, refresh and a new choice all go. Its
 * fetch reads the lesson and the list of attempts first, because the default selection comes from
 * that list, and then the one report. Lesson, student and report leave it as one object, so they
 * belong to the same run.
 */
import { Component, type OnInit, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { IonSelect } from '@ionic/angular/ion-select';
import { IonSelectOption } from '@ionic/angular/ion-select-option';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreUserComponentsModule } from '.@core/user/components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreLoader } from '@providers/loader/loader';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreSitesProvider } from '@providers/sites';

import { AddonModLessonAnswerPageComponent } from '../../components/answer-page/answer-page';
import {
  AddonModLessonHelperProvider,
  type AddonModLessonReportStudent,
  type AddonModLessonRetakeReport,
} from '../../providers/helper';
import { AddonModLessonProvider } from '../../providers/lesson';
import type { AddonModLessonRecord } from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonModLessonUserRetakePage: {
      courseId: number;
      lessonId: number;
      /** The user of the account unless it is given. */
      userId?: number;
      /** The number of the attempt to show first. */
      retake?: number;
    };
  }
}

interface Content {
  lesson: AddonModLessonRecord;
  student: AddonModLessonReportStudent;
  /** Number of the attempt; 0 for none. */
  selectedRetake: number;
  /**
   * Missing exactly when selectedRetake is 0, so a view has to cope with a student but no report.
   */
  retake?: AddonModLessonRetakeReport;
}

/** The attempts of one user, page by page. */
@Component({
  selector: 'page-addon-mod-lesson-user-retake',
  imports: [
    AddonModLessonAnswerPageComponent,
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    CoreUserComponentsModule,
    IonContent,
    IonHeader,
    IonItem,
    IonLabel,
    IonList,
    IonSelect,
    IonSelectOption,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'user-retake.html',
  styleUrl: '../../lesson.scss',
})
export class AddonModLessonUserRetakePage implements OnInit {
  /**
   * Stays the first field: initialisers run from top to bottom, and the ids below read from it.
   */
  private readonly params = inject(CoreNavParams<'AddonModLessonUserRetakePage'>).data;
  readonly component = AddonModLessonProvider.COMPONENT;
  readonly courseId = this.params.courseId;
  readonly lessonId = this.params.lessonId;
  /**
   * With `||` an id of 0 counts as not given too, and the current user of the site is taken.
   */
  readonly userId = this.params.userId || inject(CoreSitesProvider).getCurrentSiteUserId();

  private readonly helper = inject(AddonModLessonHelperProvider);
  private readonly lessons = inject(AddonModLessonProvider);

  readonly content = new CoreLoader<Content, { retake?: number }>({
    choices: { retake: this.params.retake },
    fetch: async ({ siteId, preSets, unchosen, choices }) => {
      const { lessonId, userId } = this;
      // Neither call depends on the selected attempt, so both run side by side and get `unchosen`,
      // while the report below gets `preSets`. If either fails, the whole fetch fails.
      const [{ lesson }, { student, retakes }] = await Promise.all([
        this.lessons.getAccess(lessonId, siteId, unchosen),
        this.lessons.getUserRetakes(lessonId, userId, siteId, unchosen),
      ]);
      // The last one, unless somebody wants another.
      const selectedRetake = choices.retake ?? retakes.at(-1)?.number ?? 0;

      // With attempts 1 and 2 and no choice, selectedRetake is 2 and its report is fetched. With
      // no attempts it is 0, and no report is asked for.
      return {
        lesson,
        student: this.helper.getStudent(student, retakes),
        selectedRetake,
        retake: selectedRetake
          ? this.helper.getRetakeReport(
              await this.lessons.getUserRetake(lessonId, userId, selectedRetake, siteId, preSets),
            )
          : undefined,
      };
    },
    invalidate: (siteId) => this.lessons.invalidateUser(this.lessonId, this.userId, siteId),
    errorMessage: 'addon.mod_lesson.errorattempt',
  });

  ngOnInit(): void {
    void this.content.load();
  }

  /** The attempt on the screen stays there, also when its user has begun another one meanwhile. */
  doRefresh(refresher?: { complete(): unknown }): void {
    // The number on the screen becomes an explicit choice, so a newer attempt can't replace it. A
    // 0 turns into undefined, because `??` in fetch would keep the 0 and hide a first attempt made
    // since.
    this.content.choices = { retake: this.content.value?.selectedRetake || undefined };
    void this.content.refresh(refresher);
  }

  changeRetake(retake: number): void {
    void this.content.choose({ retake });
  }
}
