import type { IncomingMessage, ServerResponse } from 'node:http';

import { escape, page } from '@core/login/practice';
import { type PracticeContext, PracticeError, definePractice, enterModule, may } from '@site/practice';

import { addWorkshops } from './practice/courses';
import {
  ASSESSMENT,
  CLOSED,
  type PracticeSubmission,
  type PracticeWorkshopPlace,
  accessOf,
  allocate,
  assessmentRecord,
  assessmentsFor,
  checkAnswers,
  checkFiles,
  enterWorkshop,
  findAssessment,
  findSubmission,
  infoOf,
  listSubmissions,
  mayEvaluate,
  maySeeSubmission,
  ownSubmission,
  phasesOf,
  reasonAgainstAssessing,
  reasonAgainstSubmitting,
  reportRow,
  submissionRecord,
  submissionRow,
  takeFiles,
  userGradesOf,
  workshopRecord,
} from './practice/workshops';
import type {} from './server';

const MOST_AT_ONCE = 20;

export default definePractice({
  rights: {
    'workshop:submit': ['student'],
    'workshop:assess': ['student'],
    'workshop:viewall': ['assistant', 'teacher'],
    'workshop:evaluate': ['assistant', 'teacher'],
    'workshop:allocate': ['teacher'],
    'workshop:manage': ['teacher'],
  },

  current: {
    mod_workshop_save_submission: ({ workshopid, deleted }, context) => {
      const place = enterWorkshop(workshopid, context);
      const submission = ownSubmission(place, context);
      if (deleted || !submission) {
        return {};
      }
      const { title, content } = submission;

      return { title, content, files: { itemid: submissionRecord(submission, place, context).attachmentfiles ?? [] } };
    },
    mod_workshop_save_assessment: ({ assessmentid }, context) => {
      const { data, feedback = '', weight, files } = findAssessment(assessmentid, context).assessment;

      return { data, feedbackauthor: feedback, weight, files: { itemid: files } };
    },
    mod_workshop_evaluate_submission: ({ submissionid }, context) => {
      const { published = false, gradeover = null, feedback = '' } = findSubmission(submissionid, context).submission;

      return { published, gradeover, feedbackauthor: feedback };
    },
    mod_workshop_evaluate_assessment: ({ assessmentid }, context) => {
      const { weight, gradeover = null, feedbackreviewer = '' } = findAssessment(assessmentid, context).assessment;

      return { weight, gradinggradeover: gradeover, feedbackreviewer };
    },
  },

  functions: {
    mod_workshop_get_workshop: ({ cmid }, context) => {
      const place = enterModule(cmid, context) as PracticeWorkshopPlace;
      const submission = ownSubmission(place, context);

      return {
        workshop: workshopRecord(place),
        access: accessOf(place, context),
        phases: phasesOf(place, context),
        submission: submission && submissionRecord(submission, place, context),
        usergrades: userGradesOf(place, context),
      };
    },

    mod_workshop_get_submissions: ({ workshopid, list, groupid, from, count }, context) => {
      const place = enterWorkshop(workshopid, context);
      const all = listSubmissions(list, groupid, place, context);
      const toRow = list === 'report' ? reportRow : submissionRow;
      const end = from + Math.min(count, 300);

      return {
        items: all.slice(from, end).map((submission) => toRow(submission, place, context)),
        canLoadMore: end < all.length,
      };
    },

    mod_workshop_get_reviewer_assessments: ({ workshopid }, context) => ({
      assessments: assessmentsFor(enterWorkshop(workshopid, context), context),
    }),

    mod_workshop_get_submission: ({ submissionid }, context) => {
      const { place, submission } = findSubmission(submissionid, context);

      return infoOf(submission, place, context);
    },

    mod_workshop_get_assessment: ({ assessmentid }, context) => {
      const { place, assessment } = findAssessment(assessmentid, context);

      return assessmentRecord(assessment, place, context);
    },

    mod_workshop_get_whole_submissions: ({ submissionids }, context) => {
      if (submissionids.length > MOST_AT_ONCE) {
        throw new PracticeError('toomany', `At most ${MOST_AT_ONCE} submissions can be read at once.`);
      }

      return {
        submissions: submissionids.flatMap((id) => {
          try {
            const { place, submission } = findSubmission(id, context);
            const info = infoOf(submission, place, context);
            const assessments = info.submission.reviewedby!.map((other) =>
              assessmentRecord(findAssessment(other.id, context).assessment, place, context),
            );

            return [{ ...info, assessments }];
          } catch {
            return [];
          }
        }),
      };
    },

    mod_workshop_save_submission: ({ workshopid, deleted, ...params }, context) => {
      const place = enterWorkshop(workshopid, context);
      const { submissions } = place.module.data;
      const reason = reasonAgainstSubmitting(place, context);
      if (reason) {
        throw reason;
      }
      const known = ownSubmission(place, context, true);
      if (deleted !== undefined && params.title === undefined) {
        Object.assign(known ?? {}, { deleted });

        return { submission: known && !deleted ? submissionRecord(known, place, context) : undefined };
      }
      const submission: PracticeSubmission = known ?? {
        id: context.world.nextId(),
        user: context.user.id,
        title: '',
        content: '',
        files: [],
        timemodified: 0,
      };
      write(submission, params, place, context);
      if (!known) {
        submissions.push(submission);
      }

      return { submission: submissionRecord(submission, place, context) };
    },

    mod_workshop_save_assessment: ({ assessmentid, data, feedbackauthor, itemid, weight }, context) => {
      const { place, assessment } = findAssessment(assessmentid, context);
      const reason = reasonAgainstAssessing(place, context);
      if (assessment.reviewer !== context.user.id) {
        throw new PracticeError('notyours', 'This submission has been allocated to somebody else.');
      }
      if (reason) {
        throw reason;
      }
      if (weight !== undefined && weight !== assessment.weight && !may('workshop:allocate', place, context)) {
        throw new PracticeError('nopermissions', 'You may not change the weight of an assessment.');
      }
      const feedback = feedbackauthor ?? assessment.feedback;
      const share = checkAnswers(data, feedback, place);
      checkFiles(itemid, place, context, place.module.data.feedbackfiles);
      const files = takeFiles(itemid, `assessment-${assessmentid}`, place, context, (reader) =>
        isReadable(() => findAssessment(assessmentid, reader)),
      );
      Object.assign(assessment, {
        data,
        share,
        feedback,
        weight: weight ?? assessment.weight,
        ...(files && { files }),
      });

      return assessmentRecord(assessment, place, context);
    },

    mod_workshop_evaluate_submission: ({ submissionid, published, gradeover, feedbackauthor }, context) => {
      const { place, submission } = findSubmission(submissionid, context);
      checkGrade(gradeover, place.module.data.grade);
      if (!mayEvaluate(place, context)) {
        throw new PracticeError('notevaluating', 'This submission can no longer be graded.');
      }
      Object.assign(submission, {
        published: published ?? submission.published,
        gradeover: gradeover === undefined ? submission.gradeover : gradeover,
        ...(feedbackauthor !== undefined &&
          feedbackauthor !== (submission.feedback ?? '') && { feedback: feedbackauthor, feedbackby: context.user.id }),
      });

      return infoOf(submission, place, context);
    },

    mod_workshop_evaluate_assessment: ({ assessmentid, weight, gradinggradeover, feedbackreviewer }, context) => {
      const { place, assessment } = findAssessment(assessmentid, context);
      const changesWeight = weight !== undefined && weight !== assessment.weight;
      checkGrade(gradinggradeover, place.module.data.gradinggrade);
      if (!mayEvaluate(place, context) || (changesWeight && !may('workshop:allocate', place, context))) {
        throw new PracticeError('notevaluating', 'This assessment can no longer be graded by you.');
      }
      Object.assign(assessment, {
        weight: weight ?? assessment.weight,
        gradeover: gradinggradeover === undefined ? assessment.gradeover : gradinggradeover,
        ...(feedbackreviewer !== undefined &&
          feedbackreviewer !== (assessment.feedbackreviewer ?? '') && {
            feedbackreviewer,
            feedbackreviewerby: context.user.id,
          }),
      });

      return assessmentRecord(assessment, place, context);
    },
  },

  pages: { '/workshop/phase': showPhase },

  content: addWorkshops,
});

