import type { CoreSiteFile } from '@classes/attachment';
import { type PracticeContext, PracticeError, type PracticePlace, enterInstance, may, maySee } from '@site/practice';
import type { PracticeGroup, PracticeModule, PracticeUser, PracticeWorld } from '@site/world';

import type {
  AddonModAssignAssignRecord,
  AddonModAssignPluginRecord,
  AddonModAssignSubmissionRecord,
  AddonModAssignSubmissionStatus,
} from '../server';

/** An assignment as its teacher has set it up. Everything has a usual value. */
export interface PracticeAssignment extends Partial<
  Omit<AddonModAssignAssignRecord, 'id' | 'cmid' | 'course' | 'name' | 'configs' | 'introattachments'>
> {
  /** What it takes, by the names of the plugins, with their settings. */
  plugins?: Record<string, Record<string, string | number>>;
  /** Paths of the files that come with the task. */
  attachments?: string[];
  /** Users whose submissions are locked, and those who have more time, in seconds. */
  locked?: number[];
  extensions?: Record<number, number>;
  /** A team has handed in when each of its members has. */
  requireall?: boolean;
  /** The highest grade, or the levels that take the place of numbers. */
  grade?: number;
  scale?: string[];
  outcomes?: { name: string; options: string[] }[];
  /** Graded by criteria, which only the site's own page can do. */
  rubric?: boolean;
  /** Learners see their grades once they are released. */
  workflow?: boolean;
  hidegrader?: boolean;
  /** Feedback plugins. */
  feedback?: string[];
  /** Grades that somebody has set in the course's grades, by user: nobody changes them here. */
  overridden?: Record<number, number>;
}

export interface PracticeSubmission {
  id: number;
  assign: number;
  /** 0 for that of a team. */
  user: number;
  /** Of the team; 0 for those who are in none. */
  group: number;
  attempt: number;
  status: AddonModAssignSubmissionStatus;
  timemodified: number;
  /** When its content was changed last; a team may hand it in later. */
  written: number;
  editid?: string;
  /** Markup, in which addresses of the site's own files begin with `HERE`. */
  text: string;
  files: CoreSiteFile[];
  /** Texts of plugins that only this site has, by their names. */
  others: Record<string, string>;
  /** Members of the team who have handed in. */
  submittedby: Set<number>;
}

export interface PracticeAssignmentPlace extends Omit<PracticePlace, 'module'> {
  module: Omit<PracticeModule, 'data'> & { data: PracticeAssignment };
}

export const HERE = '@@site@@/pluginfile/';

const NAMES: Record<string, string> = {
  onlinetext: 'Online text',
  file: 'Files',
  comments: 'Submission comments',
  recording: 'Voice recording',
  weblink: 'Web address',
};

/** A site may run beside others, so each keeps its own. */
const submissions = new WeakMap<PracticeWorld, PracticeSubmission[]>();

export function submissionsAt(world: PracticeWorld): PracticeSubmission[] {
  if (!submissions.has(world)) {
    submissions.set(world, []);
  }

  return submissions.get(world)!;
}

export function enterAssignment(id: number, context: PracticeContext): PracticeAssignmentPlace {
  return enterInstance('assign', id, context) as PracticeAssignmentPlace;
}

/** The groups that a user hands in with. */
export function teamsOf(userId: number, { course, module }: PracticeAssignmentPlace): PracticeGroup[] {
  return module.data.teamsubmission ? course.groups.filter(({ members }) => members.has(userId)) : [];
}

export function membersOf({ group }: PracticeSubmission, place: PracticeAssignmentPlace): number[] {
  return studentsOf(place).filter((id) => {
    const teams = teamsOf(id, place);

    return group ? teams.some((team) => team.id === group) : teams.length !== 1;
  });
}

export function studentsOf({ course }: PracticeAssignmentPlace): number[] {
  return [...course.participants].filter(([, { role }]) => role === 'student').map(([id]) => id);
}

/** All attempts of a user or of the user's team, the newest at the end. */
export function attemptsOf(userId: number, place: PracticeAssignmentPlace, world: PracticeWorld): PracticeSubmission[] {
  const teams = teamsOf(userId, place);
  const group = teams.length === 1 ? teams[0].id : 0;
  const isTeam = !!place.module.data.teamsubmission;

  return submissionsAt(world).filter(
    ({ assign, user, group: candidate }) =>
      assign === place.module.instance && (isTeam ? !user && candidate === group : user === userId),
  );
}

