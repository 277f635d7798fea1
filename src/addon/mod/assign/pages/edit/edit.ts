import {
  Component,
  type DoCheck,
  type ElementRef,
  type OnDestroy,
  type OnInit,
  ViewChild,
  forwardRef,
  inject,
} from '@angular/core';
import { FormsModule } from '@angular/forms';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreError } from '@classes/errors';
import { isSame } from '@classes/versions';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreForm } from '@components/form/core-form';
import { CoreCourseProvider } from '@core/course/providers/course';
import { CoreFileUploaderHelperProvider } from '@core/fileuploader/providers/helper';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CORE_FORM_AROUND, type CoreFormAround } from '@directives/form-draft';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreAppProvider } from '@providers/app';
import { CoreEventsProvider } from '@providers/events';
import { CoreLoader } from '@providers/loader/loader';
import { CoreNavParams } from '@providers/nav/page-view';
import { isWaiting } from '@providers/offline/item';
import type { CoreOfflineItem } from '@providers/offline/queue';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { endOf } from '../../classes/opening';
import { storedFields } from '../../classes/stored-fields';
import { AddonModAssignSubmissionPluginComponent } from '../../components/submission-plugin/submission-plugin';
import { AddonModAssignProvider } from '../../providers/assign';
import { AddonModAssignHelperProvider } from '../../providers/helper';
import { type AddonModAssignSubmissionWork, AddonModAssignOfflineProvider } from '../../providers/offline';
import type { AddonModAssignInputData } from '../../providers/submission-delegate';
import type {
  AddonModAssignAssignRecord,
  AddonModAssignPluginRecord,
  AddonModAssignSubmissionRecord,
} from '../../server';
import { FILES_FIELD } from '../../submission/file/handler';
import { EDITOR_FIELD } from '../../submission/online-text/fields';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonModAssignEditPage: { moduleId: number; courseId: number; blindId?: number };
  }
}

interface Content {
  assign: AddonModAssignAssignRecord;
  /** Nothing where nobody knows what it consists of. */
  submission?: AddonModAssignSubmissionRecord;
  /** Of the assignment on the site, where that is so. */
  url?: string;
  canEdit: boolean;
  /** When the site takes nothing more, in seconds. */
  end: number;
  item?: CoreOfflineItem<AddonModAssignSubmissionWork>;
}

/** In milliseconds: nobody waits longer to begin to write. */
const PATIENCE = 10000;
const PRESENT = { getFromCache: false, timeout: PATIENCE };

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
  providers: [{ provide: CORE_FORM_AROUND, useExisting: forwardRef(() => AddonModAssignEditPage) }],
})
export class AddonModAssignEditPage implements CoreFormAround, DoCheck, OnDestroy, OnInit {
  @ViewChild('fields') private fields?: ElementRef<HTMLFormElement>;

  private readonly params = inject(CoreNavParams<'AddonModAssignEditPage'>).data;
  readonly moduleId = this.params.moduleId;
  readonly courseId = this.params.courseId;
  readonly isBlind = !!this.params.blindId;
  readonly allowOffline = true;
  readonly takesFilesOffline = true;

  assign?: AddonModAssignAssignRecord;
  userSubmission?: AddonModAssignSubmissionRecord;
  /** Site text; empty when nothing has to be accepted. */
  submissionStatement = '';
  submissionStatementAccepted?: boolean;

