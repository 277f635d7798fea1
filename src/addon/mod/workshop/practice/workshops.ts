import type { CoreSiteFile } from '@classes/attachment';
import {
  type PracticeContext,
  PracticeError,
  type PracticePlace,
  enterInstance,
  enterModule,
  groupsOf,
  may,
  maySee,
} from '@site/practice';
import type { PracticeModule } from '@site/world';

import { summaryOf } from '../../../../core/user/practice';
import type {
  AddonModWorkshopAccessRecord,
  AddonModWorkshopAssignedAssessment,
  AddonModWorkshopPart,
  AddonModWorkshopPerson,
  AddonModWorkshopPhaseRecord,
  AddonModWorkshopRecord,
  AddonModWorkshopSubmissionInfo,
  AddonModWorkshopSiteSubmission,
  AddonModWorkshopWholeAssessment,
} from '../server';
import { type PracticeCriterion, STRATEGIES, judge } from './strategies';

export const [SETUP, SUBMISSION, ASSESSMENT, GRADING, CLOSED] = [1, 2, 3, 4, 5];

export interface PracticeSubmission {
  id: number;
  user: number;
  title: string;
  content: string;
  files: CoreSiteFile[];
  timemodified: number;
  deleted?: boolean;
  published?: boolean;
  gradeover?: number | null;
  feedback?: string;
  feedbackby?: number;
}

export interface PracticeAssessment {
  id: number;
  submission: number;
  reviewer: number;
  weight: number;
  data: Record<string, any>;
  /** From 0 to 1; missing until the reviewer is done. */
  share?: number;
  feedback?: string;
  files: CoreSiteFile[];
  gradeover?: number | null;
  feedbackreviewer?: string;
  feedbackreviewerby?: number;
}

export interface PracticeWorkshop {
  phase: number;
  strategy: string;
  criteria: PracticeCriterion[];
  grade: number;
  gradinggrade: number;
  conclusion?: string;
  instructauthors?: string;
  instructreviewers?: string;
  text: AddonModWorkshopPart;
  files: AddonModWorkshopPart;
  filetypes?: string;
  feedback: AddonModWorkshopPart;
  feedbackfiles: number;
  submissionend: number;
  assessmentend: number;
  /** Submissions are taken behind their end, too. */
  late?: boolean;
  /** Reviewers don't hear whose work it is, or authors who has assessed it. */
  hidesauthors?: boolean;
  hidesreviewers?: boolean;
  /** Learners look at example submissions first, on the site. */
  examples?: boolean;
  /** How many assessments each submission is to get. */
  reviews: number;
  /** What the site's filters make of words. */
  filter?: Record<string, string>;
  submissions: PracticeSubmission[];
  assessments: PracticeAssessment[];
}

export interface PracticeWorkshopPlace extends Omit<PracticePlace, 'module'> {
  module: Omit<PracticeModule, 'data'> & { data: PracticeWorkshop };
}

const MAX_FILES = 2;
const MAX_BYTES = 5242880;

export function enterWorkshop(instance: number, context: PracticeContext, right?: string): PracticeWorkshopPlace {
  return enterInstance('workshop', instance, context, right) as PracticeWorkshopPlace;
}

/** The workshop in which something stands. */
function findPlace(
  context: PracticeContext,
  holds: (workshop: PracticeWorkshop) => boolean,
): PracticeWorkshopPlace | undefined {
  const module = context.world.getModules<PracticeWorkshop>('workshop').find(({ data }) => data && holds(data));

  return module && (enterModule(module.id, context) as PracticeWorkshopPlace);
}

export function findSubmission(id: number, context: PracticeContext) {
  const place = findPlace(context, ({ submissions }) => submissions.some((other) => other.id === id && !other.deleted));
  const submission = place?.module.data.submissions.find((other) => other.id === id);
  if (!place || !submission || !maySeeSubmission(submission, place, context)) {
    throw new PracticeError('submissiongone', 'This submission is no longer there, or not for you.');
  }

  return { place, submission };
}

export function findAssessment(id: number, context: PracticeContext) {
  const place = findPlace(context, ({ assessments }) => assessments.some((other) => other.id === id));
  const assessment = place?.module.data.assessments.find((other) => other.id === id);
  if (!place || !assessment || !maySeeAssessment(assessment, place, context)) {
    throw new PracticeError('assessmentgone', 'This submission is no longer yours to assess.');
  }

  return { place, assessment, submission: submissionOf(assessment, place) };
}

