/*
 * Plays the site's part in the competency calls, from records kept in memory for each practice
 * world. Ratings are stored nowhere: ratingOf works them out from the evidence at each call, so a
 * new piece of evidence changes plans and courses alike. Handlers for plans go through enterUser
 * or enterPlan, and those for a course through enterCompetencies, before they read what belongs to
 * a user. Small functions such as competencyRecord and pathOf then turn the linked objects into
 * plain answers. addCompetencies fills the records when the world gets its content.
 */
import { escape, page } from '@core/login/practice';
import { summaryOf } from '@core/user/practice';
import { PracticeError, type PracticeContext, definePractice, enterCourse, may, mayOpen } from '@site/practice';
import type { PracticeCourse, PracticeWorld } from '@site/world';

import type {
  AddonCompetencyEvidenceRecord,
  AddonCompetencyModuleRecord,
  AddonCompetencyPathRecord,
  AddonCompetencyPlanRecord,
  AddonCompetencyRecord,
  AddonCompetencySummaryRecord,
  AddonCompetencyUserCompetencyRecord,
} from './server';

interface PracticeCompetency extends AddonCompetencyRecord {
  framework: { id: number; name: string };
  /** Of the competency that it is a part of. */
  parent?: PracticeCompetency;
  /**
   * Ids, not objects, and in one direction: if A names B here, B doesn't show A unless it names A
   * as well.
   */
  related: number[];
}

/** Somebody was rated, or something speaks for a rating. The last one that has a grade counts. */
interface PracticeEvidence {
  id: number;
  userid: number;
  competencyid: number;
  /**
   * Absent when the rating was given outside a course. Such evidence counts for plans but not for
   * the rating in a course.
   */
  courseid?: number;
  time: number;
  /** From 0, on the scale. */
  grade?: number;
  /** Id of whoever did it. */
  by?: number;
  description?: string;
  note?: string;
}

interface PracticePlan {
  /**
   * Without `statusname`, because planRecord derives it from `status`, so the two can't disagree.
   */
  plan: Omit<AddonCompetencyPlanRecord, 'statusname'>;
  /**
   * The same objects as in the records, not copies: the list of a course finds a user's plans by
   * comparing identity.
   */
  competencies: PracticeCompetency[];
  /** When it was completed, in seconds: its ratings are those of that day. */
  ended?: number;
}

interface PracticeCourseCompetency {
  competency: PracticeCompetency;
  /**
   * Ids of course modules; moduleRecords looks them up.
   */
  modules: number[];
}

declare module '@site/world' {
  interface PracticeCourse {
    /**
     * Left out for a course that doesn't use competencies, which also hides its entries in the
     * navigation and the administration.
     */
    competencies?: PracticeCourseCompetency[];
  }
}

/**
 * A grade is an index into this list, so the order matters: 0 is "Not yet competent" and 1 is
 * "Competent".
 */
const SCALE = [
  { name: 'Not yet competent', proficient: false },
  { name: 'Competent', proficient: true },
];
/**
 * Indexed by the status of a plan. ratingsIn uses entries 3 and 4 for single competencies too, so
 * new entries may only be added at the end.
 */
const STATUSES = ['Draft', 'Active', 'Complete', 'Waiting for review', 'In review'];
const OUTCOMES = ['Do nothing', 'Attach evidence', 'Send for review', 'Complete the competency'];

interface Records {
  competencies: PracticeCompetency[];
  evidence: PracticeEvidence[];
  plans: PracticePlan[];
}

/**
 * Keyed weakly by world: two sites don't share records, and the records can be collected together
 * with their world.
 */
const records = new WeakMap<PracticeWorld, Records>();

/**
 * Creates the records on first use. The arrays are handed out as they are, so whoever pushes to
 * them changes the world.
 */
function recordsOf(world: PracticeWorld): Records {
  const found = records.get(world) ?? { competencies: [], evidence: [], plans: [] };
  records.set(world, found);

  return found;
}

/** Teachers see it of those whom they teach. */
function enterUser(userid: number, context: PracticeContext): void {
  const { world, user } = context;
  // One course is enough in which the user takes part and the asker has the right.
  const maySee = world.courses.some(
    (course) => course.participants.has(userid) && may('competency:viewothers', { course }, context),
  );
  // Your own data needs no right. For an unknown id no course matches, so the answer is a refusal
  // and not "not found".
  if (userid !== user.id && !maySee) {
    throw new PracticeError('nopermissions', 'You may not see what others are good at.');
  }
}

/**
 * Looks up the plan first, since its owner decides who may see it. A missing plan gives
 * `plannotfound`, somebody else's may give `nopermissions`.
 */
