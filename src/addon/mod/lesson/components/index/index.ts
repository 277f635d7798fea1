import { NgTemplateOutlet } from '@angular/common';
import { Component, inject } from '@angular/core';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreOfflineItemComponent } from '@components/offline-item/offline-item';
import { CoreCourseActivityIndexBaseComponent } from '@core/course/classes/activity-index';
import { CoreCourseLateTap } from '@core/course/classes/late-tap';
import { CoreCourseComponentsModule } from '.@core/course/components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreLoader } from '@providers/loader/loader';
import type { CoreOfflineItem } from '@providers/offline/queue';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

import { AddonModLessonHelperProvider, type AddonModLessonState } from '../../providers/helper';
import { AddonModLessonProvider } from '../../providers/lesson';
import { AddonModLessonMemoryProvider } from '../../providers/memory';
import { AddonModLessonOfflineProvider } from '../../providers/offline';
import { AddonModLessonSyncProvider } from '../../providers/sync';
import type { AddonModLessonAccess, AddonModLessonRecord } from '../../server';
import { AddonModLessonReportsComponent } from '../reports/reports';

interface Content extends AddonModLessonState {
  access: AddonModLessonAccess;
  /** What the site did not take. */
  refused: CoreOfflineItem[];
}

/** Where a lesson is begun, continued or looked at again, with the reports for those who may see them. */
@Component({
  selector: 'addon-mod-lesson-index',
  imports: [
    AddonModLessonReportsComponent,
    CoreComponentsModule,
    CoreCourseComponentsModule,
    CoreDirectivesModule,
    CoreOfflineItemComponent,
    CorePipesModule,
    NgTemplateOutlet,
  ],
  templateUrl: 'index.html',
})
export class AddonModLessonIndexComponent extends CoreCourseActivityIndexBaseComponent<AddonModLessonRecord> {
  readonly component = AddonModLessonProvider.COMPONENT;

  /** The password is being checked. */
  showSpinner = false;
  passwordProblem = '';
  readonly lateTap = new CoreCourseLateTap();

  protected override readonly sync = inject(AddonModLessonSyncProvider);
  private readonly helper = inject(AddonModLessonHelperProvider);
  private readonly lessons = inject(AddonModLessonProvider);
  private readonly memory = inject(AddonModLessonMemoryProvider);
  private readonly offline = inject(AddonModLessonOfflineProvider);
  private readonly time = inject(CoreTimeUtilsProvider);

  readonly content = new CoreLoader<Content, unknown, AddonModLessonAccess>({
    fetch: ({ siteId, preSets }) => this.lessons.getAccess(this.module.instance, siteId, preSets),
    addOwnWork: async (access, { siteId, getItems }) => {
      const id = this.module.instance;
      const [items, memory] = await Promise.all([getItems(this.offline, id), this.memory.get(id, siteId)]);

      return {
        access,
        refused: items.filter(({ isRefused }) => isRefused),
        ...this.helper.getState(access, items, memory, this.time.timestamp()),
      };
    },
    invalidate: (siteId) => this.lessons.invalidateLesson(this.module.instance, siteId),
    onShown: (shown) => {
      const { lesson } = shown.access;
      this.description = lesson.intro || this.description;
      this.dataRetrieved.emit(lesson);
      this.lateTap.update(!!shown.finishedOffline || (shown.leftDuringTimed && !!shown.open));
      void this.offline.finishLate(lesson, shown, this.siteId);
    },
    // When it opens and closes, and when the time of an attempt is up.
    changesAt: ({ access: { lesson }, open }) => [lesson.available, lesson.deadline, open?.endtime],
    reloadOnReturn: true,
    errorMessage: 'core.course.erroropenmodule',
  });

  get lesson(): AddonModLessonRecord | undefined {
    return this.content.value?.access.lesson;
  }

  get timeLimit(): string {
    return this.time.formatTime(this.lesson?.timelimit ?? 0);
  }

  /** @param isContinued Goes on where the user was. */
  start(isContinued: boolean): void {
    this.play({ isContinued: isContinued || this.lateTap.isPossible });
  }

  /** Shows again what was answered in an attempt that was sent later. */
  review(): void {
    this.play({ reviewId: this.content.value!.retakeToReview!.id });
  }

  override async prefetch(done?: unknown): Promise<void> {
    await super.prefetch(done);
    if (this.content.value?.access.askpassword) {
      // The download may have asked for the password.
      await this.content.reload(true);
    }
  }

  async submitPassword(event: Event, input: HTMLInputElement): Promise<void> {
    event.preventDefault();
    event.stopPropagation();
    this.showSpinner = true;
    this.passwordProblem = '';
    try {
      if (await this.lessons.enter(this.module.instance, input.value, this.siteId)) {
        await this.content.reload(true);
      } else {
        this.passwordProblem = 'addon.mod_lesson.wrongpassword';
        input.select();
      }
    } catch (error) {
      this.domUtils.showErrorModal(error);
    } finally {
      this.showSpinner = false;
    }
  }

  private play(how: { isContinued?: boolean; reviewId?: string }): void {
    void this.navCtrl?.push('AddonModLessonPlayerPage', {
      courseId: this.courseId,
      lessonId: this.module.instance,
      ...how,
    });
  }
}
