import { randomBytes } from 'node:crypto';
import type { IncomingMessage, ServerResponse } from 'node:http';

import { hashText } from '@classes/hash';
import type { CoreUserProfileFieldData, CoreUserProfileFieldRecord } from '@core/user/providers/profile-field-delegate';
import { type PracticeContext, PracticeError, definePractice } from '@site/practice';
import { readBody } from '@site/server';
import type { PracticeUser } from '@site/world';

import type {} from './server';

declare module '@site/world' {
  interface PracticeUser {
    customprofilefields?: CoreUserProfileFieldData[];
  }
}

/** A login that has ended on a page of the site and waits to be redeemed. */
interface Ticket {
  user: PracticeUser;
  proofHash: string;
  expires: number;
}

const TICKET_LIFETIME = 60000;
const tickets = new Map<string, Ticket>();

const COUNTRIES = [
  { code: 'BR', name: 'Brazil' },
  { code: 'JP', name: 'Japan' },
  { code: 'LB', name: 'Lebanon' },
  { code: 'NG', name: 'Nigeria' },
  { code: 'SE', name: 'Sweden' },
];

/** Fields that the school has added to the profiles of its users. */
export const PROFILE_FIELDS: CoreUserProfileFieldRecord[] = [
  {
    datatype: 'text',
    shortname: 'studentnumber',
    name: 'Student number',
    categoryname: 'School',
    required: 1,
    maxlength: 8,
  },
  {
    datatype: 'menu',
    shortname: 'house',
    name: 'House',
    categoryname: 'School',
    options: ['Amber', 'Birch', 'Cliff'],
  },
  {
    datatype: 'datetime',
    shortname: 'birthday',
    name: 'Birthday',
    categoryname: 'You',
    startyear: 1920,
    endyear: 2026,
  },
  {
    datatype: 'checkbox',
    shortname: 'news',
    name: 'Send me the newsletter',
    categoryname: 'You',
    defaultdata: '1',
  },
  { datatype: 'textarea', shortname: 'about', name: 'About you', categoryname: 'You' },
  { datatype: 'retinascan', shortname: 'eye', name: 'Only other clients know this field', categoryname: 'You' },
];

export function escape(text: string): string {
  return text.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);
}

export function page(
  response: ServerResponse,
  title: string,
  body: string,
  headers: Record<string, string> = {},
): void {
  response.writeHead(200, { 'Content-Type': 'text/html; charset=utf-8', ...headers });
  response.end(
    `<!doctype html><html lang="en"><meta name="viewport" content="width=device-width"><title>${title}</title>` +
      `<style>body{font:1rem system-ui;max-width:26rem;margin:2rem auto;padding:0 1rem}input,button{display:block;width:100%;margin:.5rem 0;padding:.75rem;font:inherit;box-sizing:border-box}</style>` +
      `<h1>${title}</h1>${body}</html>`,
  );
}

async function readForm(request: IncomingMessage): Promise<URLSearchParams> {
  return new URLSearchParams(request.method === 'POST' ? (await readBody(request)).toString() : '');
}

/** Codes go only where the administrators let them go: into the application, here from any port of this machine. */
function isAllowed(returnUrl: string): boolean {
  return /^calvenor:\/\/login$|^http:\/\/(127\.0\.0\.1|localhost)(:\d+)?\/[\w/.-]*$/.test(returnUrl);
}

async function launch(
  request: IncomingMessage,
  response: ServerResponse,
  { site, world }: PracticeContext,
  url: URL,
): Promise<void> {
  const { passport = '', proofhash: proofHash = '', returnurl = '', provider } = Object.fromEntries(url.searchParams);
  if (!passport || !proofHash || !isAllowed(returnurl)) {
    response.writeHead(400, { 'Content-Type': 'text/plain' }).end('This address does not lead into the application.');

    return;
  }

  const form = await readForm(request);
  let problem = '';
  if (form.has('username')) {
    try {
      const user = site.passwords.check(form.get('username')!, form.get('password') ?? '');
      const code = randomBytes(16).toString('hex');
      tickets.set(code, { user, proofHash, expires: Date.now() + TICKET_LIFETIME });
      response
        .writeHead(303, { Location: `${returnurl}#${new URLSearchParams({ passport, code, siteurl: site.url })}` })
        .end();

      return;
    } catch (error) {
      problem = `<p role="alert">${escape((error as Error).message)}</p>`;
    }
  }
  page(
    response,
    provider ? 'Northfield ID' : escape(world.siteName),
    `${problem}<form method="post">` +
      '<label>User name<input name="username"></label><label>Password<input name="password" type="password"></label>' +
      '<button>Continue to the app</button></form>',
  );
}