function enterPlan(planid: number, context: PracticeContext): PracticePlan {
  const found = recordsOf(context.world).plans.find(({ plan }) => plan.id === planid);
  if (!found) {
    throw new PracticeError('plannotfound', 'There is no such learning plan.');
  }
  enterUser(found.plan.userid, context);

  return found;
}

/**
 * Searches the given list alone: a competency that exists on the site but not in this plan or
 * course is refused like an unknown one.
 */
function find(competencyid: number, among: PracticeCompetency[]): PracticeCompetency {
  const competency = among.find(({ id }) => id === competencyid);
  if (!competency) {
    throw new PracticeError('competencynotfound', 'There is no such competency here.');
  }

  return competency;
}

function evidenceOf(
  userid: number,
  competencyid: number,
  world: PracticeWorld,
  { courseid, until = Infinity }: { courseid?: number; until?: number } = {},
): PracticeEvidence[] {
  // Newest first, which ratingOf relies on. `filter` makes a new array, so sorting leaves the
  // records in their order. Evidence from the very second of `until` still counts, and an
  // undefined `until`, as a running plan passes it, falls back to Infinity.
  return recordsOf(world)
    .evidence.filter(
      (evidence) =>
        evidence.userid === userid &&
        evidence.competencyid === competencyid &&
        (!courseid || evidence.courseid === courseid) &&
        evidence.time <= until,
    )
    .sort((a, b) => b.time - a.time);
}

/**
 * Takes the newest evidence with a grade and skips what has none. The comparison with undefined
 * matters, because grade 0 is a real rating and must not be passed over. Without any grade the
 * proficiency is null, which differs from false: not rated, instead of rated as not yet competent.
 */
function ratingOf(...place: Parameters<typeof evidenceOf>): AddonCompetencyUserCompetencyRecord {
  const grade = evidenceOf(...place).find((evidence) => evidence.grade !== undefined)?.grade;

  return grade === undefined
    ? { proficiency: null, gradename: '', statusname: '' }
    : { proficiency: SCALE[grade].proficient, gradename: SCALE[grade].name, statusname: '' };
}

/** What a plan shows of a competency: since it has ended, the rating of that day beside today's. */
function ratingsIn(
  { plan: { userid, status }, ended }: PracticePlan,
  { id }: PracticeCompetency,
  world: PracticeWorld,
) {
  const usercompetency = ratingOf(userid, id, world);
  // Changes the object that ratingOf has just made, so nothing stored is touched. Only a plan that
  // waits for review or is in review marks its competencies.
  usercompetency.statusname = status === 3 || status === 4 ? STATUSES[status] : '';

  // A plan that hasn't ended leaves `usercompetencyplan` out, so that readers using `??` fall
  // through to today's rating.
  return ended
    ? { usercompetency, usercompetencyplan: ratingOf(userid, id, world, { until: ended }) }
    : { usercompetency };
}

function planRecord({ plan }: PracticePlan): AddonCompetencyPlanRecord {
  return { ...plan, statusname: STATUSES[plan.status] };
}

/**
 * Picks the four public fields; parent, framework and related ids stay out of the answer.
 */
function competencyRecord({ id, shortname, idnumber, description }: PracticeCompetency): AddonCompetencyRecord {
  return { id, shortname, idnumber, description };
}

function pathOf(competency: PracticeCompetency, { site }: PracticeContext): AddonCompetencyPathRecord {
  const steps: PracticeCompetency[] = [];
  // Climbs from the competency to the top and puts each step in front, so LAB-1 gives LAB, then
  // LAB-1 with `last` set. The chain of parents must not form a circle, or this never ends.
  for (let step: PracticeCompetency | undefined = competency; step; step = step.parent) {
    steps.unshift(step);
  }

  return {
    framework: competency.framework,
    ancestors: steps.map(({ id, shortname }) => ({ id, name: shortname, last: id === competency.id })),
    showlinks: true,
    pluginbaseurl: `${site.url}/competency`,
    pagecontextid: 1,
  };
}

/**
 * The related ones come in the order of the records, not of `related`, and an id without a
 * competency drops out silently.
 */
function summaryRecord(competency: PracticeCompetency, context: PracticeContext): AddonCompetencySummaryRecord {
  return {
    competency: competencyRecord(competency),
    comppath: pathOf(competency, context),
    relatedcompetencies: recordsOf(context.world)
      .competencies.filter(({ id }) => competency.related.includes(id))
      .map(competencyRecord),
  };
}