function submissionOf({ submission }: PracticeAssessment, { module }: PracticeWorkshopPlace): PracticeSubmission {
  return module.data.submissions.find(({ id }) => id === submission)!;
}

export function maySeeSubmission(
  { id, user, published, deleted }: PracticeSubmission,
  place: PracticeWorkshopPlace,
  context: PracticeContext,
): boolean {
  const { phase, assessments } = place.module.data;
  const reader = context.user.id;

  return (
    user === reader ||
    (!deleted &&
      ((seesAll(place, context) && maySee(user, place, context)) ||
        (phase >= ASSESSMENT && assessments.some((other) => other.submission === id && other.reviewer === reader)) ||
        (phase === CLOSED && !!published && maySee(user, place, context))))
  );
}

function maySeeAssessment(
  assessment: PracticeAssessment,
  place: PracticeWorkshopPlace,
  context: PracticeContext,
): boolean {
  const { phase } = place.module.data;
  const submission = submissionOf(assessment, place);
  const isAuthor = submission.user === context.user.id;

  return (
    (assessment.reviewer === context.user.id && phase >= ASSESSMENT) ||
    (seesAll(place, context) && maySee(submission.user, place, context)) ||
    (phase === CLOSED && isAuthor && assessment.share !== undefined)
  );
}

function seesAll(place: PracticeWorkshopPlace, context: PracticeContext): boolean {
  return may('workshop:viewall', place, context);
}

export function ownSubmission(
  { module }: PracticeWorkshopPlace,
  { user }: PracticeContext,
  orDeleted = false,
): PracticeSubmission | undefined {
  return module.data.submissions.find((other) => other.user === user.id && (orDeleted || !other.deleted));
}

/** Why nothing can be handed in or changed now. */
export function reasonAgainstSubmitting(
  place: PracticeWorkshopPlace,
  context: PracticeContext,
): PracticeError | undefined {
  const { phase, submissionend, late } = place.module.data;
  if (!may('workshop:submit', place, context)) {
    return new PracticeError('nopermissions', 'You may not hand in anything here.');
  }
  if (phase !== SUBMISSION) {
    return new PracticeError('notsubmitting', 'The submission phase has ended.');
  }
  if (submissionend && submissionend < context.world.time && !late) {
    return new PracticeError('toolate', `The submission phase ended on ${readable(submissionend)}.`);
  }

  return undefined;
}

export function reasonAgainstAssessing(
  { module }: PracticeWorkshopPlace,
  { world }: PracticeContext,
): PracticeError | undefined {
  const { phase, assessmentend } = module.data;
  if (phase !== ASSESSMENT) {
    return new PracticeError('notassessing', 'The assessment phase has ended.');
  }

  return assessmentend && assessmentend < world.time
    ? new PracticeError('toolate', `The assessment phase ended on ${readable(assessmentend)}.`)
    : undefined;
}

function readable(time: number): string {
  return new Date(time * 1000).toLocaleString('en-GB', { dateStyle: 'long', timeStyle: 'short' });
}

export function mayEvaluate(place: PracticeWorkshopPlace, context: PracticeContext): boolean {
  const { phase } = place.module.data;

  return may('workshop:evaluate', place, context) && phase >= ASSESSMENT && phase < CLOSED;
}

export function checkFiles(
  itemid: number | undefined,
  { module }: PracticeWorkshopPlace,
  { site, user }: PracticeContext,
  most = MAX_FILES,
): void {
  const files = itemid ? site.drafts.list(user, itemid) : [];
  const types = module.data.filetypes?.split(/[ ,]+/) ?? [];
  if (files.length > most || files.some(({ content }) => content.length > MAX_BYTES)) {
    throw new PracticeError('toomanyfiles', 'These are more or larger files than this workshop takes.');
  }
  if (types.length && files.some(({ filename }) => !types.some((type) => filename.toLowerCase().endsWith(type)))) {
    throw new PracticeError('wrongfiletype', `This workshop takes only files of these types: ${types.join(', ')}.`);
  }
}

/** Puts files where those read them who may read what they belong to. Their addresses tell nobody's name. */
export function takeFiles(
  itemid: number | undefined,
  folder: string,
  { module }: PracticeWorkshopPlace,
  { site, world, user }: PracticeContext,
  mayRead: (context: PracticeContext) => boolean,
): CoreSiteFile[] | undefined {
  if (itemid === undefined) {
    return undefined;
  }

  return itemid
    ? site.drafts.publish(user, itemid, `mod_workshop/${folder}`, {
        cmid: module.id,
        allowed: (reader) => mayRead({ site, world, user: reader }),
      })
    : [];
}

