import { type PracticeContext, PracticeError, type PracticePlace, enterInstance, may } from '@site/practice';
import type { PracticeModule, PracticeUser, PracticeWorld } from '@site/world';

import { findObstacle, isOver } from '../classes/access';
import { AddonModLessonContents, AddonModLessonFault, AddonModLessonRetake } from '../classes/retake';
import type {
  AddonModLessonAccess,
  AddonModLessonHead,
  AddonModLessonPage,
  AddonModLessonPlace,
  AddonModLessonRecord,
  AddonModLessonRetakeRecord,
  AddonModLessonTaking,
} from '../server';

/** A lesson as the site keeps it. */
export interface PracticeLesson {
  settings: Partial<AddonModLessonRecord>;
  /** Every version is kept: attempts end in the one in which they were begun. */
  versions: AddonModLessonPage[][];
  password?: string;
  /** Who has given the password. */
  unlocked: Set<number>;
  retakes: { user: number; retake: AddonModLessonRetake }[];
  /** The site didn't know its own address when the lesson was written. */
  isAddressed?: boolean;
}

export interface PracticeLessonPlace extends Omit<PracticePlace, 'module'> {
  module: Omit<PracticeModule, 'data'> & { data: PracticeLesson };
}

/** What lessons are unless their teacher wants it otherwise. */
const USUAL = {
  available: 0,
  deadline: 0,
  timelimit: 0,
  retake: true,
  maxtries: 1,
  tryagain: false,
  feedback: true,
  ongoing: false,
  progressbar: true,
  displaymenu: false,
  slideshow: false,
  width: 640,
  height: 480,
  grade: 10,
  minquestions: 0,
  mintime: 0,
  review: true,
  allowoffline: true,
};

export function enterLesson(lessonid: number, context: PracticeContext, password?: string): PracticeLessonPlace {
  const place = enterInstance('lesson', lessonid, context) as PracticeLessonPlace;
  const { data } = place.module;
  if (!data.isAddressed) {
    data.isAddressed = true;
    writeAddresses([data.versions, data.settings], context.site.url);
  }
  if (data.password && password === data.password) {
    data.unlocked.add(context.user.id);
  }

  return place;
}

/** Attempts hold the same pages, so they are changed in place. */
function writeAddresses(part: Record<string, unknown> | unknown[], url: string): void {
  for (const [name, value] of Object.entries(part)) {
    if (typeof value === 'string') {
      (part as Record<string, unknown>)[name] = value.replaceAll('@@SITE@@', url);
    } else if (value && typeof value === 'object') {
      writeAddresses(value as Record<string, unknown>, url);
    }
  }
}

/** The same for those who have given the password, or needn't. */
export function openLesson(lessonid: number, context: PracticeContext, password?: string): PracticeLessonPlace {
  const place = enterLesson(lessonid, context, password);
  if (isLocked(place, context)) {
    throw new PracticeError('passwordneeded', 'This lesson has a password. Please enter it first.');
  }

  return place;
}

export function isLocked(place: PracticeLessonPlace, context: PracticeContext): boolean {
  const { password, unlocked } = place.module.data;

  return !!password && !unlocked.has(context.user.id) && !may('lesson:manage', place, context);
}

export function lessonRecord({ course, module }: PracticeLessonPlace): AddonModLessonRecord {
  const { settings, versions } = module.data;

  return {
    ...USUAL,
    ...settings,
    id: module.instance,
    course: course.id,
    coursemodule: module.id,
    name: module.name,
    intro: module.description ?? '',
    version: versions.length,
  };
}

export function contentsOf(place: PracticeLessonPlace, version: number): AddonModLessonContents {
  const pages = place.module.data.versions[version - 1];
  if (!pages) {
    throw new PracticeError('lessonchanged', 'This lesson has been changed. Attempts at the old one no longer count.');
  }

  return new AddonModLessonContents(lessonRecord(place), pages);
}

export function retakesOf(place: PracticeLessonPlace, userId: number): AddonModLessonRetake[] {
  return place.module.data.retakes
    .filter(({ user }) => user === userId)
    .map(({ retake }) => retake)
    .sort((a, b) => a.start.timestart - b.start.timestart);
}

export function headsOf(place: PracticeLessonPlace, userId: number): AddonModLessonHead[] {
  return retakesOf(place, userId).map((retake, index) => retake.getHead(index + 1));
}

export function accessTo(place: PracticeLessonPlace, context: PracticeContext): AddonModLessonAccess {
  const askpassword = isLocked(place, context);
  const { mediafile, ...lesson } = lessonRecord(place);

  return {
    lesson: askpassword ? lesson : { ...lesson, mediafile },
    askpassword,
    canmanage: may('lesson:manage', place, context),
    canviewreports: may('lesson:viewreports', place, context),
    cantake: may('lesson:manage', place, context) || may('lesson:take', place, context),
    retakes: headsOf(place, context.user.id),
  };
}

export function findRetake(place: PracticeLessonPlace, context: PracticeContext, id: string): AddonModLessonRetake {
  const retake = retakesOf(place, context.user.id).find(({ start }) => start.id === id);
  if (!retake) {
    throw new PracticeError('retakenotfound', 'This attempt is no longer there.');
  }

  return retake;
}

export function placeOf(
  retake: AddonModLessonRetake,
  place: PracticeLessonPlace,
  { world, user }: PracticeContext,
): AddonModLessonPlace {
  return retake.getPlace(world.milliseconds, retakesOf(place, user.id).indexOf(retake) + 1);
}

export function retakeRecord(
  retake: AddonModLessonRetake,
  place: PracticeLessonPlace,
  context: PracticeContext,
): AddonModLessonRetakeRecord {
  return { ...placeOf(retake, place, context), steps: retake.steps };
}

