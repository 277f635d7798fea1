import { Injectable } from '@angular/core';

import type { CoreAttachment } from '@classes/attachment';
import { CoreError } from '@classes/errors';
import { CoreOfflineBaseProvider } from '@providers/offline/offline-base';
import type { CoreOfflineItem } from '@providers/offline/queue';

import { toFields } from '../submission/online-text/fields';
import type { AddonModAssignGradeEntries } from '../classes/grade-form';
import type {
  AddonModAssignGradeValues,
  AddonModAssignPluginData,
  AddonModAssignSubmissionStatusRecord,
} from '../server';
import type { AddonModAssignGradeVersion } from './assign';
import type { AddonModAssignFeedbackDrafts } from './feedback-delegate';
import type { AddonModAssignInputData } from './submission-delegate';

/** A submission that the site doesn't have yet. */
export interface AddonModAssignSubmissionWork {
  kind: 'submission';
  assignid: number;
  courseid: number;
  /** Missing when only what the site has already is to be handed in. */
  plugindata?: AddonModAssignPluginData;
  /** The field of the plugin data that takes the files. */
  filesfield?: string;
  /** The version that was edited. */
  timemodified: number;
  /** Tells the site which saves belong to one edit. */
  editid: string;
  /** It is handed in, and no draft. */
  submitted: boolean;
  accepted: boolean;
  /** What stands in the form. */
  typed?: AddonModAssignInputData;
}

/** A grade, or other feedback, that the site doesn't have yet. */
export interface AddonModAssignGradeWork {
  kind: 'grade';
  assignid: number;
  courseid: number;
  /** Whose submission it is. */
  userid: number;
  /** What the grader calls that user. */
  username: string;
  values: AddonModAssignGradeValues;
  /** The attempt that was read. */
  attemptnumber: number;
  /** The version that was changed, and the newest of the rest of the team. */
  timemodified: number;
  teammodified?: number;
  editid: string;
  /** What was typed and not saved. */
  typed?: AddonModAssignTypedGrade;
}

/** What a grader has entered, with what it was typed over. */
export interface AddonModAssignTypedGrade {
  entries: Partial<AddonModAssignGradeEntries>;
  feedback: AddonModAssignFeedbackDrafts;
  version: AddonModAssignGradeVersion;
}

export type AddonModAssignWork = AddonModAssignSubmissionWork | AddonModAssignGradeWork;

type Edit = Pick<AddonModAssignSubmissionWork, 'editid' | 'timemodified'>;
type NewSubmission = Omit<AddonModAssignSubmissionWork, 'kind' | 'editid' | 'plugindata' | 'filesfield' | 'typed'>;

/** Keeps what is done in assignments on the device until the site has it. */
@Injectable({ providedIn: 'root' })
export class AddonModAssignOfflineProvider extends CoreOfflineBaseProvider<
  AddonModAssignWork,
  number,
  AddonModAssignSubmissionStatusRecord
