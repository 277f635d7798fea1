/*
 * Keeps grades in memory, one list for each practice world, and turns them into the records that
 * graders and learners read. A grade belongs to a user, an assignment and an attempt, and the
 * attempt number comes from the submissions, so a read without an explicit attempt follows the
 * newest submission. Users who may grade see the record of the last attempt, while others see the
 * newest released one. saveGrade finishes its checks before it changes anything, then writes to
 * the user and, if asked, to the team mates, notifies them, and may open another attempt.
 */
import type { CoreSiteFile } from '@classes/attachment';
import { type PracticeContext, may, maySee } from '@site/practice';
import type { PracticeWorld } from '@site/world';

import type {
  AddonModAssignAdvancedGradeRecord,
  AddonModAssignFeedbackRecord,
  AddonModAssignGradeValues,
  AddonModAssignGradingRecord,
  AddonModAssignOutcomeGradeRecord,
  AddonModAssignParticipantRecord,
} from '../server';
import {
  type PracticeAssignmentPlace,
  attemptsOf,
  membersOf,
  openSubmission,
  refuse,
  studentsOf,
  summaryOf,
  teamsOf,
} from './assignments';

/** What a teacher has said to one attempt of a user. */
export interface PracticeGrade {
  /**
   * The module's instance, not its id; lookups compare it with `place.module.instance`.
   */
  assign: number;
  user: number;
  /**
   * Counts from 0, like the attempt of a submission. Together with assign and user it identifies
   * the record.
   */
  attempt: number;
  /**
   * Null while no number is given. 0 is a real grade, so test against null and not for truthiness.
   */
  grade: number | null;
  timemodified: number;
  /**
   * Id of the edit that wrote the record last. saveGrade compares it to let the same edit through
   * again.
   */
  editid?: string;
  grader: number;
  comment: string;
  /** What was given through plugins that only this site has, by their names. */
  others?: Record<string, string>;
  /**
   * Annotated PDFs and other feedback files share this list; filesOf tells them apart by file
   * name.
   */
  files: CoreSiteFile[];
  /**
   * Chosen values by item number, which is 1000 plus the position of the outcome in the
   * assignment, as outcomesOf builds it.
   */
  outcomes: Record<number, number>;
  rubric?: AddonModAssignAdvancedGradeRecord;
  /** Of the marking workflow. */
  state: string;
}

const NAMES: Record<string, string> = {
  comments: 'Feedback comments',
  editpdf: 'Annotated PDF',
  file: 'Feedback files',
  stars: 'Stars',
};

const grades = new WeakMap<PracticeWorld, PracticeGrade[]>();

/**
 * Hands out the live list and not a copy: addGrade pushes into it, so callers must not sort or
 * empty it.
 */
export function gradesAt(world: PracticeWorld): PracticeGrade[] {
  if (!grades.has(world)) {
    grades.set(world, []);
  }

  return grades.get(world)!;
}

function lastAttempt(userId: number, place: PracticeAssignmentPlace, world: PracticeWorld): number {
  // Without a submission this is 0, the number that openSubmission gives to the first one. A grade
  // given before anything was handed in therefore belongs to that first attempt.
  return attemptsOf(userId, place, world).at(-1)?.attempt ?? 0;
}

export function gradeOf(
  userId: number,
  place: PracticeAssignmentPlace,
  world: PracticeWorld,
  attempt = lastAttempt(userId, place, world),
): PracticeGrade | undefined {
  return gradesAt(world).find(
    (grade) => grade.assign === place.module.instance && grade.user === userId && grade.attempt === attempt,
  );
}

/** What a learner may read: what was said to the last attempt, until there is something to a newer one. */
function lastReleased(userId: number, place: PracticeAssignmentPlace, world: PracticeWorld): PracticeGrade | undefined {
  // The filter yields a new array, so sorting it leaves the stored list in its order. With
  // released grades for attempts 0 and 1 and an unreleased one for attempt 2, the result is that
  // of attempt 1.
  return gradesAt(world)
    .filter((grade) => grade.assign === place.module.instance && grade.user === userId && isReleased(grade, place))
    .sort((first, second) => second.attempt - first.attempt)[0];
}

export function addGrade(
  userId: number,
  place: PracticeAssignmentPlace,
  world: PracticeWorld,
  more: Partial<PracticeGrade> = {},
): PracticeGrade {
  // Values in `more` win over the defaults because they are spread last. The defaults are still
  // evaluated, so the user 'ada' is looked up even when `more` names another grader.
  const grade: PracticeGrade = {
    assign: place.module.instance,
    user: userId,
    attempt: lastAttempt(userId, place, world),
    grade: null,
    timemodified: world.time,
    grader: world.getUser('ada')!.id,
    comment: '',
    files: [],
    outcomes: {},
    state: 'notmarked',
    ...more,
  };
  gradesAt(world).push(grade);

  return grade;
}

