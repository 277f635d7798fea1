import { NgTemplateOutlet } from '@angular/common';
import { Component, Input, type OnDestroy, ViewChild, inject } from '@angular/core';
import { IonList } from '@ionic/angular/ion-list';

import { isRefusal } from '@classes/errors';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreTabsComponent } from '@components/tabs/tabs';
import { CoreCourseActivityIndexBaseComponent } from '@core/course/classes/activity-index';
import { CoreCourseComponentsModule } from '.@core/course/components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { type CoreGroupInfoRecord, CoreGroupsProvider } from '@providers/groups';
import { CoreLoader } from '@providers/loader/loader';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

import { AddonModFeedbackProvider } from '../../providers/feedback';
import { type AddonModFeedbackFeature, AddonModFeedbackHelperProvider } from '../../providers/helper';
import { AddonModFeedbackOfflineProvider, type AddonModFeedbackWork } from '../../providers/offline';
import { AddonModFeedbackSyncProvider } from '../../providers/sync';
import type {
  AddonModFeedbackAccessInfoRecord,
  AddonModFeedbackAnalysedItem,
  AddonModFeedbackAnalysis,
  AddonModFeedbackContent,
  AddonModFeedbackRecord,
} from '../../server';

interface Answer {
  content: AddonModFeedbackContent;
  groupInfo?: CoreGroupInfoRecord;
  groupId: number;
  analysis?: AddonModFeedbackAnalysis;
  /** Why there is none. */
  refusal?: string;
}

interface Content extends Answer {
  /** The user's responses, by now. */
  own: AddonModFeedbackWork[];
}