function evidenceRecords(evidence: PracticeEvidence[], context: PracticeContext): AddonCompetencyEvidenceRecord[] {
  // Evidence without `by` gets no `actionuser`, which stands for something that the site did
  // itself.
  return evidence.map(({ id, time, grade, by, description, note }) => ({
    id,
    actionuser: by ? summaryOf(context.world.getUser(by)!, context) : undefined,
    timemodified: time,
    gradename: grade === undefined ? '' : SCALE[grade].name,
    description,
    note,
  }));
}

function moduleRecords({ modules }: PracticeCourseCompetency, context: PracticeContext): AddonCompetencyModuleRecord[] {
  const { site, world } = context;

  // Modules that the asker may not open are dropped, so two users can get different lists for the
  // same competency.
  return modules
    .filter((cmid) => mayOpen(cmid, context))
    .map((cmid) => {
      const { name, modname } = world.getModule(cmid)!.module;
      const icon = `icons/mod_${modname}.svg`;

      return {
        id: cmid,
        name,
        url: `${site.url}/module?id=${cmid}`,
        iconurl: world.files.has(icon) ? site.fileUrl(icon) : '',
      };
    });
}

function percentage(part: number, whole: number): number {
  // Rounds to one decimal: 1 of 3 gives 333.3, rounded to 333, then 33.3. An empty whole gives 0
  // instead of NaN.
  return whole ? Math.round((part / whole) * 1000) / 10 : 0;
}

/** The competencies of a course, for those who may see how this user does there. */
function enterCompetencies(
  courseid: number,
  userid: number,
  context: PracticeContext,
): PracticeCourse & Required<Pick<PracticeCourse, 'competencies'>> {
  // The asker must get into the course first. The right is then checked in this very course,
  // whereas enterUser accepts any course that fits.
  const course = enterCourse(courseid, context);
  if (userid !== context.user.id && !may('competency:viewothers', { course }, context)) {
    throw new PracticeError('nopermissions', 'You may not see how others are rated.');
  }

  // A shallow copy, so the course itself doesn't gain an empty list that would make its navigation
  // entry appear.
  return { ...course, competencies: course.competencies ?? [] };
}

