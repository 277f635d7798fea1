/**
 * What a failed operation is rejected with. Operations across the application reject with a text, with a record that
 * has a `message`, with one of these classes, or with nothing; `CoreDomUtilsProvider` knows how to show each of them.
 */
export class CoreError extends Error {
  constructor(message = '') {
    super(message);
    this.name = new.target.name;
  }
}

/** The user cancelled or declined. Error dialogs show nothing for it. */
export class CoreCanceledError extends CoreError {}

/** The server answered a call with an error, or its answer can't be used. */
export class CoreWSError extends CoreError {
  /** The account has to sign in again. */
  loggedout?: boolean;
  /** A page tells the user already, so that dialogs keep quiet about it. */
  announced?: boolean;

  constructor(
    readonly errorcode: string,
    message: string,
    readonly debuginfo?: string,
  ) {
    super(message);
  }
}

/** The server could not be reached at all, so a stored answer may stand in for a new one. */
export class CoreNetworkError extends CoreWSError {
  constructor(message: string) {
    super('networkerror', message);
  }
}

/** Whether no dialog has to speak of it: the user knows it already. */
export function isSilentError(error: unknown): boolean {
  return error instanceof CoreCanceledError || (error instanceof CoreWSError && !!error.announced);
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
