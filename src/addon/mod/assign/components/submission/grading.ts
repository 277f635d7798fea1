import { Injectable, type OnDestroy, inject } from '@angular/core';
import { Subject } from 'rxjs';

import { CoreError } from '@classes/errors';
import { isSame } from '@classes/versions';
import { CoreForm } from '@components/form/core-form';
import type { CoreUserSummaryRecord } from '@core/user/server';
import { CoreEventsProvider } from '@providers/events';
import type { CoreOfflineItem } from '@providers/offline/queue';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreTextUtilsProvider } from '@providers/utils/text';

import {
  type AddonModAssignGradeEntries,
  type AddonModAssignGradeFormData,
  type AddonModAssignGradeInfoRecord,
  changesSince,
  describeGrading,
  enter,
  entriesOf,
  entriesOfWork,
  takesGrade,
} from '../../classes/grade-form';
import { readGrade } from '../../classes/grade-numbers';
import { COMMENTS_FIELD } from '../../feedback/comments/fields';
import { type AddonModAssignGradeVersion, AddonModAssignProvider } from '../../providers/assign';
import { type AddonModAssignFeedbackDrafts, AddonModAssignFeedbackDelegate } from '../../providers/feedback-delegate';
import { AddonModAssignHelperProvider } from '../../providers/helper';
import {
  type AddonModAssignGradeWork,
  type AddonModAssignTypedGrade,
  AddonModAssignOfflineProvider,
} from '../../providers/offline';
import type {
  AddonModAssignAssignRecord,
  AddonModAssignFeedbackRecord,
  AddonModAssignGradeValues,
  AddonModAssignGradingRecord,
  AddonModAssignSubmissionStatusRecord,
} from '../../server';

/**
 * What a grader enters for one submission, from the first key until it is saved. What was typed outlives newer answers of
 * the site, a reload and the end of the application.
 */
@Injectable()
export class AddonModAssignGrading implements OnDestroy {
  /** The submission, once it has been shown. */
  assign?: AddonModAssignAssignRecord;
  userId = 0;
  feedback?: AddonModAssignFeedbackRecord;
  grading?: AddonModAssignGradingRecord;
  /** The site doesn't say what was given, so nothing can be written over it. */
  isFeedbackUnknown = false;
  /** A grade of this user that the site doesn't have. */
  item?: CoreOfflineItem<AddonModAssignGradeWork>;
  grade: AddonModAssignGradeFormData = describeGrading({}, 'en', '').grade;
  gradeInfo: AddonModAssignGradeInfoRecord = {};
  /** Keeps what was typed, and saves it. Its value has no fields of its own: they show numbers in the user's language. */
  readonly form = new CoreForm<AddonModAssignGradeWork, AddonModAssignSubmissionStatusRecord>({
    offline: inject(AddonModAssignOfflineProvider),
    saved: (answer, { values }) => this.saved(values, answer),
    asksBeforeLeaving: true,
  });
  /** What is typed now would be lost, and whoever saves again can't know yet what the site says. */
  isSubmitting = false;
  /** The user has asked for it in the field itself. */
  readonly saveRequested = new Subject<void>();

  private readonly assignments = inject(AddonModAssignProvider);
  private readonly delegate = inject(AddonModAssignFeedbackDelegate);
  private readonly events = inject(CoreEventsProvider);
  private readonly helper = inject(AddonModAssignHelperProvider);
  private readonly offline = inject(AddonModAssignOfflineProvider);
  private readonly siteId = inject(CoreSitesProvider).getCurrentSiteId();
  private readonly textUtils = inject(CoreTextUtilsProvider);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly subscription = this.delegate.draftsChanged.subscribe(() => this.entered());
  /** What the site has, and what the form began with: that may wait on the device. */
  private known = entriesOf(this.grade, this.gradeInfo);
  private given = this.known;
  /** Of the grade that the user types over. */
  private version = versionOf({});
  private latest = this.version;
  private username = '';
  /** What the fields show of it. */
  private typed?: AddonModAssignTypedGrade;
  /** What the fields showed when it was saved. */
  private sent = { entries: this.given, drafts: {} as AddonModAssignFeedbackDrafts };

  get canSave(): boolean {
    return !!this.grading?.cansave;
  }

  /** Otherwise there are only comments. */
  get takesGrade(): boolean {
    return this.grade.method === 'simple' && takesGrade(this.grading);
  }

  get hasChanged(): boolean {
    return !!Object.keys(this.changes).length || !!Object.keys(this.feedbackDrafts).length;
  }

  /** From now on the user doesn't see what others do. */
  private get isTouched(): boolean {
    return this.hasChanged || !!Object.keys(this.openedFeedback).length;
  }

  private get changes(): Partial<AddonModAssignGradeEntries> {
    return changesSince(this.given, entriesOf(this.grade, this.gradeInfo));
  }