export default definePractice({
  rights: { 'competency:viewothers': ['assistant', 'teacher'], 'competency:manage': ['teacher'] },
  navigationOptions: {
    // Participants see the entry, whatever their role; the one in the administration below asks
    // for the right to view others.
    competencies: ({ competencies, participants }, { user }) => !!competencies && participants.has(user.id),
  },
  administrationOptions: {
    competencies: (course, context) => !!course.competencies && may('competency:viewothers', { course }, context),
  },

  functions: {
    core_competency_get_user_plans: ({ userid }, context) => {
      enterUser(userid, context);

      return {
        plans: recordsOf(context.world)
          .plans.filter(({ plan }) => plan.userid === userid)
          .map(planRecord),
      };
    },

    core_competency_get_plan: ({ planid }, context) => {
      const plan = enterPlan(planid, context);
      const competencies = plan.competencies.map((competency) => ({
        competency: competencyRecord(competency),
        ...ratingsIn(plan, competency, context.world),
      }));
      // The rating of the day on which the plan ended goes before today's, so a completed plan
      // keeps its count when somebody is rated anew. An unrated competency has null and doesn't
      // count.
      const reached = competencies.filter(
        ({ usercompetency, usercompetencyplan }) => (usercompetencyplan ?? usercompetency).proficiency,
      ).length;
      const share = percentage(reached, competencies.length);

      return {
        plan: planRecord(plan),
        competencies,
        competencycount: competencies.length,
        proficientcompetencycount: reached,
        proficientcompetencypercentage: share,
        proficientcompetencypercentageformatted: `${share}%`,
      };
    },

    core_competency_get_competency_in_plan: ({ planid, competencyid }, context) => {
      const { world } = context;
      const plan = enterPlan(planid, context);
      const competency = find(competencyid, plan.competencies);
      const { userid } = plan.plan;

      // `userid` is the owner of the plan, who may not be the one who asks. The evidence stops at
      // the end of the plan as well, so it explains the plan's rating and leaves out what came
      // later.
      return {
        user: summaryOf(world.getUser(userid)!, context),
        competency: summaryRecord(competency, context),
        ...ratingsIn(plan, competency, world),
        evidence: evidenceRecords(evidenceOf(userid, competencyid, world, { until: plan.ended }), context),
      };
    },

    core_competency_get_competency_in_course: ({ courseid, competencyid, userid }, context) => {
      const { world } = context;
      const { competencies } = enterCompetencies(courseid, userid, context);
      const competency = find(
        competencyid,
        competencies.map((entry) => entry.competency),
      );

      // `find` returned the very object of the entry, so comparing identity leads back to its
      // modules and can't fail.
      return {
        user: summaryOf(world.getUser(userid)!, context),
        competency: summaryRecord(competency, context),
        usercompetencycourse: ratingOf(userid, competencyid, world, { courseid }),
        coursemodules: moduleRecords(
          competencies.find((entry) => entry.competency === competency)!,
          context,
        ),
        evidence: evidenceRecords(evidenceOf(userid, competencyid, world, { courseid }), context),
      };
    },

    // Searches all competencies of the world, whether or not a plan or course holds them. The
    // answer has nobody's rating.
    core_competency_get_competency: ({ competencyid }, context) =>
      summaryRecord(find(competencyid, recordsOf(context.world).competencies), context),

    core_competency_get_course_competencies: ({ courseid, userid }, context) => {
      const { site, world } = context;
      const course = enterCompetencies(courseid, userid, context);
      const { competencies, participants } = course;
      // About the user who is looked at, while `canManage` below is about the one who asks. For a
      // teacher's own page there are therefore neither ratings nor plans.
      const isStudent = participants.get(userid)?.role === 'student';
      const canManage = may('competency:manage', { course }, context);
      const { plans } = recordsOf(world);
      // Counts evidence from this course alone: a rating given elsewhere doesn't make a competency
      // reached here.
      const isReached = (id: number, by: number): boolean => !!ratingOf(by, id, world, { courseid }).proficiency;
      const reached = competencies.filter(({ competency }) => isReached(competency.id, userid)).length;
      const students = [...participants].filter(([, { role }]) => role === 'student').map(([id]) => id);
      // The first three, in the order of the course, that at least one student hasn't reached.
      // Others than managers get an empty list, and the count in the statistics follows it.
      const hardest = canManage
        ? competencies
            .map(({ competency }) => competency)
            .filter(({ id }) => students.some((student) => !isReached(id, student)))
            .slice(0, 3)
        : [];

      return {
        statistics: {
          competencycount: competencies.length,
          proficientcompetencycount: reached,
          proficientcompetencypercentage: percentage(reached, competencies.length),
          canbegradedincourse: isStudent,
          canmanagecoursecompetencies: canManage,
          leastproficientcount: hardest.length,
          leastproficient: hardest.map(competencyRecord),
        },
        cangradecompetencies: canManage,
        settings: { pushratingstouserplans: true },
        competencies: competencies.map((entry) => ({
          competency: competencyRecord(entry.competency),
          usercompetencycourse: isStudent ? ratingOf(userid, entry.competency.id, world, { courseid }) : undefined,
          comppath: pathOf(entry.competency, context),
          ruleoutcomeoptions: OUTCOMES.map((text, index) => ({ text, selected: index === 1 })),
          coursemodules: moduleRecords(entry, context),
          plans: isStudent
            ? plans
                .filter((own) => own.plan.userid === userid && own.competencies.includes(entry.competency))
                .map(({ plan: { id, name } }) => ({ id, name, userid, url: `${site.url}/competency/plan?id=${id}` }))
            : undefined,
        })),
      };
    },
  },

  pages: {
    '/competency/competencies.php': (_request, response, { world }, url) => {
      const id = Number(url.searchParams.get('competencyframeworkid'));
      const { competencies } = recordsOf(world);
      // Frameworks have no list of their own, so the name comes from the first competency found. A
      // framework without competencies is shown as missing.
      const own = competencies.filter(({ framework }) => framework.id === id);
      page(
        response,
        escape(own[0]?.framework.name ?? 'No such framework'),
        `<ul>${own.map(({ shortname }) => `<li>${escape(shortname)}</li>`).join('')}</ul>`,
      );
    },
  },

  content: addCompetencies,
});

