import { PracticeAttemptQuestion } from '@core/question/practice/attempt-question';
import type { PracticeQuestion, PracticeResponse } from '@core/question/practice/questions';
import { type PracticeContext, PracticeError, type PracticePlace, enterInstance, may } from '@site/practice';
import type { PracticeModule, PracticeUser, PracticeWorld } from '@site/world';

import type {
  AddonModQuizAttemptRecord,
  AddonModQuizAttemptState,
  AddonModQuizPreflightData,
  AddonModQuizProgress,
  AddonModQuizRecord,
} from '../server';

/** A quiz as its teacher has set it up. Everything but the questions has a usual value. */
export interface PracticeQuiz extends Partial<Omit<AddonModQuizRecord, 'id' | 'course' | 'coursemodule' | 'name'>> {
  /** Page by page. */
  pages: PracticeQuestion[][];
  password?: string;
  /** Rules besides those that follow from the other settings. */
  rules?: string[];
  /** What such a rule says to what the user has filled in before. */
  checkPreflight?: ((given: AddonModQuizPreflightData) => void) | undefined;
  /** In seconds: how late the site still takes what was answered in time. */
  grace?: number;
  /** In seconds: for how long after the end the user may still hand in. Nobody else does it, and then it is too late. */
  graceperiod?: number;
  /** Whoever may look back sees what was right and what is said to it, but neither marks nor grades. */
  hidesMarks?: boolean;
  /** Finished attempts show what was right, at once or once the quiz is closed. */
  review?: 'finished' | 'closed' | 'never';
  /** Feedback for who has at least this part of the grade, the best first. */
  feedback?: [from: number, text: string][];
}

export interface PracticeAttempt {
  id: number;
  usage: number;
  quiz: number;
  user: number;
  number: number;
  isPreview: boolean;
  page: number;
  timestart: number;
  timefinish: number;
  /** In seconds: what a teacher has granted. */
  extra: number;
  questions: PracticeAttemptQuestion[];
  /** When each page was opened first, in milliseconds. */
  opened: number[];
  /** The time was up, and nobody has handed it in. What was answered in time may still come. */
  isTimeUp?: boolean;
  /** Nobody has handed it in, and now nobody can. */
  isAbandoned?: boolean;
}

export interface PracticeQuizPlace extends Omit<PracticePlace, 'module'> {
  module: Omit<PracticeModule, 'data'> & { data: PracticeQuiz };
}

/** A site may run beside others, so each keeps its own. */
const attempts = new WeakMap<PracticeWorld, PracticeAttempt[]>();
const GRACE = 60;

export function attemptsAt(world: PracticeWorld): PracticeAttempt[] {
  if (!attempts.has(world)) {
    attempts.set(world, []);
  }

  return attempts.get(world)!;
}

export function enterQuiz(quizid: number, context: PracticeContext): PracticeQuizPlace {
  return enterInstance('quiz', quizid, context) as PracticeQuizPlace;
}

export function attemptsOf({ module }: PracticeQuizPlace, { world, user }: PracticeContext): PracticeAttempt[] {
  return attemptsAt(world).filter((attempt) => attempt.quiz === module.instance && attempt.user === user.id);
}

export function enterAttempt(id: number, context: PracticeContext): PracticeQuizPlace & { attempt: PracticeAttempt } {
  const attempt = attemptsAt(context.world).find((candidate) => candidate.id === Number(id));
  if (!attempt) {
    throw new PracticeError('attemptnotfound', 'This attempt is no longer there.');
  }
  const place = enterQuiz(attempt.quiz, context);
  if (attempt.user !== context.user.id && !may('quiz:grade', place, context)) {
    throw new PracticeError('notyourattempt', 'This is the attempt of somebody else.');
  }
  closeWhenOver(attempt, place, context.world);

  return { ...place, attempt };
}