  /** What was opened and left as it was is no change. */
  private get feedbackDrafts(): AddonModAssignFeedbackDrafts {
    return Object.fromEntries(Object.entries(this.openedFeedback).filter(([, data]) => Object.keys(data).length));
  }

  /** What a save says of itself is nobody else's news. */
  private get savedBy(): Partial<AddonModAssignGradeWork> {
    const { attemptnumber, timemodified, teammodified, editid } = this.form.value;

    return this.form.isOpen ? { attemptnumber, timemodified, teammodified, editid } : {};
  }

  private get openedFeedback(): AddonModAssignFeedbackDrafts {
    return this.assign ? this.delegate.getDrafts(this.assign, this.userId, this.siteId) : {};
  }

  ngOnDestroy(): void {
    this.subscription.unsubscribe();
    if (this.isTouched) {
      this.delegate.setDrafts(this.assign!, this.userId, {}, this.siteId);
    }
  }

  /** Shows a newer answer of the site, around what the user has typed. */
  async show(
    assign: AddonModAssignAssignRecord,
    userId: number,
    user: CoreUserSummaryRecord | undefined,
    status: AddonModAssignSubmissionStatusRecord,
    item?: CoreOfflineItem<AddonModAssignGradeWork>,
    askedAt?: number,
  ): Promise<void> {
    const isFirst = !this.assign;
    const { locale } = this.translate;
    const typed = isFirst ? {} : this.changes;
    const isTyping = !isFirst && this.isTouched;
    const noGrade = this.translate.instant('addon.mod_assign.nograde');
    this.assign = assign;
    this.userId = userId;
    this.item = item;
    this.grading = status.grading;
    const plugins = this.canSave ? this.helper.getFeedbackToEdit(assign, status) : undefined;
    this.isFeedbackUnknown = this.canSave && !plugins;
    this.feedback = plugins ? { ...status.feedback, plugins } : status.feedback;
    ({ grade: this.grade, gradeInfo: this.gradeInfo } = describeGrading(status, locale, noGrade));
    this.username = user?.fullname ?? `${this.translate.instant('addon.mod_assign.hiddenuser')} ${userId}`;
    this.known = entriesOf(this.grade, this.gradeInfo);
    if (item && status.grading) {
      enter(entriesOfWork(item.work.values, status.grading, locale), this.grade, this.gradeInfo);
    }
    this.given = entriesOf(this.grade, this.gradeInfo);
    enter(typed, this.grade, this.gradeInfo);
    this.latest = versionOf(status);
    if (!isTyping) {
      this.version = this.latest;
    }
    if (this.canSave) {
      const { scale, maxgrade } = status.grading!;
      await this.form.begin({
        value: { ...this.describeWork(), ...this.savedBy, typed: undefined },
        askedAt,
        seen: {
          submission: status.submission?.timemodified ?? 0,
          levels: scale?.length ? scale : maxgrade,
        },
      });
    }
    this.follow();
  }

  /** Something was typed or chosen. */
  entered(): void {
    if (!this.isTouched) {
      this.version = this.latest;
    }
    const { changes: entries, feedbackDrafts: feedback, version } = this;
    this.typed = this.form.value.typed = this.hasChanged ? { entries, feedback, version } : undefined;
    this.form.noticeChanges();
  }

  /**
   * Saves what was changed, and nothing else. Rejects when an entry is wrong.
   *
   * @returns False when the site refuses it, or the last time isn't over.
   */
  async submit(): Promise<boolean> {
    if (this.isSubmitting) {
      return false;
    }
    this.isSubmitting = true;
    try {
      return await this.submitNow();
    } finally {
      this.isSubmitting = false;
    }
  }

  private async submitNow(): Promise<boolean> {
    if (!this.form.isOpen) {
      // The fields show before that, and a grade is typed quickly.
      await this.form.whenBegun();
    }
    const { assign, userId, version, siteId, form } = this;
    // What was refused a moment ago may not stand among what waits yet.
    const isRefused = !!this.item?.isRefused || !!form.problem;
    if (!assign || !this.canSave || !(this.hasChanged || isRefused)) {
      return true;
    }
    const work = { ...this.describeWork(), values: this.getValues(), ...version };
    this.sent = { entries: entriesOf(this.grade, this.gradeInfo), drafts: this.openedFeedback };
    const value = await form.prepareToSave(this.offline.describeGrade(work, siteId));
    // Both in one moment: `follow` would take the difference for a change.
    this.typed = undefined;
    form.value = value;
    const isSaved = await form.save();
    if (isSaved) {
      // The user may have gone on meanwhile.
      this.entered();
    } else {
      // Whoever saves again has read what the site says, and means it.
      await this.assignments.invalidateSubmissionStatus(assign.id, siteId);
      this.version = versionOf(await this.assignments.getSubmissionStatus(assign.id, userId, siteId));
    }

    return isSaved;
  }

