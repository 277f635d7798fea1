import type { CoreWSWarning } from '@classes/server';

export interface CorePasswordResetRecord {
  /** "dataerror", "emailpasswordconfirmnotsent" or "emailpasswordconfirmnoemail" for a failure; else accepted. */
  status: string;
  notice: string;
  warnings?: CoreWSWarning[];
}

declare module '@classes/server' {
  interface ServerFunctions {
    core_auth_request_password_reset: { params: { username: string; email: string }; answer: CorePasswordResetRecord };
  }
}