/** In seconds; 0 for no end. */
export function endOf(attempt: PracticeAttempt, { timelimit, timeclose }: PracticeQuiz): number {
  const ends = [timelimit && attempt.timestart + timelimit, timeclose].filter((end) => !!end) as number[];

  return ends.length ? Math.min(...ends) + attempt.extra : 0;
}

/** After a while the site closes the attempt with what it has. */
export function closeWhenOver(attempt: PracticeAttempt, { module }: PracticeQuizPlace, world: PracticeWorld): void {
  const end = endOf(attempt, module.data);
  const { grace = GRACE, graceperiod } = module.data;
  if (!attempt.timefinish && end && world.time > end + (graceperiod ?? grace)) {
    finish(attempt, end);
    attempt.isTimeUp = !graceperiod;
    attempt.isAbandoned = !!graceperiod;
  }
}

/**
 * Takes answers that were given in time and come after the site has closed the attempt, from somebody who was without a
 * connection.
 *
 * @returns False when there are none.
 */
export function takeLateAnswers(
  { attempt, module }: PracticeQuizPlace & { attempt: PracticeAttempt },
  data: PracticeResponse,
  { user, world }: PracticeContext,
): boolean {
  const questions = attempt.questions.filter((question) => {
    const time = Number(question.fieldsOf(data)?.[':answered']);

    return time > 0 && time <= attempt.timefinish * 1000;
  });
  if (!attempt.isTimeUp || attempt.user !== user.id || !questions.length) {
    return false;
  }
  attempt.questions.forEach((question) => question.reopen());
  // Closing the attempt was a step of each question, of which their writer knows nothing.
  const checks = questions.map(({ sequenceCheck: { name, value } }) => [name, value]);
  try {
    takeAnswers(
      { ...attempt, questions },
      { ...data, ...Object.fromEntries(checks) },
      module.data,
      true,
      milliseconds(world),
    );
  } finally {
    attempt.questions.forEach((question) => question.finish());
  }

  return true;
}

export function startAttempt(place: PracticeQuizPlace, context: PracticeContext): PracticeAttempt {
  const { world, user } = context;
  const { pages, preferredbehaviour = 'deferredfeedback' } = place.module.data;
  const usage = world.nextId();
  let slot = 0;
  let number = 0;
  const attempt: PracticeAttempt = {
    id: world.nextId(),
    usage,
    quiz: place.module.instance,
    user: user.id,
    number: attemptsOf(place, context).length + 1,
    isPreview: may('quiz:preview', place, context),
    page: 0,
    timestart: world.time,
    timefinish: 0,
    extra: 0,
    opened: [],
    questions: pages.flatMap((questions, page) =>
      questions.map((question) => {
        slot++;
        const isInformation = question.type === 'description';

        return new PracticeAttemptQuestion(
          `q${usage}:${slot}_`,
          question,
          slot,
          page,
          isInformation ? undefined : ++number,
          isInformation ? 'informationitem' : preferredbehaviour,
        );
      }),
    ),
  };
  attemptsAt(world).push(attempt);

  return attempt;
}

/** Takes the answers of a form. Either all of them are good or none counts. */
export function takeAnswers(
  attempt: PracticeAttempt,
  data: PracticeResponse,
  quiz: PracticeQuiz,
  isStep: boolean,
  now: number,
): void {
  const end = quiz.graceperiod ? endOf(attempt, quiz) * 1000 : 0;
  const given = attempt.questions.flatMap((question) => {
    const fields = question.fieldsOf(data);
    const time = Math.min(Number(fields?.[':answered']) || now, now);
    // Nobody goes back there. What was answered before the next page was opened may come late.
    const isLeft = quiz.navmethod === 'sequential' && time > (attempt.opened[question.page + 1] ?? Infinity);
    const isOver = isLeft || (!!end && time > end);

    return fields && !isOver ? [{ question, fields, time }] : [];
  });
  if (given.some(({ question, fields }) => question.isOutOfSequence(fields))) {
    throw new PracticeError(
      'submissionoutofsequencefriendlymessage',
      'The attempt has gone on since this page was opened. Please look at the page again.',
    );
  }
  given.forEach(({ question, fields, time }) => question.answer(fields, time, isStep));
}

