import type { IncomingMessage, ServerResponse } from 'node:http';

import type { CoreSiteFile } from '@classes/attachment';
import type { CoreErrorDetails } from '@classes/errors';
import type { ServerFunctions } from '@classes/server';

import type { PracticeSite } from './server';
import type {
  PracticeCourse,
  PracticeGroup,
  PracticeModule,
  PracticeRole,
  PracticeSection,
  PracticeUser,
  PracticeWorld,
} from './world';

export interface PracticeContext {
  site: PracticeSite;
  world: PracticeWorld;
  /** The user who has made the call. Functions that need no account get nobody. */
  user: PracticeUser;
  /** The token of the call. */
  token?: string;
  /**
   * It has been checked that the call replaces nothing that was changed elsewhere since the caller began: see
   * `Practice.current`.
   */
  isCompared?: boolean;
  /** For `Practice.current`: the same call with the values that the caller began with. */
  original?: any;
}

/** Thrown to refuse a call that is wrong or not allowed. */
export class PracticeError extends Error {
  /** @param isFinal The site won't take the same call later either. */
  constructor(
    readonly errorcode: string,
    message: string,
    private readonly isFinal = true,
    private readonly details: CoreErrorDetails = {},
  ) {
    super(message);
  }

  toJSON(): object {
    return { errorcode: this.errorcode, message: this.message, final: this.isFinal, ...this.details };
  }
}

type Functions = {
  [N in keyof ServerFunctions]?: (
    params: ServerFunctions[N]['params'],
    context: PracticeContext,
  ) => ServerFunctions[N]['answer'] | Promise<ServerFunctions[N]['answer']>;
};

/** Whether a user of the course has this option there. */
export type PracticeOption = (course: PracticeCourse, context: PracticeContext) => boolean;

/** What a feature adds to the practice site, from the `practice.ts` in its folder. */
export interface Practice {
  functions?: Functions;
  /**
   * For a function that changes something: gives the parameters that would leave everything as it is now. With them the
   * site finds out whether the same was changed elsewhere. They also hold what callers rely on, such as the version
   * of a text that is graded. `files` has the files that are there now, by the names of the parameters whose areas
   * would replace them. Areas that the caller hasn't changed are then ignored.
   */
  current?: {
    [N in keyof ServerFunctions]?: (
      params: ServerFunctions[N]['params'],
      context: PracticeContext,
    ) => Partial<ServerFunctions[N]['params']> & { files?: Record<string, CoreSiteFile[]>; [seen: string]: unknown };
  };
  /** Names of functions that need no account. */
  publicFunctions?: (keyof ServerFunctions)[];
  /** Names of functions that sites of older versions lack (`PracticeOptions.older`). */
  laterFunctions?: (keyof ServerFunctions)[];
  /** Who may do what in a course, by names such as "forum:reply". Administrators may do everything. */
  rights?: Record<string, PracticeRole[]>;
  /** Which parts of a course the user can open, by the names of its navigation options. */
  navigationOptions?: Record<string, PracticeOption>;
  /** What the user may do for others in a course, by the names of its administration options. */
  administrationOptions?: Record<string, PracticeOption>;
  /** Pages that a browser opens, by their path below the site's address. "/shelf/guide/*" has all that lies below it. */
  pages?: Record<
    string,
    (request: IncomingMessage, response: ServerResponse, context: PracticeContext, url: URL) => void | Promise<void>
  >;
  /**
   * Adds the feature's own courses and what belongs to them. `npm start` shows the content of all features, a test that
   * of its own feature only.
   */
  content?(world: PracticeWorld, site: PracticeSite): void;
  /** Adds to the school that every test finds. */
  setup?(world: PracticeWorld, site: PracticeSite): void;
}

export function definePractice(practice: Practice): Practice {
  return practice;
}

/** An activity with its course and section. */
export interface PracticePlace {
  course: PracticeCourse;
  section: PracticeSection;
  module: PracticeModule;
}

/** Gives the role of the user in the course at this moment; nothing for users who aren't in it. */
function roleIn(course: PracticeCourse, { world, user }: PracticeContext): PracticeRole | undefined {
  const enrolment = course.participants.get(user.id);
  const isActive =
    enrolment &&
    !enrolment.suspended &&
    enrolment.timestart <= world.time &&
    (!enrolment.timeend || enrolment.timeend > world.time);

  return isActive ? enrolment.role : undefined;
}

/** Whether the user has a right in a course, or in one activity of it. */
export function may(
  right: string,
  { course, module }: Pick<PracticePlace, 'course'> & Partial<PracticePlace>,
  context: PracticeContext,
): boolean {
  const roles = module?.rights?.[right] ?? context.site.rights.get(right);
  if (!roles) {
    throw new Error(`No practice.ts says who has the right "${right}"`);
  }

  return !!context.user.isAdmin || roles.includes(roleIn(course, context)!);
}

/** Gives a course, or throws an error when the user may not be in it. */
export function enterCourse(courseId: number, context: PracticeContext): PracticeCourse {
  const { world, user } = context;
  const course = world.getCourse(Number(courseId));
  const isOpen = course && (course.guestAccess || course.id === world.siteCourseId || roleIn(course, context));
  if (!course || !(isOpen || user.isAdmin)) {
    throw new PracticeError('requireloginerror', 'You are not enrolled in this course.');
  }
  if (!course.visible && !may('core:viewhidden', { course }, context)) {
    throw new PracticeError('coursehidden', 'This course is not open to you now.');
  }

  return course;
}

/**
 * Gives an activity by the id of its course module, or throws an error when the user may not open it.
 *
 * @param right Another right that the user needs there.
 */
export function enterModule(cmid: number, context: PracticeContext, right?: string): PracticePlace {
  const place = context.world.getModule(Number(cmid));
  if (!place) {
    throw new PracticeError('invalidcoursemodule', 'This activity is no longer there.');
  }
  const { course, section, module } = place;
  enterCourse(course.id, context);
  const isOpen =
    module.visible !== false && section.visible !== false && !module.availabilityinfo && !section.availabilityinfo;
  if (!isOpen && !may('core:viewhidden', place, context)) {
    throw new PracticeError('notavailable', "You can't open this activity yet.");
  }
  if (right && !may(right, place, context)) {
    throw new PracticeError('nopermissions', 'You may not do that here.');
  }

  return place;
}

/** Gives an activity by its id among those of its type, or throws an error. */
export function enterInstance(
  modname: string,
  instance: number,
  context: PracticeContext,
  right?: string,
): PracticePlace {
  const module = context.world.getModules(modname).find(({ instance: candidate }) => candidate === Number(instance));

  return enterModule(module?.id ?? 0, context, right);
}

/** Whether lists may name the activity to the user. */
export function mayOpen(cmid: number, context: PracticeContext): boolean {
  try {
    return !!enterModule(cmid, context);
  } catch {
    return false;
  }
}

/** Gives the groups that the user may choose in an activity; none where there are no groups. */
export function groupsOf(place: PracticePlace, context: PracticeContext): PracticeGroup[] {
  const { course, module } = place;
  const seesAll = module.groupmode === 2 || may('core:allgroups', place, context);

  return module.groupmode ? course.groups.filter(({ members }) => seesAll || members.has(context.user.id)) : [];
}

/**
 * Whether the user may see what another user has done in an activity. With separate groups that is only so within a
 * group.
 */
export function maySee(userId: number, place: PracticePlace, context: PracticeContext): boolean {
  return (
    place.module.groupmode !== 1 ||
    userId === context.user.id ||
    may('core:allgroups', place, context) ||
    groupsOf(place, context).some(({ members }) => members.has(userId))
  );
}
