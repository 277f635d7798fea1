/*
 * Plays the server's part for grades on the practice site. Gradebooks are trees of categories and
 * items that hang on the courses of the practice world, and addGrades fills two of them. Both
 * server functions check rights first and then compute their answers from the tree: totalOf adds
 * up whatever part of it is asked for, and tableOf flattens it into rows. Totals, ranks and
 * averages are never stored, so a changed mark shows in the next answer.
 */
import { PracticeError, type PracticeContext, definePractice, enterCourse, may } from '@site/practice';
import type { PracticeCourse, PracticeModule, PracticeWorld } from '@site/world';

import type { CoreGradesServerRow, CoreGradesServerTable, CoreGradesValueName } from './server';

export interface PracticeGradeItem {
  id: number;
  name: string;
  /** The activity that gives the grades; without it a teacher writes them. */
  module?: PracticeModule;
  max: number;
  /** By the id of the user. */
  grades: Map<number, { grade: number; feedback?: string }>;
}

/**
 * Contents may nest to any depth. The category and its total become two separate rows, hence the
 * two ids.
 */
export interface PracticeGradeCategory {
  id: number;
  /** Of the grade for all of it. */
  totalId: number;
  name: string;
  content: (PracticeGradeItem | PracticeGradeCategory)[];
}

declare module '@site/world' {
  interface PracticeCourse {
    /**
     * A course without it has a table with no rows and shows a dash as its total.
     */
    gradebook?: PracticeGradeCategory['content'];
    gradeColumns?: CoreGradesValueName[];
  }
}

const COLUMNS: CoreGradesValueName[] = ['weight', 'grade', 'range', 'percentage', 'average', 'feedback'];
const ALL_COLUMNS: CoreGradesValueName[] = [
  'weight',
  'grade',
  'range',
  'percentage',
  'lettergrade',
  'rank',
  'average',
  'feedback',
  'contributiontocoursetotal',
];

export default definePractice({
  rights: { 'grades:view': ['student'], 'grades:viewall': ['assistant', 'teacher'] },
  navigationOptions: { grades: (course, context) => may('grades:view', { course }, context) },
  administrationOptions: { gradebook: (course, context) => may('grades:viewall', { course }, context) },

  functions: {
    // Lists courses by the caller's right to be graded in them. Without the step through ordinary,
    // an administrator's rights would bring in courses where they are no student.
    core_grades_get_course_grades: (_, context) => ({
      grades: context.world.courses
        .filter((course) => course.visible && may('grades:view', { course }, { ...context, user: ordinary(context) }))
        .map((course) => ({
          courseid: course.id,
          coursefullname: course.fullname,
          grade: format(totalOf(course.gradebook ?? [], context.user.id).grade),
        })),
    }),

    core_grades_get_table: ({ courseid, userid }, context) => {
      const course = enterCourse(courseid, context);
      // Owning the grades is not enough, the right to view them is needed too. Whoever lacks it
      // may still pass by the second check, as a teacher does.
      const isOwn = userid === context.user.id && may('grades:view', { course }, context);
      if (!isOwn && !maySeeGradesOf(userid, course, context)) {
        throw new PracticeError('nopermissions', 'You may not see these grades.');
      }

      return tableOf(course, userid, context);
    },
  },

  content: addGrades,
});

/** Administrators may do everything, but they are not graded everywhere. */
function ordinary({ user }: PracticeContext): PracticeContext['user'] {
  return { ...user, isAdmin: false };
}

/** An assistant grades the groups that they belong to. */
function maySeeGradesOf(userId: number, course: PracticeCourse, context: PracticeContext): boolean {
  // Only narrows the view: somebody in no group of the course passes with the right to view all,
  // and so does somebody with the right to all groups.
  const own = course.groups.filter(({ members }) => members.has(context.user.id));

  return (
    may('grades:viewall', { course }, context) &&
    (!own.length || may('core:allgroups', { course }, context) || own.some(({ members }) => members.has(userId)))
  );
}