/** A laboratory with plans in every state, and a curriculum that is as large as they get. */
function addCompetencies(world: PracticeWorld): void {
  const { competencies, evidence, plans } = recordsOf(world);
  // The users must be in the world before this content is added.
  const mina = world.getUser('mina')!.id;
  const ada = world.getUser('ada')!.id;
  const addFramework = (name: string) => ({ id: world.nextId(), name });
  const add = (
    framework: PracticeCompetency['framework'],
    idnumber: string,
    shortname: string,
    more: Partial<PracticeCompetency> = {},
  ): PracticeCompetency => {
    // `more` is spread last, so it can replace the defaults, such as the empty `related`.
    const competency = { id: world.nextId(), shortname, idnumber, framework, related: [], ...more };
    competencies.push(competency);

    return competency;
  };
  // `days` counts back from now. By default ada rates mina; `more` can change either, and an
  // explicit `by: undefined` removes the rater.
  const rate = (competency: PracticeCompetency, days: number, more: Partial<PracticeEvidence>): void => {
    evidence.push({
      id: world.nextId(),
      userid: mina,
      competencyid: competency.id,
      time: world.inDays(-days),
      by: ada,
      ...more,
    });
  };

  const laboratory = addFramework('Laboratory skills');
  const working = add(laboratory, 'LAB', 'Working', {
    description: '<p>Everything that is done with the hands.</p>',
  });
  const safety = add(laboratory, 'LAB-1', 'Works safely in the laboratory', { parent: working });
  const samples = add(laboratory, 'LAB-2', 'Prepares samples for the microscope', { parent: working });
  // Made before the report, which needs its id, and without a parent, so its path has a single
  // step.
  const results = add(laboratory, 'COM-2', 'Explains results to others');
  const report = add(laboratory, 'LAB-3', 'Writes a clear report', {
    parent: working,
    related: [results.id],
    description: '<p>Says what was expected, what was done and what came out, so that somebody else can repeat it.</p>',
  });
  const arabic = addFramework('مهارات البحث');
  // The inner call runs first, so the parent is already recorded when its child is added.
  const questions = add(arabic, 'ASK-1', 'يطرح أسئلة جيدة', { parent: add(arabic, 'ASK', 'الأسئلة') });

  const course = world.addCourse({ fullname: 'Working in the laboratory' });
  const addPage = (name: string): number =>
    world.addModule(course.id, 1, { modname: 'page', name, data: { content: `<p>${name}.</p>` } }).id;
  const [goggles, osmosis] = [addPage('Goggles and gloves'), addPage('Lab report: osmosis')];
  // Samples and results are left out: they appear in plans but not in this course.
  course.competencies = [
    { competency: safety, modules: [goggles] },
    { competency: report, modules: [osmosis] },
    { competency: questions, modules: [] },
  ];

  const inCourse = { courseid: course.id, description: 'Rated by hand in the course "Working in the laboratory".' };
  rate(safety, 200, { grade: 1, description: 'Rated by hand.' });
  rate(safety, 20, { ...inCourse, grade: 1 });
  rate(samples, 90, { grade: 1, by: undefined, description: 'The course "Pond life" was completed.' });
  // Competent 150 days ago, not yet competent 6 days ago. A plan that ended 100 days ago keeps the
  // first rating, while running plans and the course show the second.
  rate(report, 150, { grade: 1, description: 'Rated by hand.', note: 'A good beginning.' });
  rate(report, 6, {
    ...inCourse,
    grade: 0,
    note: 'Your figures are right. Say what you expected before you say what you saw.',
  });
  // For omar, so this competency stays unrated in mina's plans.
  rate(questions, 5, { ...inCourse, userid: world.getUser('omar')!.id, grade: 1 });

  const plan = (
    name: string,
    status: number,
    content: PracticeCompetency[],
    more: Partial<AddonCompetencyPlanRecord> = {},
    ended?: number,
  ): void => {
    const record = { id: world.nextId(), userid: mina, name, status, duedate: 0, ...more };
    plans.push({ plan: record, competencies: content, ended });
  };
  // Mina has reached safety and samples; the report was rated down and the last two have no
  // rating. That makes 2 of 5, or 40%.
  plan('Laboratory assistant, first year', 1, [safety, samples, report, results, questions], {
    description: '<p>What you need to work in the laboratory on your own. Each step can be done in any course.</p>',
    duedate: world.inDays(188),
    template: { shortname: 'Laboratory assistant' },
  });
  plan('Working with others', 3, [results], { duedate: world.inDays(22) });
  plan('Speaking in public', 4, [results, questions]);
  // Since then the report has been rated anew.
  plan('Getting started', 2, [safety, report], {}, world.inDays(-100));
  // Has no competencies, so its percentage is that of an empty whole.
  plan('Ideas for the summer', 0, []);
  plan('خطة البحث', 1, [questions], { userid: world.getUser('omar')!.id });

  const curriculum = addFramework('The whole curriculum');
  const large = world.addCourse({ fullname: 'Everything at once' });
  // Each goes through `add`, so the 500 are also in the records of the world, numbered CUR-1 to
  // CUR-500.
  large.competencies = Array.from({ length: 500 }, (_, index) => ({
    competency: add(curriculum, `CUR-${index + 1}`, `Knows chapter ${index + 1}`),
    modules: [],
  }));
}