/** What a submission has got, from 0 to 1. */
function shareOf(submission: PracticeSubmission, { assessments }: PracticeWorkshop): number | undefined {
  const done = assessments.filter((other) => other.submission === submission.id && other.share !== undefined);
  const weight = done.reduce((sum, other) => sum + other.weight, 0);

  return weight ? done.reduce((sum, other) => sum + other.share! * other.weight, 0) / weight : undefined;
}

/** Whoever assesses like the others gets the best grade for it. */
function gradingGradeOf(assessment: PracticeAssessment, workshop: PracticeWorkshop): number | undefined {
  const submission = workshop.submissions.find(({ id }) => id === assessment.submission)!;
  const share = shareOf(submission, workshop);

  return workshop.phase < GRADING || assessment.share === undefined || share === undefined
    ? undefined
    : Math.round(workshop.gradinggrade * (1 - Math.abs(assessment.share - share)));
}

function gradeOf(submission: PracticeSubmission, workshop: PracticeWorkshop): number | undefined {
  const share = shareOf(submission, workshop);

  return share === undefined ? undefined : Math.round(share * workshop.grade);
}

function assessingGradeOf(userId: number, workshop: PracticeWorkshop): number | undefined {
  const grades = workshop.assessments
    .filter(({ reviewer }) => reviewer === userId)
    .flatMap((other) => other.gradeover ?? gradingGradeOf(other, workshop) ?? []);

  return grades.length ? Math.round(grades.reduce((sum, grade) => sum + grade, 0) / grades.length) : undefined;
}

function personOf(userId: number | undefined, isHidden: boolean, context: PracticeContext): AddonModWorkshopPerson {
  const user = userId && !isHidden ? context.world.getUser(userId) : undefined;
  if (!user) {
    return {};
  }
  const { id, fullname, profileimageurl } = summaryOf(user, context);

  return { userid: id, userfullname: fullname, userpictureurl: profileimageurl };
}

function authorOf({ user }: PracticeSubmission, place: PracticeWorkshopPlace, context: PracticeContext) {
  return personOf(
    user,
    !!place.module.data.hidesauthors && user !== context.user.id && !seesAll(place, context),
    context,
  );
}

function reviewerOf({ reviewer }: PracticeAssessment, place: PracticeWorkshopPlace, context: PracticeContext) {
  const isHidden = !!place.module.data.hidesreviewers && reviewer !== context.user.id && !seesAll(place, context);

  return personOf(reviewer, isHidden, context);
}

function filter(text: string, { filter: words = {} }: PracticeWorkshop): string {
  return Object.entries(words).reduce((filtered, [word, made]) => filtered.replaceAll(word, made), text);
}

/** What lists say of a submission. */
export function submissionRow(
  submission: PracticeSubmission,
  place: PracticeWorkshopPlace,
  context: PracticeContext,
): AddonModWorkshopSiteSubmission {
  const { data, instance } = place.module;
  const isTeacher = seesAll(place, context);
  const isAuthor = submission.user === context.user.id;
  const seesGrades = isTeacher || (isAuthor && data.phase === CLOSED);

  return {
    id: submission.id,
    workshopid: instance,
    title: submission.title,
    timemodified: submission.timemodified,
    ...authorOf(submission, place, context),
    ...(seesGrades && {
      submissiongrade: gradeOf(submission, data),
      submissiongradeover: submission.gradeover ?? undefined,
      gradinggrade: assessingGradeOf(submission.user, data),
    }),
  };
}

export function reportRow(
  submission: PracticeSubmission,
  place: PracticeWorkshopPlace,
  context: PracticeContext,
): AddonModWorkshopSiteSubmission {
  const { assessments } = place.module.data;
  const brief = (found: PracticeAssessment[]) => found.map(({ id }) => ({ id }));
  const received = assessments.filter((other) => other.submission === submission.id);
  const given = assessments.filter((other) => other.reviewer === submission.user);
  const isDone = ({ share }: PracticeAssessment): boolean => share !== undefined;

  return {
    ...submissionRow(submission, place, context),
    reviewedby: brief(received),
    reviewedbycount: received.filter(isDone).length,
    reviewerof: brief(given),
    reviewerofcount: given.filter(isDone).length,
    groupids: place.course.groups.filter(({ members }) => members.has(submission.user)).map(({ id }) => id),
  };
}