export function finish(attempt: PracticeAttempt, time: number): void {
  attempt.timefinish = time;
  attempt.questions.forEach((question) => question.finish());
}

export function mayReview({ timefinish }: PracticeAttempt, { review, timeclose }: PracticeQuiz, time: number): boolean {
  return !!timefinish && review !== 'never' && (review !== 'closed' || !timeclose || timeclose < time);
}

export function sumOfMarks({ pages }: PracticeQuiz): number {
  return pages.flat().reduce((sum, { type, mark }) => sum + (type === 'description' ? 0 : (mark ?? 1)), 0);
}

export function stateOf(attempt: PracticeAttempt, quiz: PracticeQuiz, time: number): AddonModQuizAttemptState {
  const end = endOf(attempt, quiz);
  if (attempt.timefinish) {
    return attempt.isAbandoned ? 'abandoned' : 'finished';
  }

  return end && time >= end ? 'overdue' : 'inprogress';
}

export function attemptRecord(
  attempt: PracticeAttempt,
  { module }: PracticeQuizPlace,
  world: PracticeWorld,
): AddonModQuizAttemptRecord {
  const { data } = module;
  const isGraded = mayReview(attempt, data, world.time) && attempt.questions.every(({ needsGrading }) => !needsGrading);
  const showsMarks = isGraded && !data.hidesMarks;
  const marks = attempt.questions.reduce((sum, { mark }) => sum + (mark ?? 0), 0);
  const part = marks / (sumOfMarks(data) || 1);

  return {
    id: attempt.id,
    uniqueid: attempt.usage,
    quiz: attempt.quiz,
    attempt: attempt.number,
    preview: attempt.isPreview,
    state: stateOf(attempt, data, world.time),
    currentpage: attempt.page,
    timestart: attempt.timestart,
    timefinish: attempt.timefinish,
    sumgrades: showsMarks ? marks : null,
    grade: showsMarks ? part * (data.grade ?? 10) : null,
    feedback: isGraded ? feedbackFor(part, data) : '',
  };
}

export function feedbackFor(part: number, { feedback = [] }: PracticeQuiz): string {
  return feedback.find(([from]) => part >= from)?.[1] ?? '';
}

export function progressOf(
  attempt: PracticeAttempt,
  place: PracticeQuizPlace,
  world: PracticeWorld,
): AddonModQuizProgress {
  return {
    attempt: attemptRecord(attempt, place, world),
    timenow: milliseconds(world),
    endtime: endOf(attempt, place.module.data),
  };
}

export function milliseconds(world: PracticeWorld): number {
  return world.time * 1000 + (Date.now() % 1000);
}

/** Adds a quiz to a course. */
export function addQuiz(
  world: PracticeWorld,
  courseId: number,
  section: number,
  name: string,
  data: PracticeQuiz,
  more: Partial<PracticeModule> = {},
): PracticeModule {
  return world.addModule(courseId, section, { modname: 'quiz', name, data, ...more });
}

export function findByName(world: PracticeWorld, name: string): PracticeQuizPlace {
  const module = world.getModules('quiz').find((candidate) => candidate.name === name);

  return world.getModule(module!.id) as PracticeQuizPlace;
}

/** Who sits a quiz at this moment. */
export function sitting(world: PracticeWorld): { attempt: PracticeAttempt; user: PracticeUser; name: string }[] {
  return attemptsAt(world)
    .filter(({ timefinish }) => !timefinish)
    .map((attempt) => ({
      attempt,
      user: world.getUser(attempt.user)!,
      name: world.getModules('quiz').find(({ instance }) => instance === attempt.quiz)!.name,
    }));
}
