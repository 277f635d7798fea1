import { Component, type ElementRef, type OnDestroy, type OnInit, ViewChild, inject } from '@angular/core';
import { FormsModule } from '@angular/forms';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreError } from '@classes/errors';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreFileUploaderHelperProvider } from '@core/fileuploader/providers/helper';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreAppProvider } from '@providers/app';
import { CoreEventsProvider } from '@providers/events';
import { CoreLoader } from '@providers/loader/loader';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavParams } from '@providers/nav/page-view';
import type { CoreOfflineItem } from '@providers/offline/queue';
import { CoreSitesProvider } from '@providers/sites';
import { CoreSyncProvider } from '@providers/sync';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { AddonModAssignSubmissionPluginComponent } from '../../components/submission-plugin/submission-plugin';
import { AddonModAssignProvider } from '../../providers/assign';
import { AddonModAssignHelperProvider } from '../../providers/helper';
import { type AddonModAssignSubmissionWork, AddonModAssignOfflineProvider } from '../../providers/offline';
import type { AddonModAssignInputData } from '../../providers/submission-delegate';
import type {
  AddonModAssignAssignRecord,
  AddonModAssignPluginData,
  AddonModAssignSubmissionRecord,
} from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonModAssignEditPage: { moduleId: number; courseId: number; blindId?: number };
  }
}

interface Content {
  assign: AddonModAssignAssignRecord;
  submission?: AddonModAssignSubmissionRecord;
  canEdit: boolean;
  item?: CoreOfflineItem<AddonModAssignSubmissionWork>;
}

/** In milliseconds: nobody waits longer to begin to write. */
const PATIENCE = 10000;
/** In milliseconds: what takes less needs no dialog. */
const DIALOG_DELAY = 100;