export function submissionRecord(
  submission: PracticeSubmission,
  place: PracticeWorkshopPlace,
  context: PracticeContext,
): AddonModWorkshopSiteSubmission {
  const { data } = place.module;
  const isAuthor = submission.user === context.user.id;
  const seesFeedback = seesAll(place, context) || (isAuthor && data.phase === CLOSED);
  const content = filter(submission.content, data);

  return {
    ...submissionRow(submission, place, context),
    content,
    ...(isAuthor && content !== submission.content && { written: submission.content }),
    // Those of the beginning don't know the site's address yet.
    attachmentfiles: submission.files.map((file) => ({
      ...file,
      fileurl: new URL(file.fileurl!, `${context.site.url}/pluginfile/`).href,
    })),
    published: !!submission.published,
    ...(seesFeedback && {
      feedbackauthor: submission.feedback ?? '',
      feedbackby: personOf(submission.feedbackby, false, context),
    }),
  };
}

export function infoOf(
  submission: PracticeSubmission,
  place: PracticeWorkshopPlace,
  context: PracticeContext,
): AddonModWorkshopSubmissionInfo {
  const { assessments, phase } = place.module.data;
  const isAuthor = submission.user === context.user.id;
  const mayChange = isAuthor && !reasonAgainstSubmitting(place, context);
  const canevaluate = mayEvaluate(place, context) && !isAuthor;
  const listed = (found: PracticeAssessment[]) =>
    found
      .filter((other) => maySeeAssessment(other, place, context))
      .map((other) => assessmentRow(other, place, context));

  return {
    submission: {
      ...submissionRecord(submission, place, context),
      reviewedby: listed(assessments.filter((other) => other.submission === submission.id)),
      reviewerof:
        seesAll(place, context) || (isAuthor && phase === CLOSED)
          ? listed(assessments.filter((other) => other.reviewer === submission.user))
          : [],
    },
    canedit: mayChange,
    candelete: mayChange,
    canevaluate,
    canpublish: canevaluate,
  };
}

function assessmentRow(
  assessment: PracticeAssessment,
  place: PracticeWorkshopPlace,
  context: PracticeContext,
): AddonModWorkshopAssignedAssessment & { weight: number } {
  const { data, instance } = place.module;
  const { share } = assessment;
  const submission = submissionOf(assessment, place);
  const seesGrading = seesAll(place, context) || (assessment.reviewer === context.user.id && data.phase === CLOSED);

  return {
    id: assessment.id,
    ...reviewerOf(assessment, place, context),
    grade: share === undefined ? null : Math.round(share * data.grade),
    weight: assessment.weight,
    ...(seesGrading && {
      gradinggrade: gradingGradeOf(assessment, data),
      gradinggradeover: assessment.gradeover ?? undefined,
    }),
    submission: {
      id: submission.id,
      workshopid: instance,
      title: submission.title,
      timemodified: submission.timemodified,
      ...authorOf(submission, place, context),
    },
  };
}

export function assessmentsFor(
  place: PracticeWorkshopPlace,
  context: PracticeContext,
): AddonModWorkshopAssignedAssessment[] {
  const { assessments, phase } = place.module.data;

  return phase < ASSESSMENT
    ? []
    : assessments
        .filter(({ reviewer }) => reviewer === context.user.id)
        .map((assessment) => assessmentRow(assessment, place, context));
}

export function assessmentRecord(
  assessment: PracticeAssessment,
  place: PracticeWorkshopPlace,
  context: PracticeContext,
): AddonModWorkshopWholeAssessment {
  const { data } = place.module;
  const isReviewer = assessment.reviewer === context.user.id;

  return {
    ...assessmentRow(assessment, place, context),
    feedbackauthor: assessment.feedback ?? '',
    feedbackattachmentfiles: assessment.files,
    ...((seesAll(place, context) || (isReviewer && data.phase === CLOSED)) && {
      feedbackreviewer: assessment.feedbackreviewer ?? '',
      feedbackreviewerby: personOf(assessment.feedbackreviewerby, false, context),
    }),
    form: {
      fields: data.criteria.map((criterion) => ({
        dimtitle: criterion.title,
        description: criterion.description,
        ...STRATEGIES.get(data.strategy)?.describe(criterion),
      })),
      dimenssionscount: data.criteria.length,
      data: assessment.data,
    },
  };
}