/** All of it counts or nothing does, and what the site has already counts once. */
export function takeSteps(
  { lessonid, password, retake: start, from, steps, finish }: AddonModLessonTaking,
  context: PracticeContext,
): AddonModLessonPlace {
  const place = openLesson(lessonid, context, password);
  const { data } = place.module;
  const isPreview = may('lesson:manage', place, context);
  if (!isPreview && !may('lesson:take', place, context)) {
    throw new PracticeError('nopermissions', 'You may not take this lesson.');
  }
  const known = retakesOf(place, context.user.id).find(({ start: { id } }) => id === start.id);
  if (!known) {
    checkStart(place, context, start, !!finish);
  }
  const before = known?.steps ?? [];
  const isOther = steps.some((step, index) => {
    const taken = before[from + index];

    // Where the time runs out on two devices, both answers are of the last moment.
    return taken && (taken.time !== step.time || taken.pageid !== step.pageid || taken.text !== step.text);
  });
  const isNew = from + steps.length > before.length || (!!finish && !known?.finished);
  if (from > before.length || isOther || (isNew && from + steps.length < before.length)) {
    throw new PracticeError(
      'wentonelsewhere',
      'This attempt has gone on elsewhere, perhaps on another device. What was answered here meanwhile does not count.',
    );
  }
  const { world, user } = context;
  const retake =
    known ??
    new AddonModLessonRetake(
      contentsOf(place, start.version),
      { ...start, timestart: Math.min(start.timestart, world.time) },
      isPreview,
    );
  const { finished } = retake;
  const count = before.length;
  try {
    steps.slice(count - from).forEach((step) => retake.take(step));
  } catch (error) {
    if (known) {
      const { contents, start: begun } = known;
      replace(data, known, new AddonModLessonRetake(contents, begun, isPreview, before.slice(0, count), finished));
    }
    throw error instanceof AddonModLessonFault ? new PracticeError(error.code, FAULTS[error.code]) : error;
  }
  if (finish) {
    retake.finish({ ...finish, time: Math.min(finish.time, world.time) });
  }
  if (!known) {
    data.retakes.push({ user: user.id, retake });
  }
  if (retake.finished && place.module.completion === 2 && !isPreview) {
    world.setCompletion(user.id, place.module.id, 1);
  }

  return placeOf(retake, place, context);
}

const FAULTS: Record<AddonModLessonFault['code'], string> = {
  noanswer: 'There is no answer to this question yet.',
  wrongpage: 'This answer belongs to another page than the one that comes now.',
  nojump: 'This page can only be reached on the way through the lesson.',
  over: 'This attempt has been ended before, perhaps on another device.',
};

function replace(data: PracticeLesson, old: AddonModLessonRetake, retake: AddonModLessonRetake): void {
  data.retakes.find((entry) => entry.retake === old)!.retake = retake;
}

/** Whoever begins without a connection is asked the same questions later, for the time at which it was. */
function checkStart(
  place: PracticeLessonPlace,
  context: PracticeContext,
  { timestart }: { timestart: number },
  isFinished: boolean,
): void {
  if (may('lesson:manage', place, context)) {
    return;
  }
  const { world, user } = context;
  const retakes = headsOf(place, user.id);
  const obstacle = findObstacle(lessonRecord(place), retakes, Math.min(timestart, world.time));
  if (obstacle) {
    throw new PracticeError(obstacle, OBSTACLES[obstacle]);
  }
  const open = retakes.find((retake) => !isOver(retake, world.time));
  if (open && (!isFinished || !lessonRecord(place).retake)) {
    throw new PracticeError(
      'retakeopen',
      'You have begun this lesson elsewhere, perhaps on another device. It is taken one attempt at a time.',
    );
  }
}

const OBSTACLES = {
  notopenyet: 'This lesson is not open yet.',
  closed: 'This lesson was closed when the attempt began.',
  noretake: 'This lesson can be taken once, and you have taken it, perhaps on another device.',
};

/** Changes the pages. Who is in the middle of the lesson goes on with the old ones. */
export function changePages(
  world: PracticeWorld,
  module: Pick<PracticeModule, 'id'>,
  change: (pages: AddonModLessonPage[]) => AddonModLessonPage[],
): void {
  const { module: kept } = world.getModule(module.id) as PracticeLessonPlace;
  kept.data.versions.push(change(structuredClone(kept.data.versions.at(-1)!)));
  kept.timemodified = world.time;
}

export function changeSettings(
  world: PracticeWorld,
  module: Pick<PracticeModule, 'id'>,
  settings: Partial<AddonModLessonRecord>,
): void {
  const place = world.getModule(module.id) as PracticeLessonPlace;
  const { data } = place.module;
  Object.assign(data.settings, settings);
  place.module.timemodified = world.time;
  // What was set for the lesson holds for attempts, too.
  data.retakes = data.retakes.map(({ user, retake: { contents, start, steps, finished, isPreview } }) => ({
    user,
    retake: new AddonModLessonRetake(
      new AddonModLessonContents(lessonRecord(place), contents.pages),
      start,
      isPreview,
      steps,
      finished,
    ),
  }));
}

/** When the time has ended an attempt to which its user never came back, in seconds; 0 for none. */
export function endedByTime({ retakes }: PracticeLesson, userId: number, now: number): number {
  const ended = retakes.find(
    ({ user, retake }) => user === userId && !retake.finished && retake.endtime > 0 && retake.endtime <= now,
  );

  return ended?.retake.endtime ?? 0;
}

/** Who takes a lesson at this moment. */
export function takersOf(world: PracticeWorld, module: PracticeModule): PracticeUser[] {
  const { retakes } = module.data as PracticeLesson;

  return retakes.filter(({ retake }) => !retake.finished).map(({ user }) => world.getUser(user)!);
}