/** Lets users write their own submission. */
@Component({
  selector: 'page-addon-mod-assign-edit',
  imports: [
    AddonModAssignSubmissionPluginComponent,
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    FormsModule,
    IonContent,
    IonHeader,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'edit.html',
  styleUrl: 'edit.scss',
})
export class AddonModAssignEditPage implements OnInit, OnDestroy {
  @ViewChild('form') private form?: ElementRef<HTMLFormElement>;

  private readonly params = inject(CoreNavParams<'AddonModAssignEditPage'>).data;
  readonly moduleId = this.params.moduleId;
  readonly courseId = this.params.courseId;
  readonly isBlind = !!this.params.blindId;
  readonly allowOffline = true;

  assign?: AddonModAssignAssignRecord;
  userSubmission?: AddonModAssignSubmissionRecord;
  /** Site text; empty when nothing has to be accepted. */
  submissionStatement = '';
  submissionStatementAccepted?: boolean;
  /** The screen before may be old: nobody should write for an hour what the site won't take. */
  isClosed = false;
  /** What the user has saved before and the site did not take. */
  refused?: CoreOfflineItem<AddonModAssignSubmissionWork>;

  private readonly app = inject(CoreAppProvider);
  private readonly assignments = inject(AddonModAssignProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly helper = inject(AddonModAssignHelperProvider);
  private readonly nav = inject(CoreNavController);
  private readonly offline = inject(AddonModAssignOfflineProvider);
  private readonly site = inject(CoreSitesProvider).getCurrentSite()!;
  private readonly sync = inject(CoreSyncProvider);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly uploader = inject(CoreFileUploaderHelperProvider);

  readonly userId = this.site.getUserId();
  readonly title = this.translate.instant('addon.mod_assign.editsubmission');
  private readonly siteId = this.site.getId();
  /** The same assignment may be edited in another tab of the main menu. */
  private readonly operation = `edit-${crypto.randomUUID()}`;
  private forceLeave = false;

  readonly content = new CoreLoader<Content>({
    fetch: async ({ siteId, preSets }) => {
      const assign = await this.assignments.getAssignment(this.courseId, this.moduleId, siteId, preSets);
      const [{ submission, lastattempt }, item] = await Promise.all([
        // Whoever writes on from an old version has it refused in the end.
        this.assignments.getSubmissionStatus(assign.id, 0, siteId, { getFromCache: false, timeout: PATIENCE }),
        this.offline.getSubmission(assign.id, siteId),
      ]);

      return { assign, submission, item, canEdit: lastattempt?.canedit !== false };
    },
    show: ({ assign, submission, item, canEdit }) => {
      this.assign = assign;
      this.userSubmission = submission;
      this.refused = item?.isRefused ? item : undefined;
      this.isClosed = !canEdit && !item;
      // A draft is accepted when it is handed in.
      this.submissionStatement =
        assign.requiresubmissionstatement && !assign.submissiondrafts ? (assign.submissionstatement ?? '') : '';
      this.sync.blockOperation(AddonModAssignProvider.COMPONENT, assign.id, this.operation, this.siteId);
    },
    isEdited: () => !!this.userSubmission,
    errorMessage: 'addon.mod_assign.errorloadsubmission',
  });

  ngOnInit(): void {
    void this.content.load();
  }

  ngOnDestroy(): void {
    if (this.assign) {
      this.sync.unblockOperation(AddonModAssignProvider.COMPONENT, this.assign.id, this.operation, this.siteId);
    }
  }

  async ionViewCanLeave(): Promise<boolean> {
    const { assign, userSubmission } = this;
    if (this.forceLeave || !assign || !userSubmission) {
      return true;
    }
    if (await this.hasDataChanged()) {
      await this.domUtils.showConfirm(this.translate.instant('core.confirmcanceledit'));
    }
    void this.helper.clearSubmissionPluginTmpData(assign, userSubmission, this.getInputData()).catch(() => undefined);

    return true;
  }

  /** The save control. */
  async save(): Promise<void> {
    try {
      await this.saveSubmission();
      await this.leaveWithoutCheck();
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'addon.mod_assign.errorsave', true);
    }
  }

  async saveSubmission(): Promise<void> {
    const assign = this.assign!;
    const submission = this.userSubmission!;
    const inputData = this.getInputData();
    const { submissionstatement: accepted } = inputData;
    if (this.submissionStatement && (!accepted || accepted === 'false')) {
      throw new CoreError(this.translate.instant('addon.mod_assign.acceptsubmissionstatement'));
    }

    let loading = this.domUtils.showModalLoading();
    try {
      const size = await this.helper.getSubmissionSizeForEdit(assign, submission, inputData).catch(() => -1);
      loading.dismiss();
      await this.uploader.confirmUploadFile(size, true, this.allowOffline);
      loading = this.domUtils.showModalLoading('core.sending', true);
      const isOffline = !this.app.isOnline();
      const pluginData = await this.helper.prepareSubmissionData(assign, submission, inputData, isOffline);
      if (Object.keys(pluginData).length) {
        await this.store(pluginData, isOffline);
        // The submission is saved, whatever becomes of what lies around.
        await this.helper.clearSubmissionPluginTmpData(assign, submission, inputData).catch(() => undefined);
        this.tellOthers();
      }
    } finally {
      loading.dismiss();
    }
  }

  async leaveWithoutCheck(): Promise<void> {
    this.forceLeave = true;
    await this.nav.pop();
  }

  getInputData(): AddonModAssignInputData {
    return this.form ? this.domUtils.getDataFromForm(this.form.nativeElement) : {};
  }

  /** Whether the form holds something else than what was saved last. */
  async hasDataChanged(): Promise<boolean> {
    let loading: { dismiss(): void } | undefined;
    const timer = setTimeout(() => (loading = this.domUtils.showModalLoading()), DIALOG_DELAY);
    try {
      return await this.helper.hasSubmissionDataChanged(this.assign!, this.userSubmission!, this.getInputData());
    } finally {
      clearTimeout(timer);
      loading?.dismiss();
    }
  }

  private async store(pluginData: AddonModAssignPluginData, isOffline: boolean): Promise<void> {
    const { userId, courseId, siteId } = this;
    const { id, submissiondrafts } = this.assign!;
    const { timemodified } = this.userSubmission!;
    if (isOffline) {
      await this.offline.saveSubmission(
        id,
        courseId,
        pluginData,
        timemodified,
        !submissiondrafts,
        userId,
        siteId,
        !!this.submissionStatement,
      );

      return;
    }
    try {
      await this.assignments.saveSubmission(
        id,
        courseId,
        pluginData,
        this.allowOffline,
        timemodified,
        !!submissiondrafts,
        userId,
        siteId,
        !!this.submissionStatement,
      );
    } catch (error) {
      await this.showRefused();
      throw error;
    }
  }

  /** What the site did not take is kept. The form goes on with that, so that nobody is warned of losing it. */
  private async showRefused(): Promise<void> {
    const { submission } = this.content.value!;
    this.refused = await this.offline.getSubmission(this.assign!.id, this.siteId);
    if (this.refused && submission) {
      this.userSubmission = { ...submission, plugins: submission.plugins.map((plugin) => ({ ...plugin })) };
    }
  }

  private tellOthers(): void {
    const notice = {
      assignmentId: this.assign!.id,
      submissionId: this.userSubmission!.id,
      userId: this.userId,
    };
    this.events.trigger(AddonModAssignProvider.SUBMISSION_SAVED_EVENT, notice, this.siteId);
    if (!this.assign!.submissiondrafts) {
      this.events.trigger(AddonModAssignProvider.SUBMITTED_FOR_GRADING_EVENT, notice, this.siteId);
    }
  }
}