  private readonly app = inject(CoreAppProvider);
  private readonly assignments = inject(AddonModAssignProvider);
  private readonly courses = inject(CoreCourseProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly helper = inject(AddonModAssignHelperProvider);
  private readonly offline = inject(AddonModAssignOfflineProvider);
  private readonly site = inject(CoreSitesProvider).getCurrentSite()!;
  private readonly translate = inject(CoreTranslateProvider);
  private readonly uploader = inject(CoreFileUploaderHelperProvider);

  readonly userId = this.site.getUserId();
  readonly title = this.translate.instant('addon.mod_assign.editsubmission');
  private readonly siteId = this.site.getId();
  /** Keeps what is written, and saves it. What the plugins' fields hold stands in `typed` until then. */
  readonly form = new CoreForm<AddonModAssignSubmissionWork>({
    offline: this.offline,
    saved: () => {
      this.tellOthers();
      this.form.close();
    },
    removed: () => this.form.close(),
    canStillSave: async ({ siteId, preSets }) => {
      const status = await this.assignments.getSubmissionStatus(this.assign!.id, 0, siteId, preSets);

      return status.lastattempt?.canedit !== false;
    },
    asksBeforeLeaving: true,
  });
  /** As the fields show it. */
  private typed?: AddonModAssignInputData;
  /** The same, when the user has changed nothing. */
  private unchanged?: AddonModAssignInputData;
  /** The texts that the site has, by the names of their fields. */
  private stored: Record<string, string> = {};
  /** What is to be saved has been taken from the fields. */
  private isPreparing = false;
  /** The user has typed on since then. */
  private hasNewer = false;

  readonly content = new CoreLoader<Content>({
    fetch: async ({ siteId, preSets }) => {
      // How old the submission is doesn't depend on the rest.
      const { onStored, ...rest } = preSets;
      const assign = await this.assignments.getAssignment(this.courseId, this.moduleId, siteId, rest);
      const item = await this.offline.getSubmission(assign.id, siteId);
      // Whoever writes on from an old version has it refused in the end. What waits goes on from that which it was made from.
      const fresh = item && isWaiting(item) ? { lastKnown: true } : PRESENT;
      const { submission, lastattempt } = await this.assignments.getOwnSubmissionStatus(assign, siteId, {
        ...fresh,
        onStored,
      });
      const plugins = this.helper.getPluginsToEdit(assign, submission);
      const module = plugins.length
        ? undefined
        : await this.courses
            .getModule(this.moduleId, this.courseId, siteId, { lastKnown: true })
            .catch(() => undefined);

      return {
        assign,
        submission: plugins.length ? { id: 0, attemptnumber: 0, timemodified: 0, ...submission, plugins } : undefined,
        url: module?.url,
        item,
        canEdit: lastattempt?.canedit !== false,
        end: endOf(assign, lastattempt),
      };
    },
    onShown: ({ assign, submission, item, canEdit, end }) => {
      this.assign = assign;
      const known = this.userSubmission?.plugins ?? [];
      this.userSubmission = submission && {
        ...submission,
        // Somebody may be typing in their fields: these are only drawn anew when the form has something else for them.
        plugins: submission.plugins.map((plugin) =>
          Object.assign(known.find(({ type }) => type === plugin.type) ?? {}, plugin),
        ),
      };
      // A draft is accepted when it is handed in.
      this.submissionStatement =
        assign.requiresubmissionstatement && !assign.submissiondrafts ? (assign.submissionstatement ?? '') : '';
      // The screen before may be old: nobody should write for an hour what the site won't take. What was done in time may
      // still be on its way.
      if (submission) {
        const isOnItsWay = !!item && isWaiting(item);
        void this.begin({
          isLocked: isOnItsWay ? false : !canEdit || undefined,
          until: isOnItsWay && this.site.hasEnded(end) ? 0 : end,
        });
      }
    },
    isEmpty: ({ submission }) => !submission,
    // Whoever has written on elsewhere must find that here, and not go on from the old text.
    isEdited: () => this.isPreparing,
    hasUnsaved: () => this.form.isInUse,
    errorMessage: 'addon.mod_assign.errorloadsubmission',
  });

  get isLocked(): boolean {
    return this.form.isLocked;
  }

  originOf: CoreFormAround['originOf'] = (file) => this.form.originOf(file);

  /** Most plugins only read at the start what they show. The text stays, so that its writer can type on. */
  protected keyOf = (plugin: AddonModAssignPluginRecord): unknown =>
    plugin.type === 'onlinetext' ? plugin.type : plugin;

  ngOnInit(): void {
    void this.content.load();
  }

  ngDoCheck(): void {
    const { form, userSubmission } = this;
    if (form.isOpen && userSubmission && form.value.typed !== this.typed) {
      const isShown = isSame(form.value.typed, this.typed);
      this.typed = form.value.typed;
      this.unchanged = form.isChanged ? this.unchanged : this.typed;
      if (!isShown) {
        // It was discarded, or comes from another time or device: the plugins show it anew.
        this.userSubmission = { ...userSubmission, plugins: userSubmission.plugins.map((plugin) => ({ ...plugin })) };
      }
    }
    form.noticeChanges();
  }

  ngOnDestroy(): void {
    if (this.assign && this.userSubmission) {
      void this.helper
        .clearSubmissionPluginTmpData(this.assign, this.userSubmission, this.getInputData())
        .catch(() => undefined);
    }
  }

  /** Something was written or chosen in the fields of a plugin. */
  async entered(): Promise<void> {
    this.hasNewer = true;
    const data = this.getInputData();
    if (!this.form.isSaving) {
      // The user may leave before it is known whether that is a change.
      this.typed = this.form.value.typed = data;
    }
    const hasChanged = await this.helper.hasSubmissionDataChanged(this.assign!, this.userSubmission!, data);
    if (!this.form.isSaving && this.typed === data) {
      // What comes from another time was written, though plugins may take it for what they began with.
      this.typed = this.form.value.typed = hasChanged || this.form.isRecovered ? data : this.unchanged;
      this.form.noticeChanges();
    }
  }

  /** The save control. */
  async save(): Promise<void> {
    this.isPreparing = true;
    try {
      let work: AddonModAssignSubmissionWork | undefined;
      do {
        this.hasNewer = false;
        work = await this.prepare();
      } while (this.hasNewer);
      if (!work) {
        this.form.close();

        return;
      }
      this.typed = work.typed;
      this.form.value = work;
      if (!(await this.form.save())) {
        // Whoever saves again has read why, and means it.
        const status = await this.assignments.getSubmissionStatus(work.assignid, 0, this.siteId);
        this.userSubmission!.timemodified = status.submission?.timemodified ?? 0;
      }
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'addon.mod_assign.errorsave', true);
    } finally {
      this.isPreparing = false;
    }
  }

