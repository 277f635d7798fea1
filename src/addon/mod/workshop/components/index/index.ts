import { NgTemplateOutlet } from '@angular/common';
import { Component, type ElementRef, type OnDestroy, type OnInit, inject, viewChild } from '@angular/core';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreCourseActivityIndexBaseComponent } from '@core/course/classes/activity-index';
import { CoreCourseComponentsModule } from '.@core/course/components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { type CoreGroupInfoRecord, CoreGroupsProvider } from '@providers/groups';
import { CoreListLoader } from '@providers/loader/list-loader';
import { type CoreLoad, CoreLoader } from '@providers/loader/loader';
import { CoreAnnouncer } from '@providers/nav/announcer';
import { CoreNavigatorProvider } from '@providers/nav/navigator';

import { AddonModWorkshopHelperProvider } from '../../providers/helper';
import { type AddonModWorkshopItem, AddonModWorkshopOfflineProvider } from '../../providers/offline';
import { AddonModWorkshopSyncProvider } from '../../providers/sync';
import { AddonModWorkshopProvider } from '../../providers/workshop';
import type {
  AddonModWorkshopAccessRecord,
  AddonModWorkshopAssignedAssessment,
  AddonModWorkshopPhaseRecord,
  AddonModWorkshopPlace,
  AddonModWorkshopRecord,
  AddonModWorkshopSubmissionRecord,
} from '../../server';
import { AddonModWorkshopSubmissionComponent } from '../submission/submission';
import { AddonModWorkshopTaskComponent } from '../task/task';

interface Answer {
  place: AddonModWorkshopPlace;
  assessments: AddonModWorkshopAssignedAssessment[];
}

interface Content extends Answer {
  items: AddonModWorkshopItem[];
}

interface Report {
  rows: AddonModWorkshopSubmissionRecord[];
  /** From 0. It may be an earlier one than was asked for: others have left. */
  page: number;
  group: number;
  hasNextPage: boolean;
  groupInfo: CoreGroupInfoRecord;
}

const PER_PAGE = 20;
const PUBLISHED_PER_PAGE = 60;
/** Of the published submissions, until the user wants to see more: other things stand below them. */
const FIRST_PUBLISHED = 5;

