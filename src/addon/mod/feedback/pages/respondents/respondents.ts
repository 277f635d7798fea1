import { Component, type OnInit, ViewChild, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreSplitViewComponent } from '@components/split-view/split-view';
import type { CoreCourseModuleRecord } from '@core/course/server';
import { CoreUserComponentsModule } from '.@core/user/components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreGroupsProvider } from '@providers/groups';
import { CoreListLoader } from '@providers/loader/list-loader';
import { CoreLoader } from '@providers/loader/loader';
import { CoreNavParams } from '@providers/nav/page-view';

import { AddonModFeedbackProvider } from '../../providers/feedback';
import type { AddonModFeedbackAttemptRecord } from '../../server';

/** Of both reports. */
export interface AddonModFeedbackReportParams {
  module: CoreCourseModuleRecord;
  courseId: number;
  group?: number;
}

declare module '@classes/pages' {
  interface CorePageParams {
    AddonModFeedbackRespondentsPage: AddonModFeedbackReportParams;
  }
}

/** Who has answered a feedback, with the answers beside them. */
@Component({
  selector: 'page-addon-mod-feedback-respondents',
  imports: [
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    CoreUserComponentsModule,
    IonContent,
    IonHeader,
    IonItem,
    IonLabel,
    IonList,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'respondents.html',
})
export class AddonModFeedbackRespondentsPage implements OnInit {
  @ViewChild(CoreSplitViewComponent) private splitviewCtrl!: CoreSplitViewComponent;

  private readonly params = inject(CoreNavParams<'AddonModFeedbackRespondentsPage'>).data;
  readonly moduleId = this.params.module.id;
  readonly feedbackId = this.params.module.instance;
  readonly courseId = this.params.courseId;
  selectedGroup = this.params.group || 0;
  /** Of the response that was opened last. */
  attemptId?: number;

  private readonly feedbacks = inject(AddonModFeedbackProvider);
  private readonly groups = inject(CoreGroupsProvider);

  readonly groupInfo = new CoreLoader({
    fetch: ({ siteId, preSets }) => this.groups.getActivityGroupInfo(this.moduleId, siteId, preSets),
    invalidate: (siteId) => this.groups.invalidateActivityGroupInfo(this.moduleId, siteId),
    onShown: (groupInfo) => {
      // The teacher may be in another group by now.
      const groupId = this.groups.validateGroupId(this.selectedGroup, groupInfo);
      if (groupId !== this.selectedGroup) {
        this.loadAttempts(groupId);
      }
    },
    errorMessage: 'core.course.errorgetmodule',
  });
  readonly responses = this.listOf(false);
  readonly anonResponses = this.listOf(true);

  ngOnInit(): void {
    void this.groupInfo.load();
    void this.responses.load();
    void this.anonResponses.load();
  }

  loadAttempts(groupId: number): void {
    this.selectedGroup = groupId;
    void this.responses.choose({ groupId });
    void this.anonResponses.choose({ groupId });
  }

  async refresh(done: { complete(): unknown }): Promise<void> {
    await this.groupInfo.refresh();
    await Promise.all([this.responses.refresh(), this.anonResponses.refresh()]);
    done.complete();
  }

  async gotoAttempt(attempt: AddonModFeedbackAttemptRecord): Promise<void> {
    const { feedbackId, moduleId, courseId } = this;
    if (await this.splitviewCtrl.push('AddonModFeedbackAttemptPage', { attempt, feedbackId, moduleId, courseId })) {
      this.attemptId = attempt.id;
    }
  }

  protected readonly idOf = ({ id }: AddonModFeedbackAttemptRecord): number => id;

  private listOf(anonymous: boolean) {
    return new CoreListLoader<
      AddonModFeedbackAttemptRecord,
      { items: AddonModFeedbackAttemptRecord[]; canLoadMore: boolean; total: number },
      { groupId: number }
    >({
      choices: { groupId: this.selectedGroup },
      fetch: async ({ siteId, preSets, from, count, choices }) => {
        const { attempts, total } = await this.feedbacks.getResponses(
          this.moduleId,
          choices.groupId,
          anonymous,
          from,
          count,
          siteId,
          preSets,
        );

        return { items: attempts, total, canLoadMore: from + attempts.length < total };
      },
      invalidate: (siteId) => this.feedbacks.invalidateReports(this.moduleId, siteId),
      id: ({ id }) => id,
      pageSize: AddonModFeedbackProvider.PER_PAGE,
      errorMessage: 'core.course.errorgetmodule',
    });
  }
}
