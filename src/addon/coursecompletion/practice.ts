/*
 * Gives the practice site its course completion: three courses with criteria, the rights and
 * options around them, and the two server functions that the app calls. Criteria store no result
 * but work it out from the practice world whenever metAt is called, so a ticked activity counts at
 * the next request. A learner's own word is kept in a map that the course and its criterion share:
 * completing the course writes to it, and statusOf reads it for the answer.
 */
import { type PracticeCriterion, completedAt } from '@site/completion';
import { PracticeError, type PracticeContext, definePractice, enterCourse, may } from '@site/practice';
import type { PracticeCourse, PracticeModule, PracticeWorld } from '@site/world';

import type { AddonCourseCompletionStatusRecord } from './server';

const isStudent = ({ participants }: PracticeCourse, userId: number): boolean =>
  participants.get(userId)?.role === 'student';

/**
 * The userid is the one whose status is wanted and user the one who asks. They differ when a
 * teacher looks at a participant.
 */
function statusOf(
  course: PracticeCourse,
  userid: number,
  { user }: PracticeContext,
): AddonCourseCompletionStatusRecord {
  const { completion } = course;
  const completed = !!completedAt(course, userid);
  // Teachers, strangers and courses without completion get a record of the same shape, so callers
  // need to check nothing but tracked.
  if (!completion || !isStudent(course, userid)) {
    return { tracked: false, completed, canselfcomplete: false, aggregation: 1, completions: [] };
  }

  // Ending the course oneself takes a course that allows it, a learner asking about themselves,
  // and neither completion nor an earlier word. In "Birds of the harbour" a learner starts with
  // true and gets false after completing; "Rules of the laboratory" has no such map, so it is
  // false from the start.
  return {
    tracked: true,
    completed,
    canselfcomplete: userid === user.id && !completed && !!completion.said && !completion.said.has(userid),
    aggregation: completion.any ? 2 : 1,
    completions: completion.criteria.map(({ title, criteria, requirement, describe, metAt }) => {
      // Unmet criteria give 0, so the time also serves as the flag for "Yes" or "No".
      const timecompleted = metAt(userid);
      const status = timecompleted ? 'Yes' : 'No';

      return { title, status, timecompleted, details: { criteria, requirement, status: describe?.(userid) ?? '' } };
    }),
  };
}

export default definePractice({
  rights: { 'coursecompletion:viewothers': ['assistant', 'teacher'] },
  navigationOptions: { coursecompletion: (course, { user }) => !!course.completion && isStudent(course, user.id) },
  administrationOptions: {
    coursecompletion: (course, context) =>
      !!course.completion && may('coursecompletion:viewothers', { course }, context),
  },

  functions: {
    core_completion_get_course_status: ({ courseid, userid }, context) => {
      const course = enterCourse(courseid, context);
      // Asking about oneself needs no right; anybody else's status does.
      if (userid !== context.user.id && !may('coursecompletion:viewothers', { course }, context)) {
        throw new PracticeError('nopermissions', 'You may not see what others have completed.');
      }

      return statusOf(course, userid, context);
    },

    core_completion_complete_course: ({ courseid }, context) => {
      const course = enterCourse(courseid, context);
      const { user, world } = context;
      // Missing both when the course has no completion and when its completion leaves the learner
      // no say, so one check covers the two.
      const said = course.completion?.said;
      if (!said || !isStudent(course, user.id)) {
        throw new PracticeError('noselfcompletion', 'You have no say in when you complete this course.');
      }
      // The first time is kept. Sending the request again gives the status as it is and doesn't
      // move the date.
      if (!said.has(user.id)) {
        said.set(user.id, world.time);
      }

      return statusOf(course, user.id, context);
    },
  },

  content: addCourses,
});

function byActivity(world: PracticeWorld, module: PracticeModule, requirement: string): PracticeCriterion {
  // Looked up at each call, as the learner may tick the activity after the course was set up.
  const find = (userId: number) => world.getCompletion(userId, module);

  return {
    title: 'Activity completion',
    criteria: module.name,
    requirement,
    metAt: (userId) => (find(userId)?.state ? find(userId)!.time : 0),
  };
}

/**
 * Must get the same map as the course's completion. With another one, completing the course would
 * leave this criterion open.
 */
function bySaying(said: Map<number, number>): PracticeCriterion {
  return {
    title: 'Self completion',
    criteria: 'Say yourself that you are done',
    requirement: 'Mark the course as complete',
    describe: (userId) => (said.has(userId) ? '' : 'Open'),
    metAt: (userId) => said.get(userId) ?? 0,
  };
}

/** One course whose activities are enough, one in which anything is, and one that asks for everything. */
function addCourses(world: PracticeWorld): void {
  const addPage = (course: PracticeCourse, name: string, completion: number): PracticeModule =>
    world.addModule(course.id, 1, { modname: 'page', name, completion, data: { content: `<p>${name}.</p>` } });

  const rules = world.shareCourse({ fullname: 'Rules of the laboratory' });
  rules.completion = {
    criteria: [
      byActivity(world, addPage(rules, 'What to wear', 1), 'Tick it when you have read it'),
      byActivity(world, addPage(rules, 'Where the eyewash stands', 2), 'Look at the page'),
    ],
    completed: new Map(),
  };

  const birds = world.addCourse({ fullname: 'Birds of the harbour' });
  const saidOfBirds = new Map<number, number>();
  // With any set, statusOf reports aggregation 2: either the activity or the learner's own word is
  // enough.
  birds.completion = {
    any: true,
    criteria: [byActivity(world, addPage(birds, 'Count the gulls', 1), 'Tick it at the end'), bySaying(saidOfBirds)],
    said: saidOfBirds,
    completed: new Map(),
  };

  const diary = world.addCourse({ fullname: 'A diary of the garden' });
  const saidOfDiary = new Map<number, number>();
  const end = world.inDays(36);
  const grades = new Map([[world.getUser('mina')!.id, 76.2]]);
  diary.completion = {
    criteria: [
      byActivity(world, addPage(diary, 'What grows in March?', 1), 'Tick it when you have been there'),
      {
        title: 'Course grade',
        criteria:
          '<span lang="en" class="multilang">Grade of 60 or more</span><span lang="de" class="multilang">Bewertung ab 60</span>',
        requirement: '60.00',
        describe: (userId) => `<strong>${grades.get(userId) ?? '–'}</strong>`,
        // Mina's 76.2 is at least 60, so she met this three days ago. Users without a grade count
        // as 0 and stay at unmet.
        metAt: (userId) => ((grades.get(userId) ?? 0) >= 60 ? world.inDays(-3) : 0),
      },
      {
        title: 'Date',
        criteria: 'Stay enrolled until the end of term',
        requirement: new Date(end * 1000).toISOString().slice(0, 10),
        // Seconds are turned into days and rounded up: 129600 seconds left are 1.5 days and show
        // as 2. After the end it stays at 0 instead of going negative.
        describe: () => `${Math.max(0, Math.ceil((end - world.time) / 86400))} days left`,
        // Holds for every user alike, and is dated at the end of term, not at the moment of
        // asking.
        metAt: () => (world.time >= end ? end : 0),
      },
      bySaying(saidOfDiary),
    ],
    said: saidOfDiary,
    completed: new Map(),
  };
}