  showAdvancedGrade(): void {
    const { criteria = [] } = this.feedback?.advancedgrade ?? {};
    const escape = (text: string | number = ''): string => this.textUtils.escapeHTML(String(text));
    const rows = criteria.map(
      ({ name, level, score, remark }) =>
        `<h3>${escape(name)}</h3><p>${escape(level)}${score === undefined ? '' : ` (${escape(score)})`}</p><p>${escape(remark)}</p>`,
    );
    this.textUtils.expandText(this.translate.instant('addon.mod_assign.grade'), rows.join(''));
  }

  private getValues(): AddonModAssignGradeValues {
    const { grade, outcomes = {}, ...rest } = changesSince(this.known, entriesOf(this.grade, this.gradeInfo));
    const waiting = this.item?.work.values;
    const plugindata = { ...waiting?.plugindata, ...this.delegate.prepareFeedbackData(this.feedbackDrafts) };
    const isGiven = grade !== undefined || waiting?.grade !== undefined || this.isForOthers(this.grade.grade);
    const chosen = Object.entries(outcomes);
    for (const { itemNumber = 0, selectedId } of this.gradeInfo.outcomes ?? []) {
      if (!(itemNumber in outcomes) && this.isForOthers(selectedId)) {
        chosen.push([String(itemNumber), selectedId]);
      }
    }
    const comments = this.feedback?.plugins?.find(({ type }) => type === COMMENTS_FIELD);
    const comment = comments && this.assignments.getPluginText(comments, true);
    if (!(COMMENTS_FIELD in plugindata) && this.isForOthers(comment)) {
      plugindata[COMMENTS_FIELD] = comment;
    }

    return {
      ...(isGiven && this.takesGrade && !this.grade.disabled && { grade: this.readGrade() }),
      ...(chosen.length && {
        outcomes: chosen.map(([item, value]) => ({ itemnumber: Number(item), value })),
      }),
      ...(Object.keys(plugindata).length && { plugindata }),
      ...(this.assign!.teamsubmission && { applytoall: this.grade.applyToAll }),
      ...(rest.addAttempt && { addattempt: true }),
    };
  }

  /** The rest of the team gets what was given before, too. */
  private isForOthers(given?: string | number): boolean {
    return !!this.assign!.teamsubmission && this.grade.applyToAll && !!given;
  }

  /** An empty field is no grade, which is something else than 0. */
  private readGrade(): number | null {
    const { grade, scale, lang } = this.grade;
    if (scale) {
      return Number(grade) || null;
    }
    if (!String(grade).trim()) {
      return null;
    }
    const number = readGrade(String(grade), lang);
    const maximum = this.gradeInfo.grade ?? Infinity;
    if (number === undefined || number > maximum) {
      throw new CoreError(this.translate.instant('addon.mod_assign.invalidgrade', { $a: { grade, maximum } }));
    }

    return number;
  }

  private saved({ addattempt }: AddonModAssignGradeValues, answer?: AddonModAssignSubmissionStatusRecord): void {
    const { assign, userId, siteId, sent } = this;
    // The switch for the team goes back by itself, which is no change.
    this.given = { ...sent.entries, applyToAll: sent.entries.applyToAll && this.grade.applyToAll };
    if (answer) {
      this.version = this.latest = versionOf(answer);
    }
    if (addattempt) {
      // The next grade is for the new attempt, which is no change of anybody else's.
      this.form.end();
    }
    const opened = Object.entries(this.openedFeedback).filter(([type, data]) => data !== sent.drafts[type]);
    const left = opened.map(([type, data]) => [type, isSame(data, sent.drafts[type]) ? {} : data]);
    this.delegate.setDrafts(assign!, userId, Object.fromEntries(left), siteId);
    // What is left counts as written from now on.
    this.typed = this.form.value.typed = undefined;
    this.events.trigger(AddonModAssignProvider.GRADED_EVENT, { assignmentId: assign!.id, userId }, siteId);
  }

  private describeWork(): AddonModAssignGradeWork {
    const { assign, userId, username } = this;

    return {
      kind: 'grade',
      assignid: assign!.id,
      courseid: assign!.course,
      userid: userId,
      username,
      values: {},
      attemptnumber: 0,
      timemodified: 0,
      editid: '',
    };
  }

  /** Brings back what was typed another time, and takes away what was discarded. */
  follow(): void {
    const { typed } = this.form.value;
    if (this.form.isOpen && typed !== this.typed) {
      this.typed = typed;
      this.version = typed?.version ?? this.latest;
      enter({ ...this.given, ...typed?.entries }, this.grade, this.gradeInfo);
      this.delegate.setDrafts(this.assign!, this.userId, typed?.feedback, this.siteId);
    }
  }
}

function versionOf({ grading, submission }: AddonModAssignSubmissionStatusRecord): AddonModAssignGradeVersion {
  return {
    timemodified: grading?.timemodified ?? 0,
    teammodified: grading?.team?.timemodified,
    attemptnumber: submission?.attemptnumber ?? 0,
  };
}