/** A feedback: whether it is open, what others have answered, and the way to the form. */
@Component({
  selector: 'addon-mod-feedback-index',
  imports: [
    CoreComponentsModule,
    CoreCourseComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    IonList,
    NgTemplateOutlet,
  ],
  templateUrl: 'index.html',
  styleUrl: 'index.scss',
})
export class AddonModFeedbackIndexComponent
  extends CoreCourseActivityIndexBaseComponent<AddonModFeedbackRecord>
  implements OnDestroy
{
  @Input() tab?: string;

  @ViewChild(CoreTabsComponent) private tabs?: CoreTabsComponent;

  readonly component = AddonModFeedbackProvider.COMPONENT;
  feedback?: AddonModFeedbackRecord;
  access?: AddonModFeedbackAccessInfoRecord;
  overview = { timeopen: 0, timeclose: 0, openTimeReadable: '', closeTimeReadable: '' };
  groupInfo?: CoreGroupInfoRecord;
  /** Where an unfinished response goes on. */
  goPage = 0;
  showTabs = false;
  firstSelectedTab = 0;
  hasAnalysis = false;
  warning = '';
  /** In pairs, which stand beside each other where there is room. */
  items: AddonModFeedbackAnalysedItem[][] = [];

  protected override readonly sync = inject(AddonModFeedbackSyncProvider);
  private readonly feedbacks = inject(AddonModFeedbackProvider);
  private readonly groups = inject(CoreGroupsProvider);
  private readonly helper = inject(AddonModFeedbackHelperProvider);
  private readonly offline = inject(AddonModFeedbackOfflineProvider);
  private readonly timeUtils = inject(CoreTimeUtilsProvider);

  readonly content = new CoreLoader<Content, { groupId?: number }, Answer>({
    choices: {},
    fetch: async ({ siteId, preSets, unchosen, choices }) => {
      const content = await this.feedbacks.getFeedback(this.module.id, siteId, unchosen);
      if (!content.access.canviewanalysis) {
        return { content, groupId: 0 };
      }
      const groupInfo = await this.groups.getActivityGroupInfo(this.module.id, siteId, unchosen);
      const groupId = this.groups.validateGroupId(choices.groupId ?? this.group ?? 0, groupInfo);

      try {
        const analysis = await this.feedbacks.getAnalysis(this.module.id, groupId, siteId, preSets);

        return { content, groupInfo, groupId, analysis };
      } catch (error) {
        // It is only a part of the activity. Nothing of it is stored where the site refuses it.
        if (isRefusal(error) || choices.groupId === undefined) {
          return { content, groupInfo, groupId, refusal: (error as Error).message };
        }
        throw error;
      }
    },
    addOwnWork: async (answer, { getItems }) => ({
      ...answer,
      own: (await getItems(this.offline, this.module.id)).filter(({ isRefused }) => !isRefused).map(({ work }) => work),
    }),
    invalidate: (siteId) =>
      Promise.all([
        this.feedbacks.invalidateFeedback(this.module.id, siteId),
        this.groups.invalidateActivityGroupInfo(this.module.id, siteId),
      ]),
    changesAt: ({ content: { feedback } }) => [feedback.timeopen, feedback.timeclose],
    onShown: (content) => this.show(content),
    errorMessage: 'core.course.erroropenmodule',
  });

  private readonly observer = this.events.on(
    AddonModFeedbackProvider.FORM_SUBMITTED,
    ({ feedbackId, tab }) => {
      if (feedbackId === this.feedback?.id) {
        // They may only come with the next answer of the site.
        this.tab = tab;
        this.tabs?.selectTab(this.indexOf(tab));
      }
    },
    this.siteId,
  );

  get selectedGroup(): number {
    return this.content.value?.groupId ?? this.content.choices.groupId ?? 0;
  }

  override ngOnDestroy(): void {
    super.ngOnDestroy();
    this.observer.off();
  }

  setGroup(groupId: number): void {
    void this.content.choose({ groupId });
  }

  openFeature(feature: AddonModFeedbackFeature): void {
    void this.helper.openFeature(feature, this.navCtrl, this.module, this.courseId, this.selectedGroup);
  }

  gotoAnswerQuestions(preview = false): void {
    void this.navCtrl?.push('AddonModFeedbackFormPage', { module: this.module, courseId: this.courseId, preview });
  }

  protected override getSyncId = (): number => this.module.id;

  protected readonly idOf = (pair: AddonModFeedbackAnalysedItem[]): number => pair[0].id;

  protected writeAverage(average?: number): string | undefined {
    return average?.toLocaleString(this.translate.locale, { minimumFractionDigits: 2, maximumFractionDigits: 2 });
  }

  private show({ content, groupInfo, analysis, refusal, own }: Content): void {
    const { feedback, access, saved, attempt } = content;
    const { timeopen, timeclose } = feedback;
    const now = this.timeUtils.timestamp();
    const isFinished = own.some(({ finish, attempt: number }) => finish && number >= attempt);

    this.feedback = { ...feedback, completedCount: analysis?.completedcount, itemsCount: analysis?.itemscount };
    this.access = {
      ...access,
      isopen: timeopen <= now && (!timeclose || now < timeclose),
      // What waits on the device counts as submitted.
      cansubmit: access.cansubmit && (!isFinished || feedback.multiple_submit),
    };
    this.overview = {
      timeopen,
      timeclose,
      openTimeReadable: timeopen ? this.timeUtils.formatDate(timeopen * 1000) : '',
      closeTimeReadable: timeclose ? this.timeUtils.formatDate(timeclose * 1000) : '',
    };
    this.groupInfo = groupInfo;
    this.goPage = own.find(({ finish }) => !finish)?.page ?? (isFinished ? 0 : (saved?.page ?? 0));
    this.showTabs = access.canviewanalysis && (!access.isempty || access.canedititems);
    this.firstSelectedTab = this.indexOf(this.tab);
    this.hasAnalysis = !!analysis;
    this.warning = analysis?.warning || refusal || '';
    const items = analysis?.items ?? [];
    this.items = items.flatMap((_, index) => (index % 2 ? [] : [items.slice(index, index + 2)]));
    this.dataRetrieved.emit(feedback);
  }

  /** Only one of the two tabs behind the overview shows. */
  private indexOf(tab?: string): number {
    return tab !== 'analysis' ? 0 : this.access?.canviewreports ? 1 : 2;
  }
}