/** Stands for a learner whose name graders may not know. It says nothing of the name. */
export function participantNumber(userId: number, { module }: PracticeAssignmentPlace): number {
  // For user 5 in instance 3 this is 1000 + (39595 + 3) % 900007 = 40598. The factor and the
  // modulus share no divisor, so within one assignment user ids below 900007 never collide, which
  // findParticipant needs to get back from number to user.
  return 1000 + ((userId * 7919 + module.instance) % 900007);
}

/** Whom a grader means. */
export function findParticipant(id: number, place: PracticeAssignmentPlace, { user }: PracticeContext): number {
  // An id of 0 means the caller, and the caller's own id is accepted even when grading is blind.
  if (!id || id === user.id) {
    return user.id;
  }

  // With blind marking the id is a participant number, found by computing the number of each
  // student; one that matches nobody gives 0. Otherwise it is already a user id.
  return place.module.data.blindmarking
    ? (studentsOf(place).find((student) => participantNumber(student, place) === id) ?? 0)
    : id;
}

function isReleased({ state }: PracticeGrade, { module }: PracticeAssignmentPlace): boolean {
  // Without the workflow every grade counts as released, whatever its state says.
  return !module.data.workflow || state === 'released';
}

export function gradingStatusOf(userId: number, place: PracticeAssignmentPlace, world: PracticeWorld): string {
  const grade = gradeOf(userId, place, world);
  if (place.module.data.workflow) {
    return grade?.state ?? 'notmarked';
  }

  return isGraded(grade) ? 'graded' : 'notgraded';
}

/** Otherwise there are only comments. */
function takesGrade({ module: { data } }: PracticeAssignmentPlace): boolean {
  // An unset grade means the usual maximum of 100 and so takes grades; just an explicit 0 without
  // a scale does not.
  return !!data.scale || data.grade !== 0;
}

function isGraded(grade?: PracticeGrade): boolean {
  // A grade of 0 counts and so does a filled rubric without a number, but a comment alone does
  // not.
  return !!grade && (grade.grade !== null || !!grade.rubric);
}

export function participantsOf(
  place: PracticeAssignmentPlace,
  context: PracticeContext,
): AddonModAssignParticipantRecord[] {
  const { world } = context;
  const { blindmarking } = place.module.data;

  return studentsOf(place)
    .filter((id) => maySee(id, place, context))
    .map((id): AddonModAssignParticipantRecord => {
      const { fullname, profileimageurl } = summaryOf(context, world.getUser(id)!);
      const number = participantNumber(id, place);
      const teams = teamsOf(id, place);
      const submission = attemptsOf(id, place, world).at(-1);
      const grade = gradeOf(id, place, world);
      const status = submission?.status ?? 'new';

      // Work handed in at 300 and graded at 200 needs grading again; with equal times it does not.
      // Blind records carry no name, so the sort below compares empty strings and keeps the order
      // of the participants.
      return {
        ...(blindmarking
          ? { submitid: number, blindid: number }
          : { submitid: id, userfullname: fullname, profileimageurl }),
        ...(teams.length === 1 && { groupname: teams[0].name }),
        groupids: place.course.groups.filter(({ members }) => members.has(id)).map((group) => group.id),
        status,
        gradingstatus: gradingStatusOf(id, place, world),
        needsgrading:
          takesGrade(place) &&
          status === 'submitted' &&
          (!isGraded(grade) || grade!.timemodified < submission!.timemodified),
      };
    })
    .sort((first, second) => (first.userfullname ?? '').localeCompare(second.userfullname ?? ''));
}

/** What is said of a grade to its owner and to those who grade. */
export function feedbackOf(
  userId: number,
  place: PracticeAssignmentPlace,
  context: PracticeContext,
): AddonModAssignFeedbackRecord | undefined {
  const { data } = place.module;
  const isGrader = may('assign:grade', place, context);
  // gradeOf is called without an attempt here, so its default picks the last one.
  const grade = (isGrader ? gradeOf : lastReleased)(userId, place, context.world);
  // A learner without a released grade gets nothing at all, whereas a grader gets a record with
  // empty values to fill in.
  if (!isGrader && !grade) {
    return undefined;
  }
  const grader = grade && context.world.getUser(grade.grader)!;

  return {
    gradefordisplay: describeGrade(grade, place),
    ...(grade?.rubric && { advancedgrade: grade.rubric }),
    gradeddate: grade?.timemodified ?? 0,
    ...(grader && (isGrader || !data.hidegrader) && { grader: summaryOf(context, grader) }),
    plugins: (data.feedback ?? ['comments']).map((type) => ({
      type,
      name: NAMES[type],
      ...(type === 'comments' && { texts: [{ name: type, text: grade?.comment ?? '', source: grade?.comment ?? '' }] }),
      ...(grade?.others?.[type] && { texts: [{ name: type, text: grade.others[type] }] }),
      ...(['editpdf', 'file'].includes(type) && { fileareas: [{ area: type, files: filesOf(grade, type, context) }] }),
    })),
  };
}

