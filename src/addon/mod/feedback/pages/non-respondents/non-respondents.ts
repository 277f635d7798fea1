import { Component, type OnInit, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreUserComponentsModule } from '.@core/user/components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { type CoreGroupInfoRecord, CoreGroupsProvider } from '@providers/groups';
import { CoreListLoader } from '@providers/loader/list-loader';
import { CoreNavParams } from '@providers/nav/page-view';

import { AddonModFeedbackProvider } from '../../providers/feedback';
import type { AddonModFeedbackNonRespondentRecord } from '../../server';
import type { AddonModFeedbackReportParams } from '../respondents/respondents';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonModFeedbackNonRespondentsPage: AddonModFeedbackReportParams;
  }
}

/** Who has not answered a feedback yet. */
@Component({
  selector: 'page-addon-mod-feedback-nonrespondents',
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
  templateUrl: 'non-respondents.html',
})
export class AddonModFeedbackNonRespondentsPage implements OnInit {
  private readonly params = inject(CoreNavParams<'AddonModFeedbackNonRespondentsPage'>).data;
  readonly moduleId = this.params.module.id;
  groupInfo?: CoreGroupInfoRecord;

  private readonly feedbacks = inject(AddonModFeedbackProvider);
  private readonly groups = inject(CoreGroupsProvider);

  readonly users = new CoreListLoader<
    AddonModFeedbackNonRespondentRecord,
    {
      items: AddonModFeedbackNonRespondentRecord[];
      canLoadMore: boolean;
      total: number;
      groupInfo: CoreGroupInfoRecord;
      groupId: number;
    },
    { groupId: number }
  >({
    choices: { groupId: this.params.group || 0 },
    fetch: async ({ siteId, preSets, unchosen, from, count, choices }) => {
      const groupInfo = await this.groups.getActivityGroupInfo(this.moduleId, siteId, unchosen);
      const groupId = this.groups.validateGroupId(choices.groupId, groupInfo);
      const { users, total } = await this.feedbacks.getNonRespondents(
        this.moduleId,
        groupId,
        from,
        count,
        siteId,
        preSets,
      );

      return { items: users, total, groupInfo, groupId, canLoadMore: from + users.length < total };
    },
    invalidate: (siteId) =>
      Promise.all([
        this.feedbacks.invalidateReports(this.moduleId, siteId),
        this.groups.invalidateActivityGroupInfo(this.moduleId, siteId),
      ]),
    onShown: ({ groupInfo }) => (this.groupInfo = groupInfo),
    id: ({ id }) => id,
    pageSize: AddonModFeedbackProvider.PER_PAGE,
    errorMessage: 'core.course.errorgetmodule',
  });

  ngOnInit(): void {
    void this.users.load();
  }

  protected readonly idOf = ({ id }: AddonModFeedbackNonRespondentRecord): number => id;
}