function tableOf(course: PracticeCourse, userId: number, { site }: PracticeContext): CoreGradesServerTable {
  const columns = course.gradeColumns ?? COLUMNS;
  const gradebook = course.gradebook ?? [];
  // Ranks and averages compare students only, so participants in other roles do not count even if
  // they have marks.
  const students = [...course.participants].filter(([, { role }]) => role === 'student').map(([id]) => id);
  const courseMax = itemsOf(gradebook).reduce((sum, { max }) => sum + max, 0);

  const row = (
    identity: Pick<CoreGradesServerRow, 'id' | 'itemtype' | 'depth' | 'name'> & Partial<CoreGradesServerRow>,
    content: PracticeGradeCategory['content'],
    feedback = '',
  ): CoreGradesServerRow => {
    // Serves single items and whole categories alike. For Mina's weekly tasks in Statistics the
    // marks 17.5, 0 and 5 give a grade of 22.5, with 35 both as max and as possible.
    const { grade, max, possible } = totalOf(content, userId);
    // Students without a mark here are dropped, so they neither lower the average nor count in the
    // rank. Equal grades share a rank, because only higher ones are counted.
    const others = students.map((id) => totalOf(content, id).grade).filter((other) => other !== undefined);
    // Measured against the items already marked, not all of them: Mina's course total is 22.5 of
    // 35, or 64 %, though its range runs to 55 with the unmarked essay. The check on max avoids
    // dividing by zero.
    const part = grade === undefined || !max ? undefined : grade / max;
    // Every value is computed, and the columns of the course then decide which are sent. The
    // letter comes from sixths: 22.5 of 35 gives 3.86, so index 3, a C. A full mark gives 6, which
    // the limit of 5 keeps on the A.
    const all: Record<CoreGradesValueName, string> = {
      weight: courseMax ? `${Math.round((possible / courseMax) * 100)} %` : '',
      grade: format(grade),
      range: `0–${possible}`,
      percentage: part === undefined ? '–' : `${Math.round(part * 100)} %`,
      lettergrade: part === undefined ? '–' : 'FEDCBA'[Math.min(5, Math.floor(part * 6))],
      rank: grade === undefined ? '–' : `${others.filter((other) => other > grade).length + 1} of ${others.length}`,
      average: others.length ? format(others.reduce((sum, other) => sum + other, 0) / others.length) : '–',
      feedback,
      contributiontocoursetotal: grade === undefined ? '–' : `${((grade / (courseMax || 1)) * 100).toFixed(1)} %`,
    };

    return { ...identity, values: Object.fromEntries(columns.map((name) => [name, all[name]])) };
  };

  // Goes depth first: a category's row, then its contents, then its total. The total lies one
  // level deeper than the category's row, since a row at the same depth would end the category
  // before it.
  const rowsOf = (content: PracticeGradeCategory['content'], depth: number): CoreGradesServerRow[] =>
    content.flatMap((entry) => {
      const { id, name } = entry;
      if ('content' in entry) {
        return [
          { id, itemtype: 'category', depth, name },
          ...rowsOf(entry.content, depth + 1),
          row({ id: entry.totalId, itemtype: 'total', depth: depth + 1, name: `${name} total` }, entry.content),
        ];
      }
      const { module, grades } = entry;
      // Stays undefined for an item without an activity, which is sent as "manual".
      const link = module && `${site.url}/module?id=${module.id}`;

      return [
        row(
          { id, itemtype: module ? 'mod' : 'manual', itemmodule: module?.modname, link, depth, name },
          [entry],
          grades.get(userId)?.feedback,
        ),
      ];
    });

  // An empty gradebook sends no rows at all, not even a course total, but still names its columns.
  return {
    columns,
    rows: gradebook.length
      ? [
          ...rowsOf(gradebook, 0),
          row({ id: course.id, itemtype: 'coursetotal', depth: 0, name: 'Course total' }, gradebook),
        ]
      : [],
  };
}

function itemsOf(content: PracticeGradeCategory['content']): PracticeGradeItem[] {
  return content.flatMap((entry) => ('content' in entry ? itemsOf(entry.content) : [entry]));
}

/** What has not been graded yet counts for nothing. */
function totalOf(
  content: PracticeGradeCategory['content'],
  userId: number,
): { grade?: number; max: number; possible: number } {
  const items = itemsOf(content);
  // Asks whether a mark exists, not how high it is: Mina's 0 for the lab report counts with its 10
  // points, while her unmarked essay adds to possible alone.
  const graded = items.filter(({ grades }) => grades.has(userId));

  return {
    grade: graded.length ? graded.reduce((sum, { grades }) => sum + grades.get(userId)!.grade, 0) : undefined,
    max: graded.reduce((sum, { max }) => sum + max, 0),
    possible: items.reduce((sum, { max }) => sum + max, 0),
  };
}

