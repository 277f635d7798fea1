/*
 * Answers the web service calls of a quiz and serves a small desk page for teachers. A call first
 * enters the quiz or the attempt, which settles who may see it, then works on the attempt object
 * that the site keeps in memory, and last turns it into a record. Entering an attempt also closes
 * it once its time and grace have run out, so handlers enter before they look at timefinish. The
 * desk changes the same objects, so what a teacher does there shows in the learner's next call.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';

import { type PracticeContext, PracticeError, definePractice, enterCourse, may } from '@site/practice';
import { readBody } from '@site/server';

import { addExams } from './practice/exams';
import {
  type PracticeAttempt,
  type PracticeQuizPlace,
  attemptRecord,
  attemptsOf,
  endOf,
  enterAttempt,
  enterQuiz,
  feedbackFor,
  finish,
  mayReview,
  milliseconds,
  progressOf,
  sitting,
  startAttempt,
  stateOf,
  sumOfMarks,
  takeAnswers,
  takeLateAnswers,
} from './practice/quizzes';
import type { AddonModQuizPreflightData, AddonModQuizRecord } from './server';

const MARK_AND_MAX = 2;
/**
 * Serves both the label of the button and the sum: 5 * 60 adds 300 seconds.
 */
const EXTRA_MINUTES = 5;