function filesOf(grade: PracticeGrade | undefined, type: string, { site }: PracticeContext): CoreSiteFile[] {
  const isAnnotated = ({ filename = '' }: CoreSiteFile): boolean => filename.endsWith('.pdf');

  // Names ending in .pdf go to 'editpdf' and the rest, nameless files included, to 'file'. Each
  // file is copied before its address is built, so the stored path stays as it was for the next
  // read.
  return (grade?.files ?? [])
    .filter((file) => isAnnotated(file) === (type === 'editpdf'))
    .map((file) => ({ ...file, fileurl: site.fileUrl(file.fileurl!) }));
}

export function describeGrade(grade: PracticeGrade | undefined, { module }: PracticeAssignmentPlace): string {
  const { scale, grade: maximum = 100 } = module.data;

  // Levels of a scale count from 1, so grade 2 shows `scale[1]`. Without a scale 45 shows as "45 /
  // 100", and 0 is shown too because the type is checked and not the truth of the value.
  return typeof grade?.grade === 'number' ? (scale ? scale[grade.grade - 1] : `${grade.grade} / ${maximum}`) : '';
}

export function gradingOf(
  userId: number,
  place: PracticeAssignmentPlace,
  context: PracticeContext,
): AddonModAssignGradingRecord {
  const { site, world } = context;
  const { data } = place.module;
  const grade = gradeOf(userId, place, world);
  const attempts = attemptsOf(userId, place, world);
  // Attempts are numbered from 0, so `attempts.length - 2` below is the one before the reopened
  // attempt: with two attempts it is attempt 0.
  const isReopened = attempts.at(-1)?.status === 'reopened';
  // Until something is handed in anew, the last grade is the one that counts.
  const counting = grade?.grade ?? (isReopened ? gradeOf(userId, place, world, attempts.length - 2)?.grade : undefined);
  // An overridden grade wins, even when it is 0.
  const gradebookgrade = data.overridden?.[userId] ?? counting ?? null;
  const mates = matesOf(userId, place, world).flatMap((id) => gradeOf(id, place, world) ?? []);

  // The team part is left out when no mate has a grade, since Math.max of nothing would be
  // -Infinity. An unset or negative maxattempts means no limit; with 3, a manual reopening is
  // possible after the second attempt but not after the third.
  return {
    method: data.rubric ? 'rubric' : 'simple',
    maxgrade: data.grade ?? 100,
    ...(data.scale && { scale: data.scale }),
    grade: grade?.grade ?? null,
    gradebookgrade,
    locked: data.overridden?.[userId] !== undefined,
    timemodified: grade?.timemodified ?? 0,
    ...(mates.length && {
      team: {
        timemodified: Math.max(...mates.map(({ timemodified }) => timemodified)),
        given: mates.map((given) => ({
          name: data.blindmarking
            ? String(participantNumber(given.user, place))
            : summaryOf(context, world.getUser(given.user)!).fullname,
          grade: describeGrade(given, place),
          hascomment: !!given.comment,
        })),
      },
    }),
    cansave: may('assign:savegrade', place, context),
    canaddattempt:
      data.attemptreopenmethod === 'manual' &&
      attempts.length > 0 &&
      attempts.at(-1)!.status !== 'reopened' &&
      (data.maxattempts === undefined || data.maxattempts < 0 || attempts.length < data.maxattempts),
    url: `${site.url}/module?id=${place.module.id}`,
  };
}

/** The others who hand in together with a user. */
function matesOf(userId: number, place: PracticeAssignmentPlace, world: PracticeWorld): number[] {
  // The team is read from the newest submission, so there are no mates until the team has one.
  const [own] = place.module.data.teamsubmission ? attemptsOf(userId, place, world).slice(-1) : [];

  return own ? membersOf(own, place).filter((member) => member !== userId) : [];
}

export function outcomesOf(
  userId: number,
  place: PracticeAssignmentPlace,
  context: PracticeContext,
): AddonModAssignOutcomeGradeRecord[] {
  const isGrader = may('assign:grade', place, context);
  const grade = (isGrader ? gradeOf : lastReleased)(userId, place, context.world);
  const isShown = isGrader || !!grade;

  // Item numbers follow the order of the configured outcomes, so reordering these would attach
  // stored choices to other outcomes. A `selected` of 0 means that nothing was chosen.
  return (isShown ? (place.module.data.outcomes ?? []) : []).map(({ name, options }, index) => ({
    name,
    options,
    itemnumber: 1000 + index,
    selected: grade?.outcomes[1000 + index] ?? 0,
  }));
}