/**
 * Keeps an ungraded "–" apart from a grade of 0, which becomes "0.0".
 */
function format(grade: number | undefined): string {
  return grade === undefined ? '–' : grade.toFixed(1);
}

function addGrades(world: PracticeWorld): void {
  const item = (courseId: number, name: string, max: number, modname?: string): PracticeGradeItem => ({
    id: world.nextId(),
    name,
    max,
    grades: new Map(),
    // They open, though nothing is in them.
    module: modname ? world.addModule(courseId, 1, { modname, name, data: { pages: [] } }) : undefined,
  });
  const category = (name: string, content: PracticeGradeCategory['content']): PracticeGradeCategory => ({
    id: world.nextId(),
    totalId: world.nextId(),
    name,
    content,
  });
  // The user must exist in the world already. A second mark for the same user replaces the first.
  const mark = ({ grades }: PracticeGradeItem, username: string, grade: number, feedback?: string): void => {
    grades.set(world.getUser(username)!.id, { grade, feedback });
  };

  const statistics = world.addCourse({
    fullname: 'Statistics for the natural sciences',
    groups: { Morning: ['mina', 'jonas'], Evening: ['omar', 'lea'] },
  });
  const quiz = item(statistics.id, 'Quiz: means & medians', 20, 'quiz');
  const report = item(statistics.id, 'Lab report', 10, 'assign');
  const talk = item(
    statistics.id,
    '<span lang="en" class="multilang">Talk</span><span lang="de" class="multilang">Vortrag</span>',
    5,
  );
  const essay = item(statistics.id, 'Essay: how to lie with a chart', 20, 'assign');
  const tasks = category('Weekly tasks', [quiz, report, talk]);
  // Categories are counted on their own, so one may have the number of a grade.
  tasks.id = report.id;
  // The gradebook holds the very objects that are marked below, so marks given after this line
  // still appear in it.
  statistics.gradebook = [tasks, category('Project', [essay])];
  mark(quiz, 'mina', 17.5, LONG_FEEDBACK);
  mark(report, 'mina', 0, 'The page was <em>empty</em>. <a href="https://example.org/report">Send it again</a>.');
  mark(talk, 'mina', 5);
  mark(quiz, 'omar', 12);
  mark(report, 'omar', 8);

  const chemistry = world.addCourse({ fullname: 'A year of chemistry', gradeColumns: ALL_COLUMNS });
  // Makes a long and deep table: 3 terms of 5 units with 20 items each are 300 items. With 33
  // categories, their 33 totals and the course total that comes to 367 rows, and experiments lie
  // three categories deep.
  chemistry.gradebook = [1, 2, 3].map((term) =>
    category(
      `Term ${term}`,
      [1, 2, 3, 4, 5].map((unit) =>
        category(`Unit ${term}.${unit}`, [
          category(
            'Experiments',
            Array.from({ length: 18 }, (_, index) => item(chemistry.id, `Experiment ${index + 1}`, 10)),
          ),
          item(chemistry.id, 'Presentation', 20),
          item(chemistry.id, 'Examination', 100),
        ]),
      ),
    ),
  );
  // Mina's marks run from 50 % to 100 % in cycles of six, Lea's from 40 % to 100 % in cycles of
  // seven, so the order between them changes. The first item gives 5 and 4 points of 10, the
  // seventh 5 and 10.
  itemsOf(chemistry.gradebook).forEach((entry, index) => {
    mark(entry, 'mina', entry.max * (0.5 + (index % 6) / 10));
    mark(entry, 'lea', entry.max * (0.4 + (index % 7) / 10));
  });
}

/**
 * A constant cannot be read before its own line has run, so addGrades may only be called once this
 * module has been evaluated.
 */
const LONG_FEEDBACK = `<p>Clear and complete, Mina. For question 6 look at figure 4 once more: which of the two values moves when one student is very tall?</p>
<p>Two things to try before the next quiz:</p><ul><li>Draw the numbers before you calculate.</li><li>Say in a sentence what the result means, as if to somebody who has never heard of a median.</li></ul>`;
