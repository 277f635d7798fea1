import { Injectable } from '@angular/core';

import type { CoreAttachment } from '@classes/attachment';
import { CoreError } from '@classes/errors';
import { CoreOfflineBaseProvider } from '@providers/offline/offline-base';
import type { CoreOfflineItem } from '@providers/offline/queue';

import type { AddonModAssignPluginData, AddonModAssignSubmissionStatusRecord } from '../server';

/** A submission that the site doesn't have yet. */
export interface AddonModAssignSubmissionWork {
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
}

type Work = AddonModAssignSubmissionWork;
type Item = CoreOfflineItem<Work>;

/** Keeps what is done in assignments on the device until the site has it. */
@Injectable({ providedIn: 'root' })
export class AddonModAssignOfflineProvider extends CoreOfflineBaseProvider<
  Work,
  number,
  AddonModAssignSubmissionStatusRecord
> {
  readonly component = 'AddonModAssign';

  /** The last edit of each assignment: what waited may be sent while the user is writing on. */
  private readonly edits = new Map<string, Pick<Work, 'editid' | 'timemodified'>>();

  protected syncIdOf = ({ assignid }: Work): number => assignid;

  protected override keyOf = ({ assignid }: Work): string => `submission ${assignid}`;

  /** The user's own submission; nothing when the site has it. */
  async getSubmission(assignId: number, siteId = this.sites.getCurrentSiteId()): Promise<Item | undefined> {
    const [item] = await this.getItems(assignId, siteId);
    if (item && !item.isRefused) {
      this.edits.set(`${siteId} ${assignId}`, item.work);
    }

    return item;
  }

  /** Stores a submission, to be sent with what else waits. */
  async saveSubmission(
    assignmentId: number,
    courseId: number,
    pluginData: AddonModAssignPluginData,
    timemodified: number,
    submitted: boolean,
    _userId?: number,
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<void> {
    const { work, files } = await this.describeEdit(
      { assignid: assignmentId, courseid: courseId, timemodified, submitted, accepted: submitted },
      siteId,
      pluginData,
    );
    await this.keep(work, { files }, siteId);
  }

  /**
   * Stores what is to be done with the submission, and sends it.
   *
   * @param pluginData Missing when what has been written before is only handed in.
   * @returns What the site has now; nothing while it has to wait. Rejects when the site refuses it.
   */
  async sendSubmission(
    edit: Omit<Work, 'editid' | 'plugindata' | 'filesfield'>,
    siteId: string,
    pluginData?: AddonModAssignPluginData,
  ): Promise<AddonModAssignSubmissionStatusRecord | undefined> {
    const { work, files } = await this.describeEdit(edit, siteId, pluginData);

    return this.save(work, { files }, siteId);
  }

  private async describeEdit(
    edit: Omit<Work, 'editid' | 'plugindata' | 'filesfield'>,
    siteId: string,
    pluginData?: AddonModAssignPluginData,
  ): Promise<{ work: Work; files: CoreAttachment[] }> {
    const item = await this.getSubmission(edit.assignid, siteId);
    if (item?.isRefused && !pluginData) {
      // It holds what the user has written, and this would take its place.
      throw new CoreError(item.problem?.message);
    }
    const waiting = item && !item.isRefused ? item.work : undefined;
    const key = `${siteId} ${edit.assignid}`;
    const last = waiting ?? this.edits.get(key);
    const isSameEdit = !!waiting || last?.timemodified === edit.timemodified;
    const { editid, timemodified } = isSameEdit ? last! : { ...edit, editid: crypto.randomUUID() };
    this.edits.set(key, { editid, timemodified });
    const filesfield = Object.keys(pluginData ?? {}).find((name) => Array.isArray(pluginData![name]));
    const { [filesfield ?? '']: files, ...fields } = pluginData ?? {};
    const { work: known, files: kept = [] } = item ?? {};

    return {
      work: {
        ...edit,
        editid,
        timemodified,
        // What was handed in on the device isn't taken back by another look at the text.
        submitted: edit.submitted || !!waiting?.submitted,
        accepted: edit.accepted || !!waiting?.accepted,
        plugindata: (pluginData ?? known?.plugindata) && { ...known?.plugindata, ...fields },
        filesfield: filesfield ?? known?.filesfield,
      },
      files: (files as CoreAttachment[] | undefined) ?? kept,
    };
  }
}