export function saveGrade(
  userId: number,
  values: AddonModAssignGradeValues & {
    attemptnumber?: number;
    timemodified: number;
    teammodified?: number;
    editid: string;
  },
  place: PracticeAssignmentPlace,
  context: PracticeContext,
): void {
  const { world, user } = context;
  const { data } = place.module;
  const last = lastAttempt(userId, place, world);
  const { attemptnumber: attempt = last } = values;
  const known = gradeOf(userId, place, world, attempt);
  // An older attempt is accepted just when its grade already carries this edit id, as when a save
  // that also opened a new attempt is sent again.
  if (attempt !== last && known?.editid !== values.editid) {
    refuse('There is another attempt since you opened this. Nothing was graded.', 'grademodified');
  }
  // A different time means that somebody saved in between, unless that was this very edit.
  if (known && known.timemodified !== values.timemodified && known.editid !== values.editid) {
    const { fullname } = summaryOf(context, world.getUser(known.grader)!);
    const given = describeGrade(known, place);
    refuse(
      `${fullname} has graded this since you opened it${given && `: ${given}`}. Nothing was replaced.`,
      'grademodified',
    );
  }
  // Must stay ahead of the loop below, because a refusal throws and would otherwise leave some
  // members changed.
  checkGrade(userId, values.grade, place);

  const mates = values.applytoall ? matesOf(userId, place, world) : [];
  // Without teammodified the limit is 0, so any mate's grade from another edit with a later time
  // stops the save.
  const unseen = mates
    .map((mate) => gradeOf(mate, place, world, attempt))
    .find((grade) => grade && grade.timemodified > (values.teammodified ?? 0) && grade.editid !== values.editid);
  if (unseen) {
    const { fullname } = summaryOf(context, world.getUser(unseen.grader)!);
    refuse(
      `${fullname} has graded another member of this team since you opened it. Nothing was replaced.`,
      'grademodified',
    );
  }
  const members = [userId, ...mates];
  for (const member of members) {
    // A new record starts at time 0 so that the time set further down becomes the current world
    // time and not one second more.
    const grade =
      gradeOf(member, place, world, attempt) ?? addGrade(member, place, world, { attempt, timemodified: 0 });
    // Undefined leaves the grade alone, while null clears it. checkGrade has looked at the first
    // user only, so this keeps the overridden grades of mates; their comments and outcomes are
    // still updated.
    if (values.grade !== undefined && data.overridden?.[member] === undefined) {
      grade.grade = values.grade;
    }
    values.outcomes?.forEach(({ itemnumber, value }) => (grade.outcomes[itemnumber] = value));
    // A missing comment keeps the old one, and an empty one erases it.
    if (values.plugindata && 'comments' in values.plugindata) {
      grade.comment = String(values.plugindata['comments']);
    }
    for (const type of data.feedback ?? []) {
      if (values.plugindata && `${type}_text` in values.plugindata) {
        grade.others = { ...grade.others, [type]: String(values.plugindata[`${type}_text`]) };
      }
    }
    grade.grader = user.id;
    grade.editid = values.editid;
    // The time grows with each save even if the world's clock stands still: at 500, a grade last
    // changed at 500 gets 501. The comparison of times above relies on this.
    grade.timemodified = Math.max(world.time, grade.timemodified + 1);
    if (isReleased(grade, place)) {
      world.notify(member, {
        useridfrom: user.id,
        subject: `${place.module.name} has been graded`,
        mobiletext: grade.comment,
        component: 'mod_assign',
        eventtype: 'assign_notification',
        contexturl: `/module?id=${place.module.id}`,
        courseid: place.course.id,
      });
    }
  }
  // Runs after the grades are written, so they stay with the old attempt. One call is enough for a
  // team, whose members share the submission.
  if (values.addattempt && attempt === last && gradingOf(userId, place, context).canaddattempt) {
    openSubmission(userId, place, world, { status: 'reopened', timemodified: world.time });
  }
}

function checkGrade(userId: number, grade: number | null | undefined, { module }: PracticeAssignmentPlace): void {
  const { scale, grade: maximum = 100, overridden, rubric } = module.data;
  // Leaving the grade out passes even where it is locked, so comments can still be saved beside a
  // rubric or an overridden grade.
  if (grade === undefined) {
    return;
  }
  if (rubric || overridden?.[userId] !== undefined) {
    refuse('This grade can’t be changed here.', 'gradelocked');
  }
  // Null is allowed and clears the grade. A scale of four levels takes 1 to 4; without a scale the
  // range runs from 0 to the maximum, both included.
  const isPossible = grade === null || (grade >= (scale ? 1 : 0) && grade <= (scale?.length ?? maximum));
  if (!isPossible) {
    refuse(`A grade lies between 0 and ${maximum}.`, 'invalidgrade');
  }
}
