import { allowComments } from '@core/comments/practice';
import type { CoreCommentsArea } from '@core/comments/server';
import { type PracticeContext, definePractice, enterCourse, enterModule, may } from '@site/practice';

import { countWords } from './classes/words';
import {
  HERE,
  type PracticeAssignmentPlace,
  type PracticeSubmission,
  attemptsOf,
  enterAssignment,
  maySeeSubmission,
  membersOf,
  openSubmission,
  pluginsOf,
  reasonAgainst,
  refuse,
  studentsOf,
  submissionRecord,
  submissionsAt,
  summaryOf,
  teamsOf,
  touch,
} from './practice/assignments';
import {
  feedbackOf,
  findParticipant,
  gradingOf,
  gradingStatusOf,
  outcomesOf,
  participantNumber,
  participantsOf,
  saveGrade,
} from './practice/grades';
import { addWorkshop } from './practice/workshop';
import type {
  AddonModAssignAssignRecord,
  AddonModAssignLastAttemptRecord,
  AddonModAssignPluginData,
  AddonModAssignSubmissionStatusRecord,
} from './server';

export default definePractice({
  rights: {
    'assign:submit': ['student'],
    'assign:grade': ['teacher', 'assistant'],
    'assign:savegrade': ['teacher', 'assistant'],
  },

  current: {
    mod_assign_save_submission: ({ assignid, plugindata }, context) => {
      const place = enterAssignment(assignid, context);
      const submission = attemptsOf(context.user.id, place, context.world).at(-1);
      const texts = pluginsOf(submission, place, context).flatMap(({ type, texts: [text] = [] }) =>
        text ? [[type === 'onlinetext' ? type : `${type}_text`, text.source]] : [],
      );

      return plugindata
        ? { plugindata: Object.fromEntries(texts), files: { 'plugindata.files': submission?.files ?? [] } }
        : {};
    },
    mod_assign_save_grade: ({ assignid, userid, attemptnumber, grade }, context) => {
      const place = enterToGrade(assignid, context);
      const attempts = attemptsOf(findParticipant(userid, place, context), place, context.world);
      const { scale, grade: maximum = 100 } = place.module.data;

      return {
        submission: attempts.find(({ attempt }) => attempt === attemptnumber)?.timemodified ?? 0,
        // A comment alone has nothing to do with them.
        ...(typeof grade === 'number' && { levels: scale ?? maximum }),
      };
    },
  },

  functions: {
    mod_assign_get_assignments: ({ courseids }, context) => {
      courseids.forEach((id) => enterCourse(id, context));

      return {
        assignments: context.world
          .getModules('assign', courseids)
          .filter(({ visible, availabilityinfo }) => visible !== false && !availabilityinfo)
          .map(({ instance }) => assignRecord(enterAssignment(instance, context), context)),
      };
    },

    mod_assign_get_submission_status: ({ assignid, userid }, context) => {
      const place = enterAssignment(assignid, context);

      return statusOf(findParticipant(Number(userid), place, context), place, context);
    },

    mod_assign_get_submissions: ({ assignid }, context) => {
      const place = enterToGrade(assignid, context);
      const submissions = participantsOf(place, context);

      return { submissions, hidesparticipants: submissions.length < studentsOf(place).length };
    },

    mod_assign_get_submission_statuses: ({ assignid, userids }, context) => {
      const place = enterToGrade(assignid, context);
      if (userids.length > 50) {
        refuse('Ask for 50 submissions at once, and no more.', 'toomany');
      }

      return {
        statuses: userids.map((userid) => ({
          userid,
          status: statusOf(findParticipant(userid, place, context), place, context),
        })),
      };
    },

    mod_assign_save_grade: ({ assignid, userid, ...values }, context) => {
      const place = enterToGrade(assignid, context);
      const student = findParticipant(userid, place, context);
      if (!may('assign:savegrade', place, context) || !maySeeSubmission(student, place, context)) {
        refuse('You may not grade this submission.', 'nopermissions');
      }
      saveGrade(student, values, place, context);

      return statusOf(student, place, context);
    },

    mod_assign_save_submission: (params, context) => {
      const { assignid, plugindata, timemodified, editid, submit, acceptstatement } = params;
      const place = enterAssignment(assignid, context);
      const { user, world } = context;
      const { data } = place.module;
      if (!may('assign:submit', place, context)) {
        refuse('You may not hand in anything here.', 'nopermissions');
      }
      const current = attemptsOf(user.id, place, world).at(-1);
      const reason = reasonAgainst(user.id, current, place, context);
      if (reason) {
        refuse(reason);
      }
      // A member of the team who has handed it in since has changed nothing of it. What the caller has begun with says more.
      if (current && !context.isCompared && current.written > timemodified && current.editid !== editid) {
        refuse(
          'This submission has been changed elsewhere since you opened it. Nothing there was replaced.',
          'submissionmodified',
        );
      }
      if (submit && data.requiresubmissionstatement && !acceptstatement) {
        refuse('Before you hand this in, confirm that it is your own work.', 'statementnotaccepted');
      }
      if (plugindata) {
        checkContent(plugindata, current, place, context);
      }

      const submission = current ?? openSubmission(user.id, place, world);
      if (plugindata) {
        takeContent(submission, plugindata, place, context);
      }
      touch(submission, world);
      if (plugindata) {
        Object.assign(submission, { written: submission.timemodified, editid });
      }
      submission.status = submission.status === 'submitted' ? 'submitted' : 'draft';
      if (submit) {
        submission.submittedby.add(user.id);
        const isWhole =
          !data.requireall || membersOf(submission, place).every((member) => submission.submittedby.has(member));
        submission.status = isWhole ? 'submitted' : 'draft';
      }

      return statusOf(user.id, place, context);
    },
  },

  content: (world, site) => {
    allowComments('assignsubmission_comments', 'submission_comments', enterComments);
    addWorkshop(world, site);
  },
});