export default definePractice({
  rights: {
    'quiz:attempt': ['student'],
    'quiz:preview': ['teacher', 'assistant'],
    'quiz:grade': ['teacher', 'assistant'],
  },

  functions: {
    mod_quiz_get_quizzes_by_courses: ({ courseids }, context) => {
      // The result is dropped. The call stands here so that a refusal comes before any quiz is
      // read.
      courseids.forEach((id) => enterCourse(id, context));

      // A module without a visible setting counts as visible; only an explicit false hides it. The
      // filter runs before enterQuiz, so one hidden or restricted quiz is left out and does not
      // reach the entry check.
      return {
        quizzes: context.world
          .getModules('quiz', courseids)
          .filter(({ visible, availabilityinfo }) => visible !== false && !availabilityinfo)
          .map(({ instance }) => quizRecord(enterQuiz(instance, context))),
      };
    },

    mod_quiz_get_quiz_access_information: ({ quizid }, context) => {
      const place = enterQuiz(quizid, context);
      const { data } = place.module;

      // The rule names follow from the settings: a setting that is 0 or unset adds none, and the
      // quiz's own rules come last. The two lists of reasons stay apart because a used-up number
      // of attempts stops a new attempt but not the one under way. The Set names a question type
      // once, however often it occurs.
      return {
        accessrules: describeRules(place),
        activerulenames: [
          ...(data.password ? ['quizaccess_password'] : []),
          ...(data.timelimit ? ['quizaccess_timelimit'] : []),
          ...(data.timeopen || data.timeclose ? ['quizaccess_openclosedate'] : []),
          ...(data.attempts ? ['quizaccess_numattempts'] : []),
          ...(data.allowofflineattempts ? ['quizaccess_offlineattempts'] : []),
          ...(data.rules ?? []),
        ],
        preventaccessreasons: reasonsAgainst(place, context),
        preventnewattemptreasons: reasonsAgainstNew(place, context),
        questiontypes: [...new Set(data.pages.flat().map(({ type }) => type))],
      };
    },

    mod_quiz_get_user_attempts: ({ quizid }, context) => {
      const place = enterQuiz(quizid, context);

      // Going through enterAttempt again closes an attempt whose time and grace are over, so that
      // the record does not show it as still running.
      return {
        attempts: attemptsOf(place, context).map(({ id }) =>
          attemptRecord(enterAttempt(id, context).attempt, place, context.world),
        ),
      };
    },

    mod_quiz_get_user_result: ({ quizid }, context) => {
      const place = enterQuiz(quizid, context);
      const { data } = place.module;
      const attempts = attemptsOf(place, context).map((attempt) => attemptRecord(attempt, place, context.world));
      // An attempt has a null grade while it is open, may not be reviewed, needs grading or hides
      // its marks. Such attempts are left out here and do not count as 0.
      const grade = combineGrades(
        attempts.map((attempt) => attempt.grade).filter((known) => typeof known === 'number'),
        data.grademethod,
      );

      // Without a grade the feedback of the last attempt stands in, which still has a text where
      // only the marks are hidden. Otherwise the grade becomes a part of the maximum: 8 of 10
      // gives 0.8, and feedbackFor looks for that.
      return {
        grade,
        overallfeedback:
          grade === null ? (attempts.at(-1)?.feedback ?? '') : feedbackFor(grade / (data.grade ?? 10), data),
      };
    },

    mod_quiz_get_combined_review_options: ({ quizid }, context) => {
      const place = enterQuiz(quizid, context);
      // With review set to 'closed' it takes at least one attempt of this user that may be
      // reviewed now. With 'finished' or no setting this is true even before the first attempt.
      const isOpen =
        place.module.data.review !== 'never' &&
        (place.module.data.review !== 'closed' ||
          attemptsOf(place, context).some((attempt) => mayReview(attempt, place.module.data, context.world.time)));

      const marks = isOpen && !place.module.data.hidesMarks ? MARK_AND_MAX : 0;

      return { someoptions: { marks, feedback: Number(isOpen), attempt: Number(isOpen) } };
    },

    mod_quiz_start_attempt: ({ quizid, preflightdata }, context) => {
      const place = enterQuiz(quizid, context);
      if (!may('quiz:attempt', place, context) && !may('quiz:preview', place, context)) {
        throw new PracticeError('nopermissions', 'You may not attempt this quiz.');
      }
      // The first reason is the one reported, and access comes first: if the quiz has closed and
      // the attempts are used up as well, the user reads that it has closed.
      const [reason] = [...reasonsAgainst(place, context), ...reasonsAgainstNew(place, context)];
      if (reason) {
        throw new PracticeError('attempterror', reason);
      }
      // The lookup closes attempts that have run out, so a forgotten one does not block a new
      // start.
      if (openAttemptOf(place, context)) {
        throw new PracticeError('attemptstillinprogress', 'Your last attempt is still in progress.');
      }
      // Has to come before startAttempt, which stores the attempt at once: a refusal after that
      // would leave an attempt behind and use up one of those allowed.
      checkPassword(place, preflightdata);

      return progressOf(startAttempt(place, context), place, context.world);
    },

    mod_quiz_get_attempt_data: ({ attemptid, page, preflightdata }, context) => {
      const { attempt, ...place } = enterOpenAttempt(attemptid, context);
      checkPassword(place, preflightdata);
      const { pages, navmethod, graceperiod } = place.module.data;
      // Only a quiz with a graceperiod refuses its pages once the end is reached; the user can
      // then still hand in. Without one the pages stay readable until the grace has passed and
      // entering closes the attempt.
      if (graceperiod && stateOf(attempt, place.module.data, context.world.time) === 'overdue') {
        throw new PracticeError('attemptoverdue', 'The time is up. Hand in your attempt now.');
      }
      if (!pages[page]) {
        throw new PracticeError('nosuchpage', 'The quiz has no such page.');
      }
      // Compares with the page of the last call, so it must run before attempt.page is set. From
      // page 1 the user may load page 1 again or go on to page 2, but not to 0 or 3.
      if (navmethod === 'sequential' && (page < attempt.page || page > attempt.page + 1)) {
        throw new PracticeError('Out of sequence access', 'In this quiz you go from page to page, and never back.');
      }
      attempt.page = page;
      // Only the first opening counts. In a sequential quiz takeAnswers drops answers to a page
      // that were given after the next one was opened, and loading that page again must not move
      // this limit.
      attempt.opened[page] ??= milliseconds(context.world);

      return {
        ...progressOf(attempt, place, context.world),
        questions: attempt.questions
          .filter((question) => question.page === page)
          .map((question) => question.toRecord()),
        nextpage: page + 1 < pages.length ? page + 1 : -1,
      };
    },

    mod_quiz_get_attempt_summary: ({ attemptid }, context) => {
      const { attempt, ...place } = enterAttempt(attemptid, context);
      const isKnown = mayReview(attempt, place.module.data, context.world.time);
      // While the attempt is open no review options are passed at all. Once it is finished they
      // are all true or all false, depending on whether it may be reviewed now.
      const review = attempt.timefinish ? { marks: isKnown, correctness: isKnown, feedback: isKnown } : undefined;

      return {
        ...progressOf(attempt, place, context.world),
        questions: attempt.questions.map((question) => ({
          slot: question.slot,
          type: question.question.type,
          page: question.page,
          number: question.number,
          ...question.getState(review),
          answered: question.answered,
          sequencecheck: question.sequenceCheck,
        })),
      };
    },

    mod_quiz_save_attempt: ({ attemptid, data, preflightdata }, context) => {
      const { attempt, ...place } = enterAttempt(attemptid, context);
      // Late answers get the first try, because entering may just have closed the attempt, and
      // enterOpenAttempt would then refuse answers that were given in time.
      if (!takeLateAnswers({ attempt, ...place }, data, context)) {
        // Called for its refusals alone. Somebody who may grade gets past enterAttempt with the
        // attempt of another user, but not past this.
        enterOpenAttempt(attemptid, context);
        checkPassword(place, preflightdata);
        // The false tells the questions that this is no step; handing in a page passes true.
        takeAnswers(attempt, data, place.module.data, false, milliseconds(context.world));
      }

      return progressOf(attempt, place, context.world);
    },

    mod_quiz_process_attempt: ({ attemptid, data, preflightdata, finishattempt, timeup }, context) => {
      const { attempt, ...place } = enterAttempt(attemptid, context);
      // The attempt is closed already and keeps its timefinish, so nothing below may run for it.
      if (takeLateAnswers({ attempt, ...place }, data, context)) {
        return progressOf(attempt, place, context.world);
      }
      enterOpenAttempt(attemptid, context);
      checkPassword(place, preflightdata);
      const end = endOf(attempt, place.module.data);
      const { time } = context.world;
      // A client that reports the time is up may be two seconds early: with the end at 1200 it
      // closes the attempt from 1198 on, other calls from 1200 on. An end of 0 means there is
      // none. With a graceperiod the clock does not close the attempt here, only handing in does.
      const isClosedByTime = !place.module.data.graceperiod && end && time >= end - (timeup ? 2 : 0);
      // Comes before finish, so that the last answers are in when the questions are finished. If
      // it throws because the form is out of date, the attempt stays open.
      takeAnswers(attempt, data, place.module.data, true, milliseconds(context.world));
      // Clients may be wrong about the time, and a teacher may have granted more.
      if (finishattempt || isClosedByTime) {
        // An attempt handed in during the grace gets the end as its finish: with the end at 1200,
        // handing in at 1230 is recorded as 1200.
        finish(attempt, end ? Math.min(time, end) : time);
        // Closed by the clock, the attempt still takes answers that were given in time. Handed in
        // by its user, it takes none.
        attempt.isTimeUp = !finishattempt;
      }

      return progressOf(attempt, place, context.world);
    },

    mod_quiz_get_attempt_review: ({ attemptid, page }, context) => {
      const { attempt, ...place } = enterAttempt(attemptid, context);
      const { data } = place.module;
      if (!mayReview(attempt, data, context.world.time)) {
        throw new PracticeError('noreview', 'You may not review this attempt now.');
      }
      // Only for the owner: a teacher who looks at the attempt must not cut off answers that are
      // still on their way.
      if (attempt.user === context.user.id) {
        // Whoever has seen what was right answers no more.
        attempt.isTimeUp = false;
      }
      const record = attemptRecord(attempt, place, context.world);

      // A negative page asks for the questions of all pages. Where marks are hidden, the questions
      // still show what was right and their feedback.
      return {
        ...progressOf(attempt, place, context.world),
        grade: record.grade,
        additionaldata: record.feedback ? [{ title: 'Feedback', content: record.feedback }] : [],
        questions: attempt.questions
          .filter((question) => page < 0 || question.page === page)
          .map((question) => question.toRecord({ marks: !data.hidesMarks, correctness: true, feedback: true })),
        pages: data.pages.length,
      };
    },
  },

  pages: { '/quiz/desk': showDesk },

  content: addExams,
});