/** A workshop: what is to be done in its phase, and what has come of the earlier ones. */
@Component({
  selector: 'addon-mod-workshop-index',
  imports: [
    AddonModWorkshopSubmissionComponent,
    AddonModWorkshopTaskComponent,
    CoreComponentsModule,
    CoreCourseComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    IonItem,
    IonLabel,
    IonList,
    NgTemplateOutlet,
  ],
  templateUrl: 'index.html',
  styleUrl: '../../workshop.scss',
})
export class AddonModWorkshopIndexComponent
  extends CoreCourseActivityIndexBaseComponent<AddonModWorkshopRecord>
  implements OnDestroy, OnInit
{
  readonly component = AddonModWorkshopProvider.COMPONENT;
  readonly workshopPhases = AddonModWorkshopProvider;

  submission?: AddonModWorkshopSubmissionRecord;
  assessments: AddonModWorkshopAssignedAssessment[] = [];
  /** What the site won't take, wherever it was written: its row may be gone. */
  refused: AddonModWorkshopItem[] = [];
  showsAllPublished = false;

  protected override readonly sync = inject(AddonModWorkshopSyncProvider);
  private readonly announcer = inject(CoreAnnouncer);
  private readonly groups = inject(CoreGroupsProvider);
  private readonly helper = inject(AddonModWorkshopHelperProvider);
  private readonly navigator = inject(CoreNavigatorProvider);
  private readonly offline = inject(AddonModWorkshopOfflineProvider);
  private readonly workshops = inject(AddonModWorkshopProvider);
  private readonly reportTitle = viewChild<ElementRef<HTMLElement>>('reportTitle');
  /** The user has gone to a page of the site where the workshop may be changed. */
  private isAway = false;

  readonly content = new CoreLoader<Content, unknown, Answer>({
    fetch: async ({ siteId, preSets }) => {
      const read = () => this.workshops.getReviewerAssessments(this.module.instance, siteId, preSets);
      const known = await this.workshops.getKnownWorkshop(this.module.id, siteId);
      // Whoever has nothing to assess is told so. Both are asked for together, since a site may be slow.
      const early = !known || assesses(known) ? read().catch(() => undefined) : undefined;
      const [place, assessments] = await Promise.all([
        this.workshops.getWorkshop(this.module.id, siteId, preSets),
        early,
      ]);

      return { place, assessments: assesses(place) ? (assessments ?? (await read())) : [] };
    },
    addOwnWork: async (answer, { getItems }) => ({
      ...answer,
      items: await getItems(this.offline, answer.place.workshop.id),
    }),
    invalidate: (siteId) => this.workshops.invalidateWorkshopData(this.module.id, siteId),
    changesAt: ({ place: { workshop } }) => [workshop.submissionend, workshop.assessmentend],
    onShown: (content) => this.show(content),
    errorMessage: 'core.course.erroropenmodule',
  });

  readonly published = new CoreListLoader<AddonModWorkshopSubmissionRecord>({
    fetch: ({ siteId, preSets, from, count }) =>
      this.workshops.getSubmissions(this.workshop!.id, 'published', { from, count }, siteId, preSets),
    id: ({ id }) => id,
    pageSize: PUBLISHED_PER_PAGE,
    errorMessage: 'addon.mod_workshop.errorsubmission',
  });

  readonly report = new CoreLoader<Report, { group: number; page: number }>({
    choices: { group: 0, page: 0 },
    fetch: (load) => this.fetchReport(load),
    onShown: ({ page }) => (this.report.choices.page = page),
    errorMessage: 'addon.mod_workshop.errorsubmission',
  });

  private readonly comeBack = (): void => {
    if (this.isAway && !document.hidden) {
      this.isAway = false;
      void this.content.reload(true);
    }
  };

  get workshop(): AddonModWorkshopRecord | undefined {
    return this.content.value?.place.workshop;
  }

  get access(): AddonModWorkshopAccessRecord {
    return this.content.value?.place.access ?? {};
  }

  get phases(): AddonModWorkshopPhaseRecord[] {
    return this.content.value?.place.phases ?? [];
  }

  get phase(): AddonModWorkshopPhaseRecord | undefined {
    return this.phases.find(({ code }) => String(code) === String(this.workshop?.phase));
  }

  get canSubmit(): boolean {
    return !!this.access.cansubmit || !!this.submission;
  }

  get canAssess(): boolean {
    return !!this.access.canassess;
  }

  /** The user may write something now, or change it. */
  get showSubmit(): boolean {
    const { place } = this.content.value ?? {};

    return place?.workshop.phase === AddonModWorkshopProvider.PHASE_SUBMISSION && this.helper.canWrite(place);
  }

  get publishedSubmissions(): AddonModWorkshopSubmissionRecord[] {
    return this.published.items;
  }

  get hasGroups(): boolean {
    const { groupInfo } = this.report.value ?? {};

    return !!groupInfo?.separateGroups || !!groupInfo?.visibleGroups;
  }

  override ngOnInit(): void {
    super.ngOnInit();
    this.report.choices.group = this.group ?? 0;
    document.addEventListener('visibilitychange', this.comeBack);
    addEventListener('focus', this.comeBack);
  }

  override ngOnDestroy(): void {
    super.ngOnDestroy();
    document.removeEventListener('visibilitychange', this.comeBack);
    removeEventListener('focus', this.comeBack);
  }

  async viewPhaseInfo(): Promise<void> {
    const { phases, workshop, showSubmit, externalUrl } = this;
    const { data } = await this.navigator.openModal('AddonModWorkshopPhaseInfoPage', {
      phases,
      workshopPhase: workshop!.phase,
      showSubmit,
      externalUrl,
    });
    if (data) {
      await this.gotoSubmit();
    } else {
      // Its links lead to where teachers change the workshop.
      this.goAway();
    }
  }

  /** Nobody writes what the site would refuse. */
  async gotoSubmit(): Promise<void> {
    if (this.showSubmit) {
      const { module, courseId } = this;
      // The site's own list may still have one that was deleted just now.
      const submissionId = this.submission?.id;
      await this.navCtrl?.push('AddonModWorkshopEditSubmissionPage', { module, courseId, submissionId });
    }
  }

  async setGroup(group: number): Promise<void> {
    await this.chooseReport({ group, page: 0 });
  }

  async gotoSubmissionsPage(page: number): Promise<void> {
    await this.chooseReport({ page });
  }

  /** While the list is gone, the screen moves to what stands above it. */
  private async chooseReport(choices: { group?: number; page: number }): Promise<void> {
    await this.report.choose(choices);
    await this.announcer.moveFocusTo(() => this.reportTitle()?.nativeElement, 'start');
  }

  protected goAway(): void {
    this.isAway = true;
  }

  protected showAllPublished(): void {
    this.showsAllPublished = true;
  }

  protected get shownPublished(): AddonModWorkshopSubmissionRecord[] {
    return this.showsAllPublished ? this.published.items : this.published.items.slice(0, FIRST_PUBLISHED);
  }

  private show({ place, assessments, items }: Content): void {
    const { workshop, access } = place;
    this.helper.linkExamples(place.phases, this.externalUrl);
    const { PHASE_SUBMISSION, PHASE_CLOSED } = AddonModWorkshopProvider;
    this.submission = this.helper.getOwnSubmission(place, items);
    this.assessments = this.helper.addUnsent(assessments, items);
    this.refused = items.filter(({ isRefused }) => isRefused);
    if (workshop.phase >= PHASE_CLOSED) {
      void (this.published.loaded ? this.published.reload() : this.published.load());
    }
    if (access.canviewallsubmissions && workshop.phase >= PHASE_SUBMISSION) {
      void (this.report.loaded ? this.report.reload() : this.report.load());
    }
    this.dataRetrieved.emit(workshop);
  }

  private async fetchReport({
    siteId,
    preSets,
    unchosen,
    choices,
  }: CoreLoad<{ group: number; page: number }>): Promise<Report> {
    const groupInfo = await this.groups.getActivityGroupInfo(this.module.id, siteId, unchosen);
    const group = this.groups.validateGroupId(choices.group, groupInfo);
    const read = (page: number) =>
      this.workshops.getSubmissions(
        this.workshop!.id,
        'report',
        { groupid: group, from: page * PER_PAGE, count: PER_PAGE },
        siteId,
        preSets,
      );
    let { page } = choices;
    let part = await read(page);
    while (!part.items.length && page > 0) {
      part = await read(--page);
    }

    return { rows: part.items, page, group, hasNextPage: part.canLoadMore, groupInfo };
  }
}

function assesses({ access, workshop }: AddonModWorkshopPlace): boolean {
  return !!access.canassess && workshop.phase >= AddonModWorkshopProvider.PHASE_ASSESSMENT;
}