/** Signing in through pages of the site, registering, and everything around passwords. */
export default definePractice({
  publicFunctions: [
    'core_auth_redeem_login',
    'core_auth_request_password_reset',
    'core_auth_is_minor',
    'auth_email_get_signup_settings',
    'auth_email_signup_user',
  ],
  functions: {
    core_auth_redeem_login: async ({ code, proof }, { site }) => {
      const ticket = tickets.get(code);
      tickets.delete(code);
      if (!ticket || ticket.proofHash !== (await hashText(proof)) || ticket.expires < Date.now()) {
        throw new PracticeError('invalidlogin', 'This login is not valid any more. Log in again.');
      }

      return { token: site.createToken(ticket.user), privatetoken: site.createToken(ticket.user, site.privateTokens) };
    },

    core_auth_request_password_reset: ({ username, email }, { world }) => {
      if (email && !/^\S+@\S+\.\S+$/.test(email)) {
        return {
          status: 'dataerror',
          notice: '',
          warnings: [{ item: 'email', message: 'This is not an e-mail address.' }],
        };
      }
      const user = world.users.find((candidate) =>
        email ? candidate.email === email : candidate.username === username,
      );
      if (user?.username === 'jonas') {
        return {
          status: 'emailpasswordconfirmnoemail',
          notice: 'Your account has no e-mail address. Ask the office in room 12.',
        };
      }

      // Whether there is such an account is nobody's business.
      return {
        status: 'emailpasswordconfirmmaybesent',
        notice: 'If the site knows you, an e-mail with a link to a new password is on its way.',
      };
    },

    core_auth_is_minor: ({ age, country }) => ({ status: age < (country === 'SE' ? 13 : 16) }),

    auth_email_get_signup_settings: (_, { site, world }) => ({
      namefields: ['firstname', 'lastname'],
      passwordpolicy: 'At least 8 characters, one of them a digit.',
      sitepolicy: `${site.url}/policy.html`,
      recaptchapublickey: site.publicConfig['recaptchapublickey'] ?? '',
      defaultcity: '',
      country: 'SE',
      countries: COUNTRIES,
      profilefields: PROFILE_FIELDS,
      agedigitalconsentverification: true,
      supportname: `Office of ${world.siteName}`,
      supportemail: 'office@example.org',
    }),

    auth_email_signup_user: (data, { site, world }) => {
      const refuse = (item: string, message: string) => ({ success: false, warnings: [{ item, message }] });
      if (site.publicConfig['recaptchapublickey'] && !site.takeCaptchaAnswer(data.recaptcharesponse ?? '')) {
        return refuse('recaptcharesponse', 'incorrect-captcha-sol');
      }
      if (world.getUser(data.username)) {
        return refuse('username', 'This user name is taken. Choose another one.');
      }
      if (data.password.length < 8 || !/\d/.test(data.password)) {
        return refuse('password', 'The password needs at least 8 characters, one of them a digit.');
      }
      if (world.users.some(({ email }) => email === data.email)) {
        return refuse('email', 'There is an account with this e-mail address already.');
      }
      const { username, password, firstname, lastname, email, city, country, customprofilefields } = data;
      world.users.push({
        id: world.nextId(),
        username,
        password,
        firstname,
        lastname,
        email,
        city,
        country,
        customprofilefields,
      });

      return { success: true, warnings: [] };
    },

    core_user_agree_site_policy: (_, { user }) => {
      const agreed = !user.mustAcceptPolicy;
      user.mustAcceptPolicy = false;

      return agreed
        ? { status: false, warnings: [{ warningcode: 'alreadyagreed', message: 'You have agreed already.' }] }
        : { status: true, warnings: [] };
    },
  },

  pages: {
    '/app/launch.php': launch,

    '/app/autologin': (request, response, { site }, url) => {
      const key = site.loginKeys.take(url.searchParams.get('key'));
      const target = url.searchParams.get('urltogo') ?? '';
      const session = key ? site.sessions.create(key.user, key.login) : '';
      response
        .writeHead(303, {
          // An address that only begins like the site's may lead anywhere.
          Location: URL.canParse(target) && new URL(target).origin === new URL(site.url).origin ? target : '/',
          // In a frame of the application only cookies come back that say so. They are good there and nowhere else.
          'Set-Cookie': `${site.cookieName}=${session}; Path=/; HttpOnly; ${
            request.headers['sec-fetch-dest'] === 'iframe' ? 'SameSite=None; Secure; Partitioned' : 'SameSite=Lax'
          }`,
        })
        .end();
    },

    '/login/change_password.php': (request, response, { site }) => {
      const user = site.signedIn(request);
      return readForm(request).then((form) => {
        const password = form.get('password');
        if (!user) {
          page(response, 'Change password', '<p>You are not signed in.</p>');
        } else if (password) {
          site.changePassword(user, password);
          page(response, 'Change password', '<p>Your password has been changed.</p>');
        } else {
          page(
            response,
            'Change password',
            `<p>${escape(user.firstname)}, choose a new password.</p><form method="post"><label>New password<input name="password" type="password"></label><button>Save</button></form>`,
          );
        }
      });
    },

    '/policy.html': (_, response) =>
      page(
        response,
        'Site policy',
        '<p>Be kind, give credit where it is due, and keep your password to yourself.</p>'.repeat(12),
      ),
  },
});