/**
 * Enters each attempt first, which may finish it, and only then looks for one without a
 * timefinish. It can therefore change attempts although it reads like a lookup.
 */
function openAttemptOf(place: PracticeQuizPlace, context: PracticeContext): PracticeAttempt | undefined {
  return attemptsOf(place, context)
    .map(({ id }) => enterAttempt(id, context).attempt)
    .find(({ timefinish }) => !timefinish);
}

/**
 * Adds two refusals to enterAttempt: the attempt must be unfinished and must belong to the caller,
 * whatever rights the caller has. A finished attempt is reported first.
 */
function enterOpenAttempt(id: number, context: PracticeContext) {
  const place = enterAttempt(id, context);
  if (place.attempt.timefinish) {
    throw new PracticeError('attemptalreadyclosed', 'This attempt has already been finished.');
  }
  if (place.attempt.user !== context.user.id) {
    throw new PracticeError('notyourattempt', 'This is the attempt of somebody else.');
  }

  return place;
}

function checkPassword({ module }: PracticeQuizPlace, given: AddonModQuizPreflightData = {}): void {
  if (module.data.password && given['quizpassword'] !== module.data.password) {
    throw new PracticeError('passworderror', 'The password is wrong.');
  }
  // Runs after the password and returns nothing, so such a rule can refuse only by throwing.
  module.data.checkPreflight?.(given);
}