export function workshopRecord({ course, module }: PracticeWorkshopPlace): AddonModWorkshopRecord {
  const { data } = module;

  return {
    id: module.instance,
    course: course.id,
    coursemodule: module.id,
    name: module.name,
    phase: data.phase,
    strategy: data.strategy,
    grade: data.grade,
    gradinggrade: data.gradinggrade,
    conclusion: data.phase === CLOSED ? data.conclusion : '',
    instructauthors: data.instructauthors,
    instructreviewers: data.instructreviewers,
    submissiontext: data.text,
    submissionfiles: data.files,
    nattachments: data.files === 'no' ? 0 : MAX_FILES,
    maxbytes: MAX_BYTES,
    submissionfiletypes: data.filetypes ?? '',
    overallfeedback: data.feedback,
    overallfeedbackfiles: data.feedbackfiles,
    overallfeedbackmaxbytes: MAX_BYTES,
    submissionend: data.late ? 0 : data.submissionend,
    assessmentend: data.assessmentend,
  };
}

export function accessOf(place: PracticeWorkshopPlace, context: PracticeContext): AddonModWorkshopAccessRecord {
  const maySubmit = !reasonAgainstSubmitting(place, context);
  const hasSubmission = !!ownSubmission(place, context);
  const isReviewer = place.module.data.assessments.some(({ reviewer }) => reviewer === context.user.id);

  return {
    canviewallsubmissions: seesAll(place, context),
    canallocate: may('workshop:allocate', place, context),
    canoverridegrades: may('workshop:evaluate', place, context),
    cansubmit: may('workshop:submit', place, context),
    canassess: may('workshop:assess', place, context) || isReviewer,
    creatingsubmissionallowed: maySubmit && !hasSubmission,
    modifyingsubmissionallowed: maySubmit && hasSubmission,
    assessingallowed: isReviewer && !reasonAgainstAssessing(place, context),
  };
}

export function userGradesOf(place: PracticeWorkshopPlace, context: PracticeContext) {
  const { data } = place.module;
  const submission = ownSubmission(place, context);
  const grade = submission && (submission.gradeover ?? gradeOf(submission, data));
  const assessing = assessingGradeOf(context.user.id, data);
  if (data.phase !== CLOSED || (grade === undefined && assessing === undefined)) {
    return undefined;
  }

  return {
    submissionlongstrgrade: grade === undefined ? '' : `${grade} out of ${data.grade}`,
    assessmentlongstrgrade: assessing === undefined ? '' : `${assessing} out of ${data.gradinggrade}`,
  };
}

/** The plan, with what the user has to do in it. */
export function phasesOf(place: PracticeWorkshopPlace, context: PracticeContext): AddonModWorkshopPhaseRecord[] {
  const { module } = place;
  const { data } = module;
  const { url } = context.site;
  const isTeacher = may('workshop:manage', place, context);
  const own = data.assessments.filter(({ reviewer }) => reviewer === context.user.id);
  const todo = own.filter(({ share }) => share === undefined).length;
  const done = (isDone: boolean, phase: number): string | null => (isDone ? '1' : data.phase > phase ? '' : null);
  const submissions = data.submissions.filter(({ deleted }) => !deleted);
  const learners = [...place.course.participants.values()].filter(({ role }) => role === 'student').length;
  const link = `${url}/module?id=${module.id}`;
  const until = (time: number): string => (time ? `<p>Until ${readable(time)}</p>` : '');
  const isAuthor = may('workshop:submit', place, context);
  const plan: [title: string, tasks: AddonModWorkshopPhaseRecord['tasks']][] = [
    [
      'Setup phase',
      isTeacher
        ? [
            { code: 'intro', title: 'Describe the workshop', link, completed: done(!!module.description, SETUP) },
            {
              code: 'editform',
              title: 'Prepare the assessment form',
              link,
              completed: done(!!data.criteria.length, SETUP),
            },
            ...(data.examples
              ? [{ code: 'prepareexamples', title: 'Prepare example submissions', completed: null }]
              : []),
          ]
        : [],
    ],
    [
      'Submission phase',
      [
        ...(data.examples && isAuthor ? [{ code: 'examples', title: 'Assess the examples', completed: null }] : []),
        ...(isAuthor
          ? [
              {
                code: 'submit',
                title: 'Submit your work',
                details: until(data.submissionend),
                completed: done(!!ownSubmission(place, context), SUBMISSION),
              },
            ]
          : []),
        ...(isTeacher
          ? [
              {
                code: 'allocate',
                title: 'Allocate submissions',
                details: `<p>Expected: ${learners}. Submitted: ${submissions.length}.</p>`,
                link,
                completed: done(data.assessments.length > 0, SUBMISSION),
              },
              ...(data.late ? [{ code: 'late', title: 'Late submissions are allowed', completed: 'info' }] : []),
            ]
          : []),
      ],
    ],
    [
      'Assessment phase',
      own.length
        ? [
            {
              code: 'assess',
              title: 'Assess the work of others',
              details: `<p>Total: ${own.length}. To do: ${todo}.</p>${until(data.assessmentend)}`,
              completed: done(!todo, ASSESSMENT),
            },
          ]
        : [],
    ],
    [
      'Grading phase',
      isTeacher
        ? [{ code: 'evaluate', title: 'Look at the grades', completed: done(data.phase > GRADING, GRADING) }]
        : [],
    ],
    [
      'Closed',
      isTeacher
        ? [{ code: 'conclusion', title: 'Write a conclusion', link, completed: done(!!data.conclusion, CLOSED) }]
        : [],
    ],
  ];

  return plan.map(([title, tasks], index) => ({
    code: index + 1,
    title,
    tasks,
    actions:
      isTeacher && index + 1 !== data.phase
        ? [{ type: 'switchphase', url: `${url}/workshop/phase?id=${module.id}&phase=${index + 1}` }]
        : [],
  }));
}