export function openSubmission(
  userId: number,
  place: PracticeAssignmentPlace,
  world: PracticeWorld,
  more: Partial<PracticeSubmission> = {},
): PracticeSubmission {
  const teams = teamsOf(userId, place);
  const submission: PracticeSubmission = {
    id: world.nextId(),
    assign: place.module.instance,
    user: place.module.data.teamsubmission ? 0 : userId,
    group: teams.length === 1 ? teams[0].id : 0,
    attempt: attemptsOf(userId, place, world).length,
    status: 'new',
    timemodified: 0,
    written: more.timemodified ?? 0,
    text: '',
    files: [],
    others: {},
    submittedby: new Set(),
    ...more,
  };
  submissionsAt(world).push(submission);

  return submission;
}

/** Each change of a submission gets a later time, however soon it follows. */
export function touch(submission: PracticeSubmission, world: PracticeWorld): void {
  submission.timemodified = Math.max(world.time, submission.timemodified + 1);
}

/** Whether somebody may look at the submission of another user. */
export function maySeeSubmission(userId: number, place: PracticeAssignmentPlace, context: PracticeContext): boolean {
  const own = userId === context.user.id;
  const isTeamMate = teamsOf(userId, place).some(({ members }) => members.has(context.user.id));

  return own || isTeamMate || (may('assign:grade', place, context) && maySee(userId, place, context));
}

/** Why a user can't change the submission now; empty when nothing is in the way. */
export function reasonAgainst(
  userId: number,
  submission: PracticeSubmission | undefined,
  place: PracticeAssignmentPlace,
  { world }: PracticeContext,
): string {
  const { data } = place.module;
  const extension = data.extensions?.[userId] ?? 0;
  if (data.allowsubmissionsfromdate && world.time < data.allowsubmissionsfromdate) {
    return 'This assignment takes nothing yet.';
  }
  if (data.cutoffdate && world.time > Math.max(data.cutoffdate, extension)) {
    return 'This assignment takes nothing any more: its cut-off date has passed.';
  }
  if (data.locked?.includes(userId)) {
    return 'Your teacher has locked this submission, so you can’t change it now.';
  }
  if (data.teamsubmission && data.preventsubmissionnotingroup && teamsOf(userId, place).length !== 1) {
    return 'Only members of one team can hand in something here.';
  }
  if (submission?.status === 'submitted' && data.submissiondrafts) {
    return 'This has been handed in already, so you can’t change it any more.';
  }

  return '';
}

export function pluginsOf(
  submission: PracticeSubmission | undefined,
  { module }: PracticeAssignmentPlace,
  { site }: PracticeContext,
): AddonModAssignPluginRecord[] {
  return Object.keys(module.data.plugins ?? { onlinetext: {} }).map((type) => {
    const text = type === 'onlinetext' ? submission?.text : submission?.others[type];
    const source = (text ?? '').replaceAll(HERE, `${site.url}/pluginfile/`);

    return {
      type,
      name: NAMES[type] ?? type,
      ...(text !== undefined && {
        texts: [{ name: type === 'onlinetext' ? type : `${type}_text`, text: source, source }],
      }),
      ...(type === 'file' && { fileareas: [{ area: 'submission_files', files: submission?.files ?? [] }] }),
      // Some texts call it by its name.
      ...(source.includes('pluginfile:/cog.svg') && {
        fileareas: [
          { area: 'onlinetext', files: [{ filename: 'cog.svg', fileurl: site.fileUrl('mod_assign/diary/cog.svg') }] },
        ],
      }),
    };
  });
}

export function submissionRecord(
  submission: PracticeSubmission | undefined,
  place: PracticeAssignmentPlace,
  context: PracticeContext,
): AddonModAssignSubmissionRecord {
  return {
    id: submission?.id ?? 0,
    status: submission?.status ?? 'new',
    attemptnumber: submission?.attempt ?? 0,
    timemodified: submission?.timemodified ?? 0,
    plugins: pluginsOf(submission, place, context),
  };
}

export function summaryOf({ site }: PracticeContext, { id, firstname, lastname, picture }: PracticeUser) {
  return { id, fullname: `${firstname} ${lastname}`, profileimageurl: picture ? site.fileUrl(picture) : '' };
}

/** Adds an assignment to a course. */
export function addAssignment(
  world: PracticeWorld,
  courseId: number,
  section: number,
  name: string,
  data: PracticeAssignment,
  more: Partial<PracticeModule> = {},
): PracticeAssignmentPlace {
  const { id } = world.addModule(courseId, section, { modname: 'assign', name, data, ...more });

  return world.getModule(id) as PracticeAssignmentPlace;
}

/** Refuses for good, so that the client keeps the work and says why. */
export function refuse(message: string, errorcode = 'submissionsclosed'): never {
  throw new PracticeError(errorcode, message);
}