function reasonsAgainst({ module }: PracticeQuizPlace, { world }: PracticeContext): string[] {
  const { timeopen = 0, timeclose = 0, graceperiod = 0 } = module.data;

  // The quiz is open from the very second of timeopen. The graceperiod moves the closing back:
  // with timeclose 1000 and a graceperiod of 300, second 1300 is still accepted and 1301 is not. A
  // timeclose of 0 never closes.
  return [
    ...(timeopen > world.time ? [`This quiz opens on ${readable(timeopen)}.`] : []),
    ...(timeclose && timeclose + graceperiod < world.time ? [`This quiz closed on ${readable(timeclose)}.`] : []),
  ];
}

function reasonsAgainstNew(place: PracticeQuizPlace, context: PracticeContext): string[] {
  const { attempts = 0 } = place.module.data;
  const isPreview = may('quiz:preview', place, context);

  // Counts open and finished attempts alike: with 3 allowed, the fourth is refused as soon as the
  // third has begun. 0 means no limit, and whoever may preview has none.
  return attempts && !isPreview && attemptsOf(place, context).length >= attempts
    ? ['No more attempts are allowed.']
    : [];
}

function describeRules({ module }: PracticeQuizPlace): string[] {
  const { timelimit, timeclose, attempts, password, navmethod } = module.data;

  return [
    ...(timelimit ? [`Time limit: ${timelimit / 60} minutes`] : []),
    ...(timeclose ? [`Closes on ${readable(timeclose)}`] : []),
    ...(attempts ? [`Attempts allowed: ${attempts}`] : []),
    ...(password ? ['To attempt this quiz you need to know its password.'] : []),
    ...(navmethod === 'sequential' ? ['You go from page to page and never back.'] : []),
  ];
}

/**
 * The world counts in seconds and Date in milliseconds. The time zone is that of the machine this
 * runs on.
 */
function readable(time: number): string {
  return new Date(time * 1000).toLocaleString('en-GB', { dateStyle: 'long', timeStyle: 'short' });
}

/** What quizzes say of themselves, and are unless their teacher wants it otherwise. */
const USUAL = {
  timeopen: 0,
  timeclose: 0,
  timelimit: 0,
  attempts: 0,
  grademethod: 1,
  grade: 10,
  decimalpoints: 2,
  navmethod: 'free',
  preferredbehaviour: 'deferredfeedback',
  autosaveperiod: 60,
  allowofflineattempts: false,
} satisfies Partial<AddonModQuizRecord>;