  getInputData(): AddonModAssignInputData {
    const data = this.fields ? this.domUtils.getDataFromForm(this.fields.nativeElement) : {};
    // A field has line breaks of its own, and those are no change.
    const same = Object.entries(this.stored).filter(([name, text]) => text.replace(/\r\n?/g, '\n') === data[name]);

    return { ...data, ...Object.fromEntries(same) };
  }

  private async begin(limits: { isLocked?: boolean; until?: number }): Promise<void> {
    const { id, course } = this.assign!;
    const { timemodified = 0, plugins = [] } = this.userSubmission ?? {};
    const files = plugins.filter(({ type }) => type === 'file').flatMap((it) => this.assignments.getPluginFiles(it));
    const fields = plugins.map((plugin) =>
      plugin.type === 'onlinetext'
        ? { [EDITOR_FIELD]: this.assignments.getPluginText(plugin, true) }
        : storedFields(plugin),
    );
    this.stored = Object.assign({}, ...fields);
    await this.form.begin({
      value: {
        kind: 'submission',
        assignid: id,
        courseid: course,
        timemodified,
        editid: '',
        submitted: false,
        accepted: false,
        filesfield: plugins.some(({ type }) => type === 'file') ? FILES_FIELD : undefined,
        typed: this.stored,
      },
      files,
      askedAt: this.content.askedAt,
      ...limits,
      complete: (waiting) => (waiting.work.filesfield ? waiting : { ...waiting, files }),
    });
  }

  /** Nothing when there is nothing to save. Rejects when something is missing or too much. */
  private async prepare(): Promise<AddonModAssignSubmissionWork | undefined> {
    const assign = this.assign!;
    const submission = this.userSubmission!;
    const inputData = this.getInputData();
    if (this.submissionStatement && !this.submissionStatementAccepted) {
      throw new CoreError(this.translate.instant('addon.mod_assign.acceptsubmissionstatement'));
    }
    const size = await this.helper.getSubmissionSizeForEdit(assign, submission, inputData).catch(() => -1);
    await this.uploader.confirmUploadFile(size, true, this.allowOffline);
    const isOffline = !this.app.isOnline();
    const pluginData = await this.helper.prepareSubmissionData(assign, submission, inputData, isOffline);
    if (!Object.keys(pluginData).length) {
      return undefined;
    }
    const { work } = await this.offline.describeSubmission(
      {
        assignid: assign.id,
        courseid: this.courseId,
        timemodified: submission.timemodified,
        submitted: !assign.submissiondrafts,
        accepted: !!this.submissionStatement,
      },
      this.siteId,
      pluginData,
    );

    return work;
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
