import { type PracticeContext, PracticeError, groupsOf, may, maySee } from '@site/practice';

import { toShown } from '../classes/retake';
import type { AddonModLessonRetake } from '../classes/retake';
import type { AddonModLessonReportRecord, AddonModLessonReportUser, AddonModLessonUserRetake } from '../server';
import { type PracticeLessonPlace, headsOf, lessonRecord, retakesOf } from './lessons';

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
  const ended = taken.flatMap(({ retake }) => endedHead(retake, world.time) ?? []);
  const scores = ended.flatMap(({ grade }) => grade ?? []);
  const times = ended.map(({ timetaken }) => timetaken);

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
  const grades = headsOf(place, userId).map(({ grade = 0 }) => grade);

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
  const retake = retakesOf(place, userId)[number - 1];
  if (!retake) {
    throw new PracticeError('retakenotfound', 'This attempt is no longer there.');
  }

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

function endedHead(retake: AddonModLessonRetake, now: number): { grade?: number; timetaken: number } | undefined {
  const { endtime, finished, start } = retake;
  const end = finished?.time ?? (endtime && endtime <= now ? endtime : 0);

  return end ? { grade: retake.getHead(0).grade, timetaken: end - start.timestart } : undefined;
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
