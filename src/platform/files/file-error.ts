import { CoreFileErrorCode } from '@classes/errors';

/** What the web view's own file system fails with, in the numbers of the device's. */
const CODES: Record<string, CoreFileErrorCode> = {
  NotFoundError: CoreFileErrorCode.NotFound,
  SecurityError: CoreFileErrorCode.Security,
  NotAllowedError: CoreFileErrorCode.Security,
  AbortError: CoreFileErrorCode.Abort,
  NotReadableError: CoreFileErrorCode.NotReadable,
  EncodingError: CoreFileErrorCode.Encoding,
  NoModificationAllowedError: CoreFileErrorCode.NoModificationAllowed,
  InvalidStateError: CoreFileErrorCode.InvalidState,
  SyntaxError: CoreFileErrorCode.Syntax,
  InvalidModificationError: CoreFileErrorCode.InvalidModification,
  QuotaExceededError: CoreFileErrorCode.QuotaExceeded,
  TypeMismatchError: CoreFileErrorCode.TypeMismatch,
  // A name that the file system can't take.
  TypeError: CoreFileErrorCode.Encoding,
};

const MESSAGES: Record<CoreFileErrorCode, string> = {
  [CoreFileErrorCode.NotFound]: 'There is no such file or folder',
  [CoreFileErrorCode.Security]: 'The file may not be used',
  [CoreFileErrorCode.Abort]: 'The operation was stopped',
  [CoreFileErrorCode.NotReadable]: 'The file could not be read',
  [CoreFileErrorCode.Encoding]: 'The name or address is not valid',
  [CoreFileErrorCode.NoModificationAllowed]: 'The file is in use',
  [CoreFileErrorCode.InvalidState]: "The file can't be used any more",
  [CoreFileErrorCode.Syntax]: 'The operation is not valid',
  [CoreFileErrorCode.InvalidModification]: "The file or folder can't be changed like that",
  [CoreFileErrorCode.QuotaExceeded]: 'There is no space left',
  [CoreFileErrorCode.TypeMismatch]: 'It is a folder where a file is needed, or the other way round',
  [CoreFileErrorCode.PathExists]: 'There is a file or folder of that name already',
  [CoreFileErrorCode.WrongType]: 'The entry is of the wrong kind',
};

/** An error of the file system, as the device's plugin gives it. */
export class FileSystemError extends Error {
  constructor(
    readonly code: CoreFileErrorCode,
    message = MESSAGES[code],
  ) {
    super(message);
    this.name = 'FileSystemError';
  }

  static from(error: unknown): FileSystemError {
    if (error instanceof FileSystemError) {
      return error;
    }
    const code = CODES[(error as Error)?.name];

    return code
      ? new FileSystemError(code)
      : new FileSystemError(CoreFileErrorCode.NotReadable, String((error as Error)?.message ?? error));
  }
}

export function fileErrorMessage(code: number): string | undefined {
  return MESSAGES[code as CoreFileErrorCode];
}