/** Who sees a submission may say something to it. */
function enterComments({ instanceid, itemid }: CoreCommentsArea, context: PracticeContext) {
  const { module } = enterModule(instanceid, context);
  const place = enterAssignment(module.instance, context);
  const submission = submissionsAt(context.world).find(({ id, assign }) => id === itemid && assign === module.instance);
  const [owner] = submission ? (submission.user ? [submission.user] : membersOf(submission, place)) : [0];
  if (!maySeeSubmission(owner, place, context)) {
    refuse('You may not see this submission.', 'nopermissions');
  }

  const { blindmarking, hidegrader } = place.module.data;
  const isGrader = may('assign:grade', place, context);

  return {
    post: true,
    moderate: isGrader,
    nameFor: (author: number) => {
      const isLearner = studentsOf(place).includes(author);

      return isGrader && isLearner && blindmarking
        ? `Participant ${participantNumber(author, place)}`
        : !isGrader && !isLearner && hidegrader
          ? 'Grader'
          : undefined;
    },
  };
}

function enterToGrade(id: number, context: PracticeContext): PracticeAssignmentPlace {
  const place = enterAssignment(id, context);
  if (!may('assign:grade', place, context)) {
    refuse('You may not see the submissions of others.', 'nopermissions');
  }

  return place;
}

function assignRecord(place: PracticeAssignmentPlace, context: PracticeContext): AddonModAssignAssignRecord {
  const { course, module } = place;
  const { plugins = { onlinetext: {} }, attachments = [], ...data } = module.data;
  const { site, world } = context;

  return {
    duedate: data.duedate ?? 0,
    cutoffdate: data.cutoffdate ?? 0,
    allowsubmissionsfromdate: data.allowsubmissionsfromdate ?? 0,
    maxattempts: data.maxattempts ?? -1,
    attemptreopenmethod: data.attemptreopenmethod ?? 'none',
    teamsubmission: !!data.teamsubmission,
    preventsubmissionnotingroup: !!data.preventsubmissionnotingroup,
    submissionsenabled: Object.keys(plugins).some((plugin) => plugin !== 'comments'),
    submissiondrafts: !!data.submissiondrafts,
    requiresubmissionstatement: !!data.requiresubmissionstatement,
    submissionstatement: data.submissionstatement ?? '',
    blindmarking: !!data.blindmarking,
    id: module.instance,
    cmid: module.id,
    course: course.id,
    name: module.name,
    intro: module.description ?? '',
    introattachments: attachments.map((path) => {
      const { content, mimetype, timemodified } = world.files.get(path)!;

      return {
        filename: path.slice(path.lastIndexOf('/') + 1),
        fileurl: site.fileUrl(path),
        filesize: (typeof content === 'function' ? content() : content).length,
        mimetype,
        timemodified,
      };
    }),
    configs: [
      ...Object.entries(plugins).flatMap(([plugin, settings]) =>
        Object.entries({ enabled: 1, ...settings }).map(([name, value]) => ({
          subtype: 'assignsubmission' as const,
          plugin,
          name,
          value: String(value),
        })),
      ),
      ...(data.feedback ?? ['comments']).map((plugin) => ({
        subtype: 'assignfeedback' as const,
        plugin,
        name: 'enabled',
        value: '1',
      })),
    ],
    canviewallsubmissions: may('assign:grade', place, context),
    canviewownsubmission: may('assign:submit', place, context),
  };
}

function statusOf(
  userId: number,
  place: PracticeAssignmentPlace,
  context: PracticeContext,
): AddonModAssignSubmissionStatusRecord {
  const { user, world } = context;
  if (!maySeeSubmission(userId, place, context)) {
    refuse('You may not see this submission.', 'nopermissions');
  }
  const attempts = attemptsOf(userId, place, world);
  const submission = attempts.at(-1);
  const previous = submission?.status === 'reopened' ? attempts.at(-2) : undefined;
  const owner = world.getUser(userId)!;
  const isGrader = may('assign:grade', place, context);
  // Members of a team share what they hand in, and not their grades.
  const mayReadGrade = userId === user.id || isGrader;
  const feedback = mayReadGrade ? feedbackOf(userId, place, context) : undefined;
  const mayGrade = userId !== user.id && isGrader;

  return {
    ...(!place.module.data.blindmarking || userId === user.id ? { user: summaryOf(context, owner) } : {}),
    submission: submissionRecord(submission, place, context),
    lastattempt: lastAttemptOf(userId, submission, place, context),
    ...(previous && { previousattempt: submissionRecord(previous, place, context) }),
    ...(feedback && { feedback }),
    ...(mayGrade && { grading: gradingOf(userId, place, context) }),
    outcomes: mayReadGrade ? outcomesOf(userId, place, context) : [],
    ...(submission && { memberstosubmit: membersToSubmit(submission, place, context) }),
  };
}