> {
  readonly component = 'AddonModAssign';

  /** The last edit of each assignment: what waited may be sent while the user is writing on. */
  private readonly edits = new Map<string, Edit>();

  protected syncIdOf = ({ assignid }: AddonModAssignWork): number => assignid;

  protected override keyOf = (work: AddonModAssignWork): string =>
    work.kind === 'grade' ? `grade ${work.assignid} ${work.userid}` : `submission ${work.assignid}`;

  /** The user's own submission; nothing when the site has it. */
  async getSubmission(
    assignId: number,
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<CoreOfflineItem<AddonModAssignSubmissionWork> | undefined> {
    return this.findSubmission(await this.getItems(assignId, siteId), siteId);
  }

  /** The same, of what a loader has given. */
  findSubmission(
    items: CoreOfflineItem<AddonModAssignWork>[],
    siteId: string,
  ): CoreOfflineItem<AddonModAssignSubmissionWork> | undefined {
    const item = items.find(({ work, isTaken }) => work.kind === 'submission' && !isTaken);
    if (item && !item.isRefused) {
      this.edits.set(this.keyOf(item.work) + siteId, item.work);
    }

    return item as CoreOfflineItem<AddonModAssignSubmissionWork> | undefined;
  }

  /** What the user has said to the submissions of others. */
  async getGrades(assignId: number, siteId?: string): Promise<CoreOfflineItem<AddonModAssignGradeWork>[]> {
    const items = await this.getItems(assignId, siteId);

    return items.filter(({ work }) => work.kind === 'grade') as CoreOfflineItem<AddonModAssignGradeWork>[];
  }

  /** A grade as it is to be saved: what follows on another save says so. */
  async describeGrade(
    grade: Omit<AddonModAssignGradeWork, 'kind' | 'editid'>,
    siteId: string,
  ): Promise<AddonModAssignGradeWork> {
    const items = await this.getGrades(grade.assignid, siteId);
    const item = items.find(({ work }) => work.userid === grade.userid);
    const { attemptnumber } = item && !item.isRefused ? item.work : grade;
    const work: AddonModAssignGradeWork = { ...grade, attemptnumber, kind: 'grade', editid: '' };

    return { ...work, ...this.continueEdit(work, item, siteId) };
  }

  /**
   * Stores what is to be done with the submission, and sends it.
   *
   * @param pluginData Missing when what has been written before is only handed in.
   * @returns What the site has now; nothing while it has to wait. Rejects when the site refuses it.
   */
  async sendSubmission(
    edit: NewSubmission,
    siteId: string,
    pluginData?: AddonModAssignPluginData,
  ): Promise<AddonModAssignSubmissionStatusRecord | undefined> {
    const { work, files } = await this.describeSubmission(edit, siteId, pluginData);

    return this.save(work, { files }, siteId);
  }

  /** A submission as it is to be saved: with what waits already, and what follows on another save says so. */
  async describeSubmission(
    edit: NewSubmission,
    siteId: string,
    pluginData?: AddonModAssignPluginData,
  ): Promise<{ work: AddonModAssignSubmissionWork; files: CoreAttachment[] }> {
    const item = await this.getSubmission(edit.assignid, siteId);
    if (item?.isRefused && item.work.plugindata && !pluginData) {
      // It holds what the user has written, and this would take its place.
      throw new CoreError(item.problem?.message);
    }
    const waiting = item && !item.isRefused ? item.work : undefined;
    const filesfield = Object.keys(pluginData ?? {}).find((name) => Array.isArray(pluginData![name]));
    const { [filesfield ?? '']: files, ...fields } = pluginData ?? {};
    const { work: known, files: kept = [] } = item ?? {};
    const plugindata = (pluginData ?? known?.plugindata) && { ...known?.plugindata, ...fields };

    return {
      work: {
        ...edit,
        ...this.continueEdit({ ...edit, kind: 'submission', editid: '' }, item, siteId),
        kind: 'submission',
        // What was handed in on the device isn't taken back by another look at the text.
        submitted: edit.submitted || !!waiting?.submitted,
        accepted: edit.accepted || !!waiting?.accepted,
        plugindata,
        typed: plugindata && toFields(plugindata),
        filesfield: filesfield ?? known?.filesfield,
      },
      files: (files as CoreAttachment[] | undefined) ?? kept,
    };
  }

  /** What follows on something that waits, or was just sent, belongs to the same edit. */
  private continueEdit(
    work: AddonModAssignWork,
    item: CoreOfflineItem<AddonModAssignWork> | undefined,
    siteId: string,
  ): Edit {
    const key = this.keyOf(work) + siteId;
    const waiting = item && !item.isRefused ? item.work : undefined;
    const last = waiting ?? this.edits.get(key);
    const isSame = !!waiting || last?.timemodified === work.timemodified;
    const { editid, timemodified } = isSame ? last! : { ...work, editid: crypto.randomUUID() };
    this.edits.set(key, { editid, timemodified });

    return { editid, timemodified };
  }
}
