import { type PracticeContext, PracticeError, groupsOf, may, maySee } from '@site/practice';

import { AddonModLessonRetake, toShown } from '../classes/retake';
import type {
  AddonModLessonHead,
  AddonModLessonReportRecord,
  AddonModLessonReportUser,
  AddonModLessonUserRetake,
} from '../server';
import { type PracticeLessonPlace, lessonRecord, retakesOf } from './lessons';

/** Those who have ended an attempt, or whose time has ended it. */
export function reportOf(
  place: PracticeLessonPlace,
  groupid: number,
  context: PracticeContext,
): AddonModLessonReportRecord | null {
  const { course, module } = place;
  const group = groupid ? groupsOf(place, context).find(({ id }) => id === groupid) : undefined;
  if (groupid && !group) {
    throw new PracticeError('nopermissions', 'You may not see this group.');
  }
  const isShown = (user: number): boolean =>
    course.participants.get(user)?.role === 'student' &&
    maySee(user, place, context) &&
    (!group || group.members.has(user));
  const taken = module.data.retakes.filter(({ user, retake }) => isShown(user) && !retake.isPreview);
  if (!taken.length) {
    return null;
  }
  const { world } = context;
  const ended = taken.map(({ retake }) => endWithTime(retake, world.time)).filter(({ finished }) => finished);
  const scores = ended.flatMap((retake) => retake.getHead(0).grade ?? []);
  const times = ended.map((retake) => retake.getEnd().timetaken);

  return {
    lessonscored: lessonRecord(place).grade > 0,
    numofattempts: ended.length,
    ...statistics(scores, 'score'),
    ...statistics(times, 'time'),
    students: [...new Set(taken.map(({ user }) => user))]
      .map((user) => userRecord(place, user, context))
      .sort((a, b) => a.fullname.localeCompare(b.fullname)),
  } as AddonModLessonReportRecord;
}

/** A user whose attempts the caller may see. */
export function enterUser(place: PracticeLessonPlace, userid: number, context: PracticeContext): void {
  const isOwn = userid === context.user.id;
  if (!isOwn && !(may('lesson:viewreports', place, context) && maySee(userid, place, context))) {
    throw new PracticeError('nopermissions', 'You may not see the attempts of this user.');
  }
  if (!place.course.participants.has(userid)) {
    throw new PracticeError('usernotincourse', 'This user is not in the course.');
  }
}

export function userRecord(
  place: PracticeLessonPlace,
  userId: number,
  { world, site }: PracticeContext,
): AddonModLessonReportUser {
  const user = world.getUser(userId)!;
  const grades = headsFor(place, userId, world.time).map(({ grade = 0 }) => grade);

  return {
    id: userId,
    fullname: `${user.firstname} ${user.lastname}`,
    profileimageurl: user.picture ? site.fileUrl(user.picture) : '',
    bestgrade: Math.max(0, ...grades),
  };
}

/** Learners only find what they have answered themselves. */
export function userRetake(
  place: PracticeLessonPlace,
  userId: number,
  number: number,
  context: PracticeContext,
): AddonModLessonUserRetake {
  const found = retakesOf(place, userId)[number - 1];
  if (!found) {
    throw new PracticeError('retakenotfound', 'This attempt is no longer there.');
  }
  const retake = endWithTime(found, context.world.time);

  const seesAll = may('lesson:viewreports', place, context);
  const pages = retake.contents.pages.filter(({ id }) => seesAll || retake.steps.some(({ pageid }) => pageid === id));

  return {
    retake: retake.getHead(number),
    end: retake.finished && retake.getEnd(),
    pages: pages.map((page) => {
      const { verdict, given } = retake.getAnswer(page.id) ?? {};
      const button = retake.steps.findLast((step) => step.pageid === page.id && step.button)?.button;

      return {
        ...toShown(page),
        given: given ?? (button ? { button } : undefined),
        response: verdict?.outcome.response,
        score: verdict?.iscorrect === undefined ? undefined : { points: verdict.score, maximum: verdict.maximum },
        shares: page.type === 'multichoice' || page.type === 'truefalse' ? sharesOf(place, page.id) : {},
      };
    }),
  };
}

/** Which part of all who have answered chose each answer, in percent. */
function sharesOf({ module }: PracticeLessonPlace, pageid: number): Record<number, number> {
  const given = module.data.retakes.flatMap(({ retake }) => retake.getAnswer(pageid)?.given.answers ?? []);
  const total = module.data.retakes.filter(({ retake }) => retake.getAnswer(pageid)).length;
  const page = module.data.versions.flat().find(({ id }) => id === pageid)!;

  return Object.fromEntries(
    page.answers.map(({ id }) => [id, Math.round((given.filter((chosen) => chosen === id).length / total) * 100) || 0]),
  );
}

/** Attempts of a user for those who read reports. */
export function headsFor(place: PracticeLessonPlace, userId: number, now: number): AddonModLessonHead[] {
  return retakesOf(place, userId).map((retake, index) => endWithTime(retake, now).getHead(index + 1));
}

/**
 * What nobody has ended has ended with its time, and counts. It isn't stored: what was answered before may still be on a
 * device without a connection.
 */
function endWithTime(retake: AddonModLessonRetake, now: number): AddonModLessonRetake {
  const { contents, start, isPreview, steps, finished, endtime } = retake;

  return finished || !endtime || endtime > now
    ? retake
    : new AddonModLessonRetake(contents, start, isPreview, steps, { time: endtime, isoutoftime: true });
}

function statistics(values: number[], name: string): Record<string, number | null> {
  const rounded = (value: number): number => Math.round(value * 10) / 10;
  const has = values.length > 0;

  return {
    [`ave${name}`]: has ? rounded(values.reduce((sum, value) => sum + value, 0) / values.length) : null,
    [`high${name}`]: has ? rounded(Math.max(...values)) : null,
    [`low${name}`]: has ? rounded(Math.min(...values)) : null,
  };
}
