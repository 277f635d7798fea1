import type { AddonModLessonAccess, AddonModLessonHead, AddonModLessonRecord, AddonModLessonStart } from '../server';
import { endOf } from './retake';

/** Why a learner can't take a lesson now. */
export type AddonModLessonObstacle = 'notopenyet' | 'closed' | 'noretake';

/** Its time has come, whether its user or the site has ended it or not. In seconds. */
export function isOver({ finish, endtime }: Pick<AddonModLessonHead, 'finish' | 'endtime'>, now: number): boolean {
  return !!finish || (endtime > 0 && now >= endtime);
}

/** When an attempt ends by what the site says now, in seconds; 0 for never, and nothing when it is over. */
export function findEnd(
  { lesson, retakes }: AddonModLessonAccess,
  start: AddonModLessonStart,
  now: number,
): number | undefined {
  const attempt = retakes.find(({ id }) => id === start.id) ?? { endtime: endOf(lesson, start) };

  return isOver(attempt, now) ? undefined : attempt.endtime;
}

/** The attempt that goes on. Teachers may have several. */
export function findOpen(retakes: AddonModLessonHead[], now: number): AddonModLessonHead | undefined {
  return retakes.findLast((retake) => !isOver(retake, now));
}

/** The site and the device decide alike who may begin: what was begun without a connection is not refused later. */
export function findObstacle(
  { available, deadline, retake }: AddonModLessonRecord,
  retakes: AddonModLessonHead[],
  now: number,
): AddonModLessonObstacle | undefined {
  if (available > now) {
    return 'notopenyet';
  }
  if (deadline && deadline <= now) {
    return 'closed';
  }

  return !retake && retakes.some((earlier) => isOver(earlier, now)) ? 'noretake' : undefined;
}
