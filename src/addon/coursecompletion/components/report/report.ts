/*
 * Loads one user's completion of a course into a loader and lets the current user end that course.
 * Fetching and invalidating go to the completion provider with the same course and user, so a
 * reload drops the entry that the next fetch reads. The getters derive what is shown from the
 * loaded record, and ending the course merges the site's answer into that record. Loading waits
 * for ngOnInit, because the inputs have no values yet in the constructor.
 */
import { NgTemplateOutlet } from '@angular/common';
import { Component, Input, type OnInit, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreCourseProvider } from '@core/course/providers/course';
import { CoreUserComponentsModule } from '.@core/user/components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreAppProvider } from '@providers/app';
import { CoreLoader } from '@providers/loader/loader';
import { afterSending } from '@providers/offline/after-sending';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { AddonCourseCompletionProvider } from '../../providers/coursecompletion';
import type { AddonCourseCompletionStatusRecord } from '../../server';

/** What a user has reached in a course and what is still missing. */
@Component({
  selector: 'addon-course-completion-report',
  imports: [
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    CoreUserComponentsModule,
    IonContent,
    IonItem,
    IonLabel,
    IonList,
    NgTemplateOutlet,
  ],
  templateUrl: 'report.html',
  styleUrl: 'report.scss',
})
export class AddonCourseCompletionReportComponent implements OnInit {
  @Input({ required: true }) courseId!: number;
  /** The current user when there is none. */
  @Input() userId?: number;

  private readonly app = inject(CoreAppProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly ownId = inject(CoreSitesProvider).getCurrentSiteUserId();
  private readonly provider = inject(AddonCourseCompletionProvider);
  private readonly translate = inject(CoreTranslateProvider);

  /**
   * The callbacks read courseId and userId when they run, so the loader can be built before the
   * inputs are set.
   */
  readonly report = new CoreLoader<AddonCourseCompletionStatusRecord>({
    fetch: ({ siteId, preSets }) => this.provider.getCompletion(this.courseId, this.userId, siteId, preSets),
    invalidate: (siteId) => this.provider.invalidateCompletion(this.courseId, this.userId, siteId),
    // The course lists are about the current user. A participant's status must not get here, or a
    // teacher's own lists would be told that the course is complete.
    onShown: (status) => this.isOwn && void this.provider.noticeCompletion(this.courseId, status, this.report.siteId),
    reloadOn: [CoreCourseProvider.COMPLETION_CHANGED],
    errorMessage: 'addon.coursecompletion.couldnotloadreport',
  });
  protected readonly columns = ['criteriagroup', 'criteria', 'requirement', 'status', 'complete', 'completiondate'];
  /** The site is being told that the user is done. */
  isCompleting = false;

  constructor() {
    afterSending(this.report.siteId, () => this.report.reload(true));
  }

  get completion(): AddonCourseCompletionStatusRecord | undefined {
    return this.report.value;
  }

  get tracked(): boolean {
    return !!this.completion?.tracked;
  }

  get statusText(): string {
    // Needs a loaded record: without one, taking it apart throws. A record without criteria counts
    // as one with an empty list.
    const { completed, completions = [] } = this.completion!;
    // A time of 0 or none means not met. With completed false, the times 0 and 1700000000 give
    // "inprogress", while 0 and 0 give "notyetstarted".
    const hasBegun = completions.some(({ timecompleted }) => timecompleted);

    return `addon.coursecompletion.${completed ? 'completed' : hasBegun ? 'inprogress' : 'notyetstarted'}`;
  }

  get showSelfComplete(): boolean {
    return this.isOwn && !!this.completion?.canselfcomplete;
  }

  private get isOwn(): boolean {
    // A userId of 0 or NaN counts as the current user too, which matches how the provider fills in
    // a missing id.
    return !this.userId || this.userId === this.ownId;
  }

  ngOnInit(): void {
    void this.report.load();
  }

  async completeCourse(): Promise<void> {
    if (this.isCompleting) {
      return;
    }
    // Set before the first await, so the second click of a double click returns above and cannot
    // open another dialog.
    this.isCompleting = true;
    try {
      if (!this.app.isOnline()) {
        // Ends up in the same catch as a refused dialog or a failed request, so the flag is reset
        // on each of these ways out.
        throw this.translate.instant('addon.coursecompletion.completeonline');
      }
      await this.domUtils.showConfirm(
        this.translate.instant('addon.coursecompletion.confirmselfcompletion'),
        undefined,
        this.translate.instant('addon.coursecompletion.completecourse'),
      );
      const status = await this.provider.completeCourse(this.courseId, this.report.siteId);
      // Changes the shown record in place, so the getters see the new completed and
      // canselfcomplete without another fetch.
      this.report.changeAnswer((shown) => Object.assign(shown, status));
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'addon.coursecompletion.couldnotcomplete', true);
    } finally {
      this.isCompleting = false;
    }
  }
}
