/*
 * Carries kept assignment work, submissions as well as grades, to the site and puts it into words
 * for the user. `send` chooses the writing method by `kind`; both return the status with which the
 * site answers, and `send` merges it into the stored one. It then invalidates that status, after a
 * failure too, so that the next reader asks again. `describe` manages with last known data and
 * falls back to general words, as work may have to be described without a connection.
 */
import { Injectable, inject } from '@angular/core';

import type { CoreOfflineSending } from '@providers/offline/queue';
import { type CoreOfflineDescription, CoreSyncBaseProvider } from '@providers/offline/sync-base';
import { CoreTextUtilsProvider } from '@providers/utils/text';

import { takesGrade } from '../classes/grade-form';
import { writeGrade } from '../classes/grade-numbers';
import type { AddonModAssignPluginData, AddonModAssignSubmissionStatusRecord } from '../server';
import { COMMENTS_FIELD } from '../feedback/comments/fields';
import { LIST_FIELD } from '../submission/file/handler';
import { EDITOR_FIELD, TEXT_FIELD, fromFields, toFields } from '../submission/online-text/fields';
import { AddonModAssignProvider } from './assign';
import {
  type AddonModAssignGradeWork,
  type AddonModAssignSubmissionWork,
  type AddonModAssignWork,
  AddonModAssignOfflineProvider,
} from './offline';

/**
 * `describeOthers` passes over these names. `describe` adds the text and the comment itself, and
 * they would otherwise appear a second time with their markup escaped.
 */
const OWN_FIELDS = new Set([COMMENTS_FIELD, EDITOR_FIELD, LIST_FIELD, TEXT_FIELD, 'submissionstatement']);

/** Sends what was done in assignments. */
@Injectable({ providedIn: 'root' })
export class AddonModAssignSyncProvider extends CoreSyncBaseProvider<AddonModAssignWork> {
  protected readonly offline = inject(AddonModAssignOfflineProvider);
  private readonly assignments = inject(AddonModAssignProvider);
  private readonly textUtils = inject(CoreTextUtilsProvider);

  async send(work: AddonModAssignWork, sending: CoreOfflineSending): Promise<AddonModAssignSubmissionStatusRecord> {
    const { site } = sending;
    const { assignid } = work;
    // Has to match the parameters under which the status was stored: 0 for one's own, the
    // learner's number for a grade.
    const userid = work.kind === 'grade' ? work.userid : 0;
    try {
      const status = await (work.kind === 'grade' ? this.sendGrade(work, sending) : this.sendSubmission(work, sending));
      // Comes before the invalidation in `finally`, so that the store already has the new state if
      // the next request fails. Fields that the answer leaves out keep their stored values.
      await site.amendWsCache('mod_assign_get_submission_status', { assignid, userid }, (stored) =>
        Object.assign(stored, status),
      );

      return status;
    } catch (error) {
      // Something is other than the user knows, such as what has to be accepted.
      await site.invalidate('mod_assign_get_submissions', { assignid });
      await site.invalidate('mod_assign_get_assignments', { courseids: [work.courseid] });
      throw error;
    } finally {
      await site.invalidate('mod_assign_get_submission_status', { assignid });
    }
  }

  /**
   * The codes with which the site refuses work based on an older version of the grade or the
   * submission.
   */
  override readonly outdatedCodes = ['grademodified', 'submissionmodified'];

  /**
   * The reverse of `fromFields` in `sendSubmission`: what the plugins send becomes what the
   * editor's fields contain.
   */
  override toWork = ({ plugindata }: { plugindata?: AddonModAssignPluginData }): Partial<AddonModAssignWork> => ({
    typed: toFields(plugindata ?? {}),
  });

  async describe(work: AddonModAssignWork, siteId: string): Promise<CoreOfflineDescription> {
    // A failed lookup must not prevent the description. The name is then the general word for a
    // submission, and the link leads to the course.
    const assign = await this.assignments
      .getAssignmentById(work.courseid, work.assignid, siteId, { lastKnown: true })
      .catch(() => undefined);
    const name = assign?.name ?? this.translate.instant('addon.mod_assign.submission');
    const link = assign ? `/module?id=${assign.cmid}` : `/course?id=${work.courseid}`;
    if (work.kind === 'submission') {
      const text = work.typed?.[EDITOR_FIELD] ?? work.plugindata?.[TEXT_FIELD];
      // `typed` is spread last, so what the user typed wins over a plugin value of the same name.
      const others = this.describeOthers({ ...work.plugindata, ...work.typed });

      return { name, link, text: [text, ...others].filter(Boolean).join('<br>') };
    }
    // The parts are joined as HTML. Names of levels are plain text and get escaped, while the
    // comment is passed on as it is.
    const parts = [
      ...(await this.describeLevels(work, siteId)).map((text) => this.textUtils.escapeHTML(text)),
      String(work.values.plugindata?.[COMMENTS_FIELD] ?? ''),
      ...this.describeOthers(work.values.plugindata),
    ];

    return {
      name: `${name}: ${this.textUtils.escapeHTML(work.username)}`,
      link,
      text: parts.filter(Boolean).join('<br>'),
    };
  }

