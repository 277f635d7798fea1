import type { CoreWSWarning } from '@classes/server';
import type { CoreUserProfileFieldData, CoreUserProfileFieldRecord } from '@core/user/providers/profile-field-delegate';

export interface CorePasswordResetRecord {
  /** "dataerror", "emailpasswordconfirmnotsent" or "emailpasswordconfirmnoemail" for a failure; else accepted. */
  status: string;
  notice: string;
  warnings?: CoreWSWarning[];
}

/** How a site registers new users by e-mail. */
export interface CoreLoginSignupSettingsRecord {
  /** Names of the name fields that the site requires, in the order in which it shows them. */
  namefields: string[];
  passwordpolicy?: string;
  /** Address of the policy that a new user has to agree to. */
  sitepolicy?: string;
  recaptchapublickey?: string;
  defaultcity?: string;
  country?: string;
  /** In the order in which they are offered. */
  countries: { code: string; name: string }[];
  profilefields?: CoreUserProfileFieldRecord[];
  /** The person's age is to be checked first. */
  agedigitalconsentverification?: boolean | number;
  supportname?: string;
  supportemail?: string;
}

export interface CoreLoginSignupData {
  username: string;
  password: string;
  firstname: string;
  lastname: string;
  email: string;
  city: string;
  country: string;
  /** Where the new user goes on after confirming the address. */
  redirect?: string;
  recaptcharesponse?: string;
  customprofilefields: CoreUserProfileFieldData[];
}

declare module '@classes/server' {
  interface ServerFunctions {
    /** Gives the tokens for a login that has come back from a browser. */
    core_auth_redeem_login: {
      params: { code: string; proof: string };
      answer: { token: string; privatetoken: string };
    };
    core_auth_request_password_reset: { params: { username: string; email: string }; answer: CorePasswordResetRecord };
    core_auth_is_minor: { params: { age: number; country: string }; answer: { status: boolean } };
    core_user_agree_site_policy: {
      params: Record<string, never>;
      answer: { status: boolean; warnings?: CoreWSWarning[] };
    };
    auth_email_get_signup_settings: { params: Record<string, never>; answer: CoreLoginSignupSettingsRecord };
    auth_email_signup_user: { params: CoreLoginSignupData; answer: { success: boolean; warnings?: CoreWSWarning[] } };
  }
}
