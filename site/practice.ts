import type { IncomingMessage, ServerResponse } from 'node:http';

import type { ServerFunctions } from '@classes/server';

import type { PracticeSite } from './server';
import type { PracticeCourse, PracticeModule, PracticeSection, PracticeUser, PracticeWorld } from './world';

export interface PracticeContext {
  site: PracticeSite;
  world: PracticeWorld;
  /** Whoever calls. Functions that need no account get nobody. */
  user: PracticeUser;
}

/** Refuses a call, as a site refuses what is wrong or not allowed. */
export class PracticeError extends Error {
  /** @param isFinal The very same call won't be taken later either. */
  constructor(
    readonly errorcode: string,
    message: string,
    private readonly isFinal = true,
  ) {
    super(message);
  }

  toJSON(): object {
    return { errorcode: this.errorcode, message: this.message, final: this.isFinal };
  }
}

type Functions = {
  [N in keyof ServerFunctions]?: (
    params: ServerFunctions[N]['params'],
    context: PracticeContext,
  ) => ServerFunctions[N]['answer'] | Promise<ServerFunctions[N]['answer']>;
};

/** What a feature adds to the practice site, from the `practice.ts` in its folder. */
export interface Practice {
  functions?: Functions;
  /** Names of functions that need no account. */
  publicFunctions?: (keyof ServerFunctions)[];
  /** Pages that a browser opens, by their path below the site's address. */
  pages?: Record<
    string,
    (request: IncomingMessage, response: ServerResponse, context: PracticeContext, url: URL) => void | Promise<void>
  >;
  /** Adds content to the courses. */
  setup?(world: PracticeWorld, site: PracticeSite): void;
}

export function definePractice(practice: Practice): Practice {
  return practice;
}

export function isTeacher(course: PracticeCourse, { user }: PracticeContext): boolean {
  return !!user.isAdmin || course.participants.get(user.id) === 'teacher';
}

/** The course, for those who may be in it. */
export function enterCourse(courseId: number, { world, user }: PracticeContext): PracticeCourse {
  const course = world.getCourse(Number(courseId));
  if (
    !course ||
    !(course.participants.has(user.id) || user.isAdmin || course.guestAccess || course.id === world.siteCourseId)
  ) {
    throw new PracticeError('requireloginerror', 'You are not enrolled in this course.');
  }

  return course;
}

/** An activity by the id of its course module, for those who may open it. */
export function enterModule(
  cmid: number,
  context: PracticeContext,
): { course: PracticeCourse; section: PracticeSection; module: PracticeModule } {
  const found = context.world.getModule(Number(cmid));
  if (!found) {
    throw new PracticeError('invalidcoursemodule', 'This activity is no longer there.');
  }
  const { course, section, module } = found;
  enterCourse(course.id, context);
  const isOpen =
    module.visible !== false && section.visible !== false && !module.availabilityinfo && !section.availabilityinfo;
  if (!isOpen && !isTeacher(course, context)) {
    throw new PracticeError('notavailable', "You can't open this activity yet.");
  }

  return found;
}