/**
 * Sends only the settings named in USUAL and the fields below, so a password, the rules and the
 * questions stay out of the record. A value of 0 or false set by the teacher is kept; only null or
 * undefined falls back. Other functions read the raw data with defaults of their own, such as 10
 * for the grade, and those must agree with USUAL.
 */
function quizRecord({ course, module }: PracticeQuizPlace): AddonModQuizRecord {
  const { data } = module;
  const settings = Object.entries(USUAL).map(([name, usual]) => [name, data[name as keyof typeof USUAL] ?? usual]);

  return {
    ...Object.fromEntries(settings),
    id: module.instance,
    course: course.id,
    coursemodule: module.id,
    name: module.name,
    intro: module.description ?? '',
    sumgrades: sumOfMarks(data),
    hasquestions: Number(data.pages.flat().length > 0),
  };
}

/**
 * Methods 1 to 4 are the highest, the average, the first and the last grade: 4, 9 and 5 give 9, 6,
 * 4 or 5. The grades must come in the order of the attempts. An empty list gives null before
 * anything is divided by its length.
 */
function combineGrades(grades: number[], method = 1): number | null {
  if (!grades.length) {
    return null;
  }
  const average = grades.reduce((sum, grade) => sum + grade, 0) / grades.length;

  return [Math.max(...grades), average, grades[0], grades[grades.length - 1]][method - 1];
}

/** Where a teacher looks after a quiz that is being sat: more time for somebody, or the end for all. */
async function showDesk(
  request: IncomingMessage,
  response: ServerResponse,
  { site, world }: PracticeContext,
): Promise<void> {
  const form = new URLSearchParams(request.method === 'POST' ? (await readBody(request)).toString() : '');
  const user = world.getUser(form.get('username') ?? '');
  const isKnown = !!user && user.password === form.get('password');
  // For an unknown user the list stays empty, so nothing below is chosen or changed. Testing
  // isKnown first also keeps enterQuiz from being called without a user.
  const sittings = sitting(world).filter(
    ({ attempt }) =>
      isKnown && may('quiz:grade', enterQuiz(attempt.quiz, { site, world, user }), { site, world, user }),
  );
  // Looked up among the sittings this user may grade, so the number of any other attempt finds
  // nothing.
  const chosen = sittings.find(({ attempt }) => String(attempt.id) === form.get('attempt'))?.attempt;
  if (chosen && form.get('do') === 'prolong') {
    // Adds up with each press. endOf puts the extra time on top of the earlier of time limit and
    // closing time; a quiz without an end is not affected.
    chosen.extra += EXTRA_MINUTES * 60;
  } else if (chosen) {
    // Leaves isTimeUp unset, so after this no late answers are taken.
    finish(chosen, world.time);
  }
  const field = (name: string, type = 'hidden'): string =>
    `<input type="${type}" name="${name}" placeholder="${name}" value="${isKnown ? form.get(name) : ''}">`;
  // The list was made before the action above, so an attempt just closed has to be filtered out
  // again.
  const rows = sittings
    .filter(({ attempt }) => !attempt.timefinish)
    .map(
      ({ attempt, user: learner, name }) => `<form method="post">${field('username')}${field('password')}
        <input type="hidden" name="attempt" value="${attempt.id}"> ${learner.firstname} ${learner.lastname}: ${name}
        <button name="do" value="prolong">${EXTRA_MINUTES} more minutes</button> <button name="do" value="close">Close</button></form>`,
    );

  response.writeHead(200, { 'Content-Type': 'text/html; charset=utf-8' });
  response.end(`<!doctype html><title>Quizzes</title><h1>Who sits a quiz now</h1>
    ${isKnown ? rows.join('') || '<p>Nobody.</p>' : ''}
    <form method="post">${field('username', isKnown ? 'hidden' : 'text')} ${field('password', isKnown ? 'hidden' : 'password')}
    <button>${isKnown ? 'Look again' : 'Sign in'}</button></form>`);
}