function lastAttemptOf(
  userId: number,
  submission: PracticeSubmission | undefined,
  place: PracticeAssignmentPlace,
  context: PracticeContext,
): AddonModAssignLastAttemptRecord {
  const { data } = place.module;
  const teams = teamsOf(userId, place);
  const isOwn = userId === context.user.id && may('assign:submit', place, context);
  const isOpen = !reasonAgainst(userId, submission, place, context);

  return {
    extensionduedate: data.extensions?.[userId] ?? 0,
    locked: !!data.locked?.includes(userId),
    canedit: isOwn && isOpen,
    cansubmit:
      isOwn &&
      isOpen &&
      !!data.submissiondrafts &&
      submission?.status === 'draft' &&
      !submission.submittedby.has(userId),
    caneditowner: isOpen,
    ...((userId === context.user.id || may('assign:grade', place, context)) && {
      gradingstatus: gradingStatusFor(userId, place, context),
    }),
    ...(data.teamsubmission && {
      submissiongroup: teams.length === 1 ? teams[0].id : 0,
      submissiongroupname: teams.length === 1 ? teams[0].name : '',
      usergroups: teams.map(({ id }) => id),
    }),
  };
}

/** Learners hear of a grade once it is released. */
function gradingStatusFor(userId: number, place: PracticeAssignmentPlace, context: PracticeContext): string {
  const status = gradingStatusOf(userId, place, context.world);
  const isKnown = !place.module.data.workflow || status === 'released' || may('assign:grade', place, context);

  return isKnown ? status : 'notmarked';
}

function membersToSubmit(submission: PracticeSubmission, place: PracticeAssignmentPlace, context: PracticeContext) {
  const { requireall, blindmarking } = place.module.data;
  const isWaiting = requireall && submission.submittedby.size > 0 && submission.status === 'draft';
  // The members of a team know one another.
  const isBlind = blindmarking && may('assign:grade', place, context);

  return isWaiting
    ? membersOf(submission, place)
        .filter((id) => !submission.submittedby.has(id))
        .map((id) => (isBlind ? participantNumber(id, place) : summaryOf(context, context.world.getUser(id)!)))
    : [];
}

/** What was written for plugins that only this site has. */
function otherTexts(plugindata: AddonModAssignPluginData, plugins: object = {}): Record<string, string> {
  return Object.fromEntries(
    Object.keys(plugins)
      .filter((type) => plugindata[`${type}_text`] !== undefined)
      .map((type) => [type, String(plugindata[`${type}_text`])]),
  );
}

function checkContent(
  plugindata: AddonModAssignPluginData,
  current: PracticeSubmission | undefined,
  { module }: PracticeAssignmentPlace,
  { site, user }: PracticeContext,
): void {
  const { onlinetext: text = {}, file = {} } = module.data.plugins ?? {};
  const words = countWords(String(plugindata['onlinetext'] ?? ''));
  if (text['wordlimitenabled'] && words > Number(text['wordlimit'])) {
    refuse(`This text has ${words} words, and ${text['wordlimit']} are allowed.`, 'wordlimitexceeded');
  }
  const drafts = plugindata['files'] !== undefined ? site.drafts.list(user, Number(plugindata['files'])) : [];
  if (drafts.length > Number(file['maxfilesubmissions'] ?? 20)) {
    refuse(`Only ${file['maxfilesubmissions']} files can be handed in here.`, 'toomanyfiles');
  }
  if (drafts.some(({ content }) => content.length > Number(file['maxsubmissionsizebytes'] ?? Infinity))) {
    refuse('One of the files is larger than this assignment takes.', 'filetoolarge');
  }
  if (!current && !drafts.length && !words && !Object.keys(otherTexts(plugindata, module.data.plugins)).length) {
    refuse('There is nothing in this submission yet.', 'submissionempty');
  }
}

function takeContent(
  submission: PracticeSubmission,
  plugindata: AddonModAssignPluginData,
  place: PracticeAssignmentPlace,
  context: PracticeContext,
): void {
  const { site, user } = context;
  if (plugindata['files'] !== undefined) {
    submission.files = site.drafts.publish(user, Number(plugindata['files']), `mod_assign/${submission.id}/files`, {
      allowed: (reader) => maySeeSubmission(submission.user || user.id, place, { ...context, user: reader }),
    });
  }
  if ('onlinetext' in plugindata) {
    submission.text = String(plugindata['onlinetext']).replaceAll(`${site.url}/pluginfile/`, HERE);
  }
  Object.assign(submission.others, otherTexts(plugindata, place.module.data.plugins));
}