function write(
  submission: PracticeSubmission,
  { title = submission.title, content, itemid }: { title?: string; content?: string; itemid?: number },
  place: PracticeWorkshopPlace,
  context: PracticeContext,
): void {
  const { text, files: wantsFiles } = place.module.data;
  const fields: Record<string, string> = {};
  const newContent = text === 'no' ? submission.content : (content ?? submission.content);
  checkFiles(itemid, place, context);
  const count =
    itemid === undefined ? submission.files.length : itemid ? context.site.drafts.list(context.user, itemid).length : 0;
  if (!title.trim()) {
    fields['title'] = 'A submission needs a title.';
  }
  if (text === 'required' && !newContent.replace(/<(?!img|video|audio)[^>]*>|\s/g, '')) {
    fields['content'] = 'This workshop wants a text.';
  }
  if (wantsFiles === 'required' && !count) {
    fields['files'] = 'This workshop wants a file.';
  }
  const [problem] = Object.values(fields);
  if (problem) {
    throw new PracticeError('incomplete', problem, true, { fields });
  }
  const files =
    wantsFiles === 'no'
      ? undefined
      : takeFiles(itemid, `submission-${submission.id}`, place, context, (reader) =>
          maySeeSubmission(submission, place, reader),
        );
  Object.assign(submission, {
    title,
    content: newContent,
    timemodified: context.world.time,
    deleted: false,
    ...(files && { files }),
  });
}

function checkGrade(grade: number | null | undefined, most: number): void {
  if (typeof grade === 'number' && !(grade >= 0 && grade <= most)) {
    throw new PracticeError('wronggrade', `Grades go from 0 to ${most}.`);
  }
}

function isReadable(find: () => unknown): boolean {
  try {
    return !!find();
  } catch {
    return false;
  }
}

/** Where a teacher switches a workshop to another phase. */
async function showPhase(
  request: IncomingMessage,
  response: ServerResponse,
  { site, world }: PracticeContext,
  url: URL,
): Promise<void> {
  const user = site.signedIn(request);
  const phase = Number(url.searchParams.get('phase'));
  try {
    site.checkAccount(user);
    const context = { site, world, user: user! };
    const place = enterModule(Number(url.searchParams.get('id')), context, 'workshop:manage') as PracticeWorkshopPlace;
    const { name, data } = place.module;
    if (request.method === 'POST' && phase >= 1 && phase <= CLOSED) {
      if (phase === ASSESSMENT) {
        allocate(place, context);
      }
      data.phase = phase;
      page(response, escape(name), '<p>Done. You can go back to the application now.</p>');
    } else {
      page(response, escape(name), '<form method="post"><button>Switch the phase</button></form>');
    }
  } catch (error) {
    page(response, 'Not for you', `<p>${escape((error as Error).message)}</p>`);
  }
}
