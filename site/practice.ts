import type { IncomingMessage, ServerResponse } from 'node:http';

import type { ServerFunctions } from '@classes/server';

import type { PracticeSite } from './server';
import type { PracticeUser, PracticeWorld } from './world';

export interface PracticeContext {
  site: PracticeSite;
  world: PracticeWorld;
  /** Whoever calls. Functions that need no account get nobody. */
  user: PracticeUser;
}

/** Refuses a call, as a site refuses what is wrong or not allowed. */
export class PracticeError extends Error {
  constructor(
    readonly errorcode: string,
    message: string,
  ) {
    super(message);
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
