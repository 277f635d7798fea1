/**
 * What a failed operation is rejected with. Operations across the application reject with a text, with a record that
 * has a `message`, with one of these classes, or with nothing; `CoreDomUtilsProvider` knows how to show each of them.
 */
export class CoreError extends Error {
  override name = 'CoreError';

  constructor(message = '') {
    super(message);
  }
}

/** The user cancelled or declined. Error dialogs show nothing for it. */
export class CoreCanceledError extends CoreError {
  override name = 'CoreCanceledError';
}

/** The server answered a call with an error, or its answer can't be used. */
export class CoreWSError extends CoreError {
  override name = 'CoreWSError';
  /** The account has to sign in again. */
  loggedout?: boolean;
  /** A page tells the user already, so that dialogs keep quiet about it. */
  announced?: boolean;

  constructor(
    readonly errorcode: string,
    message: string,
    readonly debuginfo?: string,
    readonly details: CoreErrorDetails = {},
  ) {
    super(message);
  }
}

/** What a form can do something about. Both go by the names of the call's parameters. */
export interface CoreErrorDetails {
  /** What is wrong with each. */
  fields?: Record<string, string>;
  /** What was made of them elsewhere since the user began. */
  theirs?: Record<string, unknown>;
}

/** The site has looked at a call and won't take it, now or later. */
export class CoreRefusedError extends CoreWSError {
  override name = 'CoreRefusedError';
}

/** No site has answered: it could not be reached, or something else did in its place, such as the network's own login page. */
export class CoreNetworkError extends CoreWSError {
  override name = 'CoreNetworkError';

  constructor(
    message: string,
    errorcode = 'networkerror',
    /** The site has let all of its time pass. */
    readonly isSilence = false,
  ) {
    super(errorcode, message);
  }
}

/**
 * Codes with which a server speaks of the session: the account has to sign in again. "userdeleted" is none of them: it
 * speaks of the user that a call is about.
 */
export const SESSION_ERRORS = new Set(['invalidtoken', 'usersuspended']);
/** Codes that say nothing of what was sent: the user has to do something first, the site is closed, the device is full. */
const NOT_NOW = new Set(['forcepasswordchange', 'sitepolicynotagreed', 'sitemaintenance', 'diskfull']);

/** Whether the account can't send anything before its user has done something. */
export function needsUser(error: unknown): boolean {
  const code = error instanceof CoreWSError ? error.errorcode : '';

  return SESSION_ERRORS.has(code) || code === 'forcepasswordchange' || code === 'sitepolicynotagreed';
}

/** Whether the server has not looked at what was sent, so that it can be kept on the device and sent again. */
export function canSendLater(error: unknown): boolean {
  return (
    error instanceof CoreNetworkError ||
    (error instanceof CoreWSError && (SESSION_ERRORS.has(error.errorcode) || NOT_NOW.has(error.errorcode)))
  );
}

/** Whether the server won't take what was sent, now or later. An error that nobody has foreseen says nothing of that. */
export function isRefusal(error: unknown): error is CoreRefusedError {
  return error instanceof CoreRefusedError && !canSendLater(error);
}

/** For what the site may keep from this user, such as what a group has written: the rest goes on without it. */
export async function unlessRefused<T>(reading: Promise<T>): Promise<T | undefined> {
  return reading.catch((error) => {
    if (!isRefusal(error)) {
      throw error;
    }

    return undefined;
  });
}

/** Whether no dialog has to speak of it: the user knows it already. */
export function isSilentError(error: unknown): boolean {
  return error instanceof CoreCanceledError || !!(error as { announced?: boolean } | undefined)?.announced;
}

/** Error codes of the file system, as the device plugin numbers them. */
export enum CoreFileErrorCode {
  NotFound = 1,
  Security = 2,
  Abort = 3,
  NotReadable = 4,
  Encoding = 5,
  NoModificationAllowed = 6,
  InvalidState = 7,
  Syntax = 8,
  InvalidModification = 9,
  QuotaExceeded = 10,
  TypeMismatch = 11,
  PathExists = 12,
  WrongType = 13,
}