/** Whoever has handed in nothing assesses too. Each submission goes to those who have least to do, within its groups. */
export function allocate(place: PracticeWorkshopPlace, context: PracticeContext): void {
  const { course, module } = place;
  const { submissions, assessments, reviews } = module.data;
  const learners = [...course.participants].filter(([, { role }]) => role === 'student').map(([id]) => id);
  const load = new Map(learners.map((id) => [id, assessments.filter(({ reviewer }) => reviewer === id).length]));
  const mayMeet = (one: number, other: number): boolean =>
    module.groupmode !== 1 || course.groups.some(({ members }) => members.has(one) && members.has(other));

  for (const { id, user, deleted } of submissions) {
    const known = new Set(assessments.filter(({ submission }) => submission === id).map(({ reviewer }) => reviewer));
    const missing = deleted ? 0 : Math.max(0, reviews - known.size);
    const others = learners
      .filter((learner) => learner !== user && !known.has(learner) && mayMeet(learner, user))
      .sort((one, other) => load.get(one)! - load.get(other)!)
      .slice(0, missing);
    others.forEach((reviewer) => {
      load.set(reviewer, load.get(reviewer)! + 1);
      assessments.push({ id: context.world.nextId(), submission: id, reviewer, weight: 1, data: {}, files: [] });
    });
  }
}

export function listSubmissions(
  list: 'published' | 'report',
  groupid: number,
  place: PracticeWorkshopPlace,
  context: PracticeContext,
): PracticeSubmission[] {
  const { submissions, phase } = place.module.data;
  if (list === 'published') {
    return phase === CLOSED
      ? submissions.filter((other) => other.published && maySeeSubmission(other, place, context))
      : [];
  }
  if (!seesAll(place, context)) {
    throw new PracticeError('nopermissions', 'You may not see the work of everybody.');
  }
  const group = groupid ? groupsOf(place, context).find(({ id }) => id === groupid) : undefined;
  if (groupid && !group) {
    throw new PracticeError('notingroup', 'This group is not yours.');
  }

  return submissions.filter(
    (other) => !other.deleted && maySee(other.user, place, context) && (!group || group.members.has(other.user)),
  );
}

export function checkAnswers(
  data: Record<string, any>,
  feedback: string | undefined,
  { module }: PracticeWorkshopPlace,
): number {
  const { strategy, criteria, feedback: wants } = module.data;
  const share = judge(strategy, criteria, data);
  if (share === undefined) {
    throw new PracticeError('incomplete', 'An assessment needs an answer to each criterion.');
  }
  if (wants === 'required' && !(feedback ?? '').replace(/<[^>]*>|\s/g, '')) {
    throw new PracticeError('nofeedback', 'An assessment needs feedback for the author.');
  }

  return share;
}