  /** What was written in the fields of plugins that only the site knows. */
  private describeOthers(fields: AddonModAssignPluginData = {}): string[] {
    // Values that are not strings, such as numbers or objects, are left out.
    return Object.entries(fields)
      .filter(([name, value]) => !OWN_FIELDS.has(name) && typeof value === 'string')
      .map(([, value]) => this.textUtils.escapeHTML(value as string));
  }

  /** Grade and outcomes as the grader has seen them: the numbers of levels say nothing to anybody. */
  private async describeLevels(
    { assignid, userid, values }: AddonModAssignGradeWork,
    siteId: string,
  ): Promise<string[]> {
    const { grade, outcomes = [] } = values;
    // Without a status the names of the options are unknown: outcomes become empty and are
    // filtered out later, and a grade appears as a number.
    const status = await this.assignments
      .getSubmissionStatus(assignid, userid, siteId, { lastKnown: true })
      .catch((): AddonModAssignSubmissionStatusRecord => ({}));
    const noGrade = this.translate.instant('addon.mod_assign.nograde');
    const chosen = outcomes.map(({ itemnumber, value }) => {
      const outcome = status.outcomes?.find((candidate) => candidate.itemnumber === itemnumber);

      // Options count from 1, so value 2 is `options[1]`. For 0 the index is -1, which finds
      // nothing and gives the words for no grade.
      return outcome ? `${outcome.name}: ${outcome.options[value - 1] ?? noGrade}` : '';
    });
    // Undefined means that the grade was not touched, whereas null means that it was taken away
    // and is named below.
    if (grade === undefined) {
      return chosen;
    }
    // On a scale, grade 3 is `scale[2]`. Grade 0 skips the lookup and is written as a number.
    const given = grade && status.grading?.scale?.[grade - 1];

    return [grade === null ? noGrade : given || writeGrade(grade, this.translate.locale), ...chosen];
  }

  private async sendSubmission(
    { assignid, typed, filesfield, timemodified, editid, submitted, accepted, ...work }: AddonModAssignSubmissionWork,
    { write, uploadFiles }: CoreOfflineSending,
  ): Promise<AddonModAssignSubmissionStatusRecord> {
    // Stays undefined when the work only hands in, and the site then leaves the content as it is.
    const plugindata = typed ? fromFields(typed) : work.plugindata;

    return write('mod_assign_save_submission', {
      assignid,
      plugindata: filesfield ? { ...plugindata, [filesfield]: await uploadFiles() } : plugindata,
      timemodified,
      editid,
      submit: submitted,
      acceptstatement: accepted,
    });
  }

  /** The list of submissions may be long, so its row follows without the others. */
  private async sendGrade(
    { assignid, userid, values, attemptnumber, timemodified, teammodified, editid }: AddonModAssignGradeWork,
    { site, write }: CoreOfflineSending,
  ): Promise<AddonModAssignSubmissionStatusRecord> {
    // The values come first, so that none of them can replace the fields that identify the grade.
    const status = await write('mod_assign_save_grade', {
      ...values,
      assignid,
      userid,
      attemptnumber,
      timemodified,
      teammodified,
      editid,
    });
    const gradingstatus = status.lastattempt?.gradingstatus ?? '';
    // Checks the type because 0 is a grade too; null is none.
    const isGraded = typeof status.grading?.grade === 'number' || !!status.feedback?.advancedgrade;
    const needsgrading = takesGrade(status.grading) && status.submission?.status === 'submitted' && !isGraded;
    // Either choice can change more than this one row, so the whole list has to be fetched again.
    if (values.applytoall || values.addattempt) {
      await site.invalidate('mod_assign_get_submissions', { assignid });
    }
    await site.amendWsCache('mod_assign_get_submissions', { assignid }, ({ submissions }) => {
      const row = submissions.find(({ submitid }) => submitid === userid);
      // If the learner isn't in the stored list, the values go into an object that nobody keeps.
      Object.assign(row ?? {}, { gradingstatus, needsgrading });
    });

    return status;
  }
}
