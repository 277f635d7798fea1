import { randomBytes } from 'node:crypto';
import { readdirSync } from 'node:fs';
import { type IncomingMessage, type Server, type ServerResponse, createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { dirname, join, relative, sep } from 'node:path';
import { pathToFileURL } from 'node:url';
import { promisify } from 'node:util';
import { gzip } from 'node:zlib';

import type { CoreSiteFile } from '@classes/attachment';
import type { CoreSitePublicConfigRecord, ServerFunctions } from '@classes/server';
import { isSame, mergeVersions, replaceAt, valueAt } from '@classes/versions';

import core from './core';
import { PracticeDrafts } from './drafts';
import { PracticeKeys } from './keys';
import { PracticePasswords } from './passwords';
import { type Practice, type PracticeContext, PracticeError, type PracticeOption, enterModule } from './practice';
import { varyAnswer } from './trial';
import { type PracticeFile, type PracticeRole, type PracticeUser, PracticeWorld } from './world';

/** How the site misbehaves when a function is called. */
export type PracticeFault =
  | { kind: 'late'; ms?: number; until?: Promise<void> }
  | { kind: 'stall' }
  /** Sends a few bytes now and then, for ever. */
  | { kind: 'trickle' }
  | { kind: 'drop' }
  /** Does what it is asked to, but the answer gets lost, once. */
  | { kind: 'lost' }
  /** Breaks off behind this many bytes of a file. */
  | { kind: 'cut'; bytes: number }
  | { kind: 'text'; text: string }
  | { kind: 'error'; errorcode: string; message: string; final?: boolean };

export interface PracticeOptions {
  port?: number;
  host?: string;
  /**
   * The folders of the features whose content the site has, below `src`. The school that every test finds is always
   * there.
   */
  content?: string[] | 'all';
  /** The site is of an older version, and can't do what has come since. */
  older?: boolean;
}

/** What an account needs to do first whatever the site demands of it. */
const ALWAYS_ALLOWED = new Set([
  'core_auth_end_login',
  'core_site_get_info',
  'core_user_agree_site_policy',
  'tool_mobile_create_autologin_key',
  'tool_mobile_get_config',
]);
const BODY_LIMIT = 1048576;
/** An answer that fits into one packet gains nothing from being packed. */
const SMALL = 1000;
const pack = promisify(gzip);
/** How many calls the site recognises when a browser sends them again. */
const CALLS_TO_REMEMBER = 100;
/** Types in which a script can run. */
const ACTIVE = /^(text\/html|application\/xhtml\+xml|image\/svg\+xml|(text|application)\/xml)/;

export interface PracticeCall {
  function: string;
  params?: any;
  callid?: string;
  /** The parameters with which the caller would have left everything as it was. */
  original?: Record<string, unknown>;
  lasting?: boolean;
}

export type PracticeAnswer = { data: unknown } | { error: object };
const SOURCES = join(import.meta.dirname, '../src');

/**
 * A small site that speaks the client's server interface, with believable content. It keeps its state for as long as it
 * runs, and checks tokens and rights as a real one must.
 */
export class PracticeSite {
  readonly world = new PracticeWorld();
  readonly drafts = new PracticeDrafts(this);
  readonly passwords = new PracticePasswords(this.world);
  readonly tokens = new Map<string, PracticeUser>();
  readonly privateTokens = new Map<string, PracticeUser>();
  /** Keys that open files in addresses, and nothing else. */
  readonly fileKeys = new PracticeKeys(2 * 86400);
  /** Keys with which the application opens a browser that is signed in. */
  readonly loginKeys = new PracticeKeys(60);
  /** Browsers that are signed in, by their cookie. */
  readonly sessions = new PracticeKeys(7200);
  /** By function name, or "*" for every function; files by "file", and files that are sent by "upload". */
  readonly faults = new Map<string, PracticeFault>();
  /** Who may do what: see `Practice.rights`. */
  readonly rights = new Map<string, PracticeRole[]>();
  /** See `Practice.navigationOptions` and `Practice.administrationOptions`. */
  readonly courseOptions = {
    navigation: new Map<string, PracticeOption>(),
    administration: new Map<string, PracticeOption>(),
  };
  /** What the site publishes about itself, where it differs from the usual. */
  readonly publicConfig: Partial<CoreSitePublicConfigRecord> = {};
  /** Names of the functions called so far, in order. */
  readonly calls: string[] = [];
  /** Files asked for so far, with the part that was wanted. */
  readonly fileRequests: { path: string; range?: string }[] = [];
  url = '';

  private readonly server: Server = createServer((request, response) => void this.answer(request, response));
  private readonly practices: Practice[] = [];
  private readonly publicFunctions = new Set<string>();
  private readonly missingFunctions = new Set<string>();
  private readonly captchaAnswers = new Map<string, number>();
  private readonly answers = new Map<string, Promise<PracticeAnswer>>();
  /** The same for work that may arrive again after weeks. */
  private readonly lastingAnswers = new Map<string, Promise<PracticeAnswer>>();

  /** Starts a site, on a free port unless a port is given. */
  static async start({
    port = 0,
    host = '127.0.0.1',
    content = [],
    older = false,
  }: PracticeOptions = {}): Promise<PracticeSite> {
    const site = new PracticeSite(older);
    await site.load(content);
    await new Promise<void>((resolve, reject) => {
      site.server.once('error', reject);
      site.server.listen(port, host, resolve);
    });
    site.url = `http://${host}:${(site.server.address() as AddressInfo).port}`;

    return site;
  }

  private constructor(readonly isOlder: boolean) {
    // On a busy machine it would close a connection in the moment in which the client uses it again.
    this.server.keepAliveTimeout = 0;
  }

  async stop(): Promise<void> {
    this.server.closeAllConnections();
    await new Promise((resolve) => this.server.close(resolve));
  }

  get functionNames(): string[] {
    return this.practices
      .flatMap(({ functions }) => Object.keys(functions ?? {}))
      .filter((name) => !this.missingFunctions.has(name));
  }

  /** Address of a file of the site. */
  fileUrl(path: string): string {
    return `${this.url}/pluginfile/${path.split('/').map(encodeURIComponent).join('/')}`;
  }

  createToken(user: PracticeUser, store = this.tokens): string {
    const token = randomBytes(16).toString('hex');
    store.set(token, user);

    return token;
  }

  /** Ends a login, and with it every browser and key that the application got from it. */
  endLogin(user: PracticeUser, token: string, privateToken: string): void {
    this.tokens.delete(token);
    if (this.privateTokens.get(privateToken) === user) {
      this.privateTokens.delete(privateToken);
    }
    [this.fileKeys, this.loginKeys, this.sessions].forEach((keys) => keys.end(user, token));
  }

  /** Whoever has learnt the old password may be signed in. */
  changePassword(user: PracticeUser, password: string): void {
    Object.assign(user, { password, mustChangePassword: false });
    for (const tokens of [this.tokens, this.privateTokens]) {
      tokens.forEach((owner, token) => owner === user && tokens.delete(token));
    }
    [this.fileKeys, this.loginKeys, this.sessions].forEach((keys) => keys.end(user));
  }

  /**
   * Holds the answers of a function back, so that a test can look at what a user sees meanwhile.
   *
   * @returns A function that lets them go.
   */
  hold(name: string): () => void {
    let release!: () => void;
    this.faults.set(name, { kind: 'late', until: new Promise((resolve) => (release = resolve)) });

    return () => {
      this.faults.delete(name);
      release();
    };
  }

  /** Calls a function as another user, who does something at the same time. */
  async callAs<N extends keyof ServerFunctions>(
    username: string,
    name: N,
    params: ServerFunctions[N]['params'],
  ): Promise<ServerFunctions[N]['answer']> {
    return (await this.perform(name, params, this.world.getUser(username))) as ServerFunctions[N]['answer'];
  }

  /** What a user gets for passing the test that they are human. */
  createCaptchaAnswer(expiresIn: number): string {
    const answer = randomBytes(16).toString('hex');
    this.captchaAnswers.set(answer, Date.now() + expiresIn * 1000);

    return answer;
  }

  /** Whether the answer is good. It is good once. */
  takeCaptchaAnswer(answer: string): boolean {
    const expiry = this.captchaAnswers.get(answer) ?? 0;
    this.captchaAnswers.delete(answer);

    return expiry > Date.now();
  }

  private async load(content: string[] | 'all'): Promise<void> {
    const files = readdirSync(SOURCES, { recursive: true, withFileTypes: true })
      .filter((entry) => entry.name === 'practice.ts')
      .map((entry) => join(entry.parentPath, entry.name))
      .sort();
    const features: { name: string; practice: Practice }[] = [];
    // They import one another. Begun at once, some would see others half made.
    for (const file of files) {
      features.push({
        name: relative(SOURCES, dirname(file)).split(sep).join('/'),
        practice: (await import(/* @vite-ignore */ pathToFileURL(file).href)).default,
      });
    }

    this.practices.push(core, ...features.map(({ practice }) => practice));
    for (const { publicFunctions, laterFunctions, rights, ...options } of this.practices) {
      if (this.isOlder) {
        laterFunctions?.forEach((name) => this.missingFunctions.add(name));
      }
      publicFunctions?.forEach((name) => this.publicFunctions.add(name));
      Object.entries(rights ?? {}).forEach(([name, roles]) => this.rights.set(name, roles));
      const { navigation, administration } = this.courseOptions;
      Object.entries(options.navigationOptions ?? {}).forEach(([name, option]) => navigation.set(name, option));
      Object.entries(options.administrationOptions ?? {}).forEach(([name, option]) => administration.set(name, option));
    }
    this.practices.forEach(({ setup }) => setup?.(this.world, this));
    features
      .filter(({ name }) => content === 'all' || content.includes(name))
      .forEach(({ practice }) => practice.content?.(this.world, this));
  }

  private async answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    response.setHeader('Access-Control-Allow-Origin', '*');
    response.setHeader('Access-Control-Expose-Headers', 'Content-Length, Content-Range, ETag, Last-Modified');

    try {
      const url = new URL(request.url ?? '/', this.url);
      if (request.method === 'OPTIONS') {
        response.writeHead(204, {
          'Access-Control-Allow-Headers': 'Authorization, Content-Type, Range, If-Range, If-None-Match',
          'Access-Control-Allow-Methods': 'GET, HEAD, POST',
          'Access-Control-Max-Age': '7200',
        });
        response.end();
      } else if (url.pathname === '/app/call' && request.method === 'POST') {
        await this.call(request, response);
      } else if (url.pathname.startsWith('/pluginfile/')) {
        await this.sendFile(request, response, url);
      } else {
        await this.showPage(request, response, url);
      }
    } catch (error) {
      if (!response.headersSent) {
        response.writeHead(500, { 'Content-Type': 'text/plain' });
      }
      response.end(String(error));
    }
  }

  private async call(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const body = JSON.parse((await readBody(request)).toString()) as PracticeCall;
    this.calls.push(body.function);

    if (await this.misbehave(body.function, response)) {
      return;
    }

    const answer = await this.receive(body, this.userOf(request), tokenOf(request));
    const sent = 'data' in answer ? { data: varyAnswer(body.function, answer.data) } : answer;
    const text = JSON.stringify({ ...sent, time: this.world.milliseconds });
    if (this.faults.get(body.function)?.kind === 'lost') {
      this.faults.delete(body.function);
      response.destroy();
    } else {
      // Words pack well, and learners may have a slow connection.
      const isPacked = text.length > SMALL && /\bgzip\b/.test(String(request.headers['accept-encoding']));
      response.writeHead(200, { 'Content-Type': 'application/json', ...(isPacked && { 'Content-Encoding': 'gzip' }) });
      response.end(isPacked ? await pack(text) : text);
    }
  }

  /** What became of a call that may have arrived. One that has not won't be carried out any more. */
  async withdrawCall(user: PracticeUser, callid: string): Promise<{ answer?: unknown }> {
    const id = callKey(user, callid);
    let known = this.lastingAnswers.get(id);
    while (known) {
      const answer = await known;
      if ('data' in answer) {
        return { answer: answer.data };
      }
      // After a failure the call may have come again meanwhile.
      const latest = this.lastingAnswers.get(id);
      known = latest === known ? undefined : latest;
    }
    const error = { errorcode: 'withdrawn', message: 'This was taken back.', final: true };
    this.lastingAnswers.set(id, Promise.resolve({ error }));

    return {};
  }

  /** The same call of the same user is carried out once. One that has failed may be tried again. */
  async receive(call: PracticeCall, user: PracticeUser | undefined, token?: string): Promise<PracticeAnswer> {
    const answers = call.lasting ? this.lastingAnswers : this.answers;
    // Strangers get no answer that was meant for another one, such as a token: all of their call has to be the same.
    const id = callKey(user, user ? call.callid : JSON.stringify(call));
    const known = call.callid && answers.get(id);
    if (known) {
      return known;
    }
    const running = this.run(call.function, call.params ?? {}, user, token, call.original);
    if (call.callid) {
      answers.set(id, running);
    }
    if (this.answers.size > CALLS_TO_REMEMBER) {
      this.answers.delete(this.answers.keys().next().value!);
    }
    const answer = await running;
    // Whoever has withdrawn it since must not find it carried out.
    if ('error' in answer && answers.get(id) === running) {
      answers.delete(id);
    }

    return answer;
  }

  private async run(
    name: string,
    params: any,
    user: PracticeUser | undefined,
    token?: string,
    original?: Record<string, unknown>,
  ): Promise<PracticeAnswer> {
    try {
      return { data: (await this.perform(name, params, user, token, original)) ?? null };
    } catch (error) {
      return {
        error:
          error instanceof PracticeError
            ? error
            : { errorcode: 'servererror', message: 'The site could not do that.', debuginfo: String(error) },
      };
    }
  }

  private async perform(
    name: string,
    params: any,
    user: PracticeUser | undefined,
    token?: string,
    original?: Record<string, unknown>,
  ): Promise<unknown> {
    const run = this.practices
      .map(({ functions }) => (functions as Record<string, any> | undefined)?.[name])
      .find((candidate) => candidate);

    if (!run || this.missingFunctions.has(name)) {
      throw new PracticeError('functionnotfound', `The site has no function "${name}".`);
    }
    if (!this.publicFunctions.has(name)) {
      this.checkAccount(user, name);
    }

    const context = { site: this, world: this.world, user, token } as PracticeContext;
    if (original) {
      const current = this.practices.map((practice) => (practice.current as any)?.[name]).find((known) => known);

      return run(withoutConflict(params, original, current?.(params, { ...context, original }) ?? {}), {
        ...context,
        isCompared: !!current,
      });
    }

    return run(params, context);
  }

  /** Refuses whoever may not use the site, or has to do something else first. */
  checkAccount(user: PracticeUser | undefined, name = ''): void {
    if (!user || user.suspended) {
      throw new PracticeError('invalidtoken', 'You are no longer signed in.');
    }
    if (user.mustChangePassword && !ALWAYS_ALLOWED.has(name)) {
      throw new PracticeError('forcepasswordchange', 'You have to change your password first.');
    }
    if (user.mustAcceptPolicy && !ALWAYS_ALLOWED.has(name)) {
      throw new PracticeError('sitepolicynotagreed', 'You have to agree to the site policy first.');
    }
  }

  /** Whether the fault has taken the place of an answer. */
  async misbehave(name: string, response: ServerResponse): Promise<boolean> {
    const fault = this.faults.get(name) ?? this.faults.get('*');

    switch (fault?.kind) {
      case 'late':
        await (fault.until ?? new Promise((resolve) => setTimeout(resolve, fault.ms)));

        return false;
      case 'stall':
        return true;
      case 'trickle': {
        response.writeHead(200, { 'Content-Type': 'text/plain' });
        const drops = setInterval(() => response.write('.'), 10);
        response.on('close', () => clearInterval(drops));

        return true;
      }
      case 'drop':
        response.destroy();

        return true;
      case 'text':
        response.writeHead(200, { 'Content-Type': 'text/html' });
        response.end(fault.text);

        return true;
      case 'error':
        response.writeHead(200, { 'Content-Type': 'application/json' });
        response.end(JSON.stringify({ error: { ...fault, kind: undefined } }));

        return true;
      default:
        return false;
    }
  }

  /** Whoever has signed in with the browser that asks. */
  signedIn(request: IncomingMessage): PracticeUser | undefined {
    return this.sessions.find(new RegExp(`${this.cookieName}=(\\w+)`).exec(request.headers.cookie ?? '')?.[1]);
  }

  /** Cookies don't tell ports apart, and several sites may run on one machine. */
  get cookieName(): string {
    return `session${new URL(this.url).port}`;
  }

  private userOf(request: IncomingMessage): PracticeUser | undefined {
    return this.tokens.get(tokenOf(request));
  }

  private async sendFile(request: IncomingMessage, response: ServerResponse, url: URL): Promise<void> {
    if (await this.misbehave('file', response)) {
      return;
    }
    const path = url.pathname.slice('/pluginfile/'.length).split('/').map(decodeURIComponent).join('/');
    const file = this.world.files.get(path);
    this.fileRequests.push({ path, range: request.headers.range });
    const user = this.userOf(request) ?? this.fileKeys.find(url.searchParams.get('filekey')) ?? this.signedIn(request);

    if (!file) {
      response.writeHead(404).end();
    } else if (!file.isPublic && !user) {
      response.writeHead(401).end();
    } else if (!this.mayRead(file, user)) {
      response.writeHead(403).end();
    } else {
      const fault = this.faults.get('file');
      sendContent(request, response, file, fault?.kind === 'cut' ? fault.bytes : undefined);
    }
  }

  /** Whether a file may be given to the user, or to somebody who isn't signed in. */
  mayRead(file: PracticeFile, user: PracticeUser | undefined): boolean {
    if (file.isPublic || !user || user.suspended) {
      return !!file.isPublic;
    }
    try {
      if (file.cmid) {
        enterModule(file.cmid, { site: this, world: this.world, user });
      }

      return file.allowed?.(user) ?? true;
    } catch {
      return false;
    }
  }

  private async showPage(request: IncomingMessage, response: ServerResponse, url: URL): Promise<void> {
    const folder = url.pathname.replace(/^(\/[^/]+\/[^/]+\/).*/, '$1*');
    const page = this.practices
      .map(({ pages }) => pages?.[url.pathname] ?? pages?.[folder])
      .find((candidate) => candidate);

    if (page) {
      await page(
        request,
        response,
        { site: this, world: this.world, user: this.userOf(request) } as PracticeContext,
        url,
      );
    } else {
      response.writeHead(404, { 'Content-Type': 'text/html; charset=utf-8' });
      response.end(
        `<!doctype html><title>${this.world.siteName}</title><h1>${this.world.siteName}</h1><p>There is no such page.</p>`,
      );
    }
  }
}

function tokenOf(request: IncomingMessage): string {
  return /^Bearer (.+)$/.exec(request.headers.authorization ?? '')?.[1] ?? '';
}

/** The parameters, with what the caller has left as it was. Files that were left alone are left out. */
function withoutConflict(
  params: Record<string, unknown>,
  original: Record<string, unknown>,
  { files = {}, ...current }: { files?: Record<string, CoreSiteFile[]>; [name: string]: unknown },
): object {
  const known = (values: object): object =>
    Object.fromEntries(Object.entries(values).filter(([name]) => current[name] !== undefined));
  const { value, theirs } = mergeVersions(known(params), known(original), known(current));
  let merged: object = { ...params, ...value };
  for (const [path, list] of Object.entries(files)) {
    const area = valueAt(params, path);
    const before = valueAt(original, path);
    if (area !== undefined && isSame(area, before)) {
      merged = replaceAt(merged, path, undefined);
    } else if (area !== undefined && !isSame(versionsOf(before || []), versionsOf(list))) {
      theirs[path] = list;
    }
  }
  if (Object.keys(theirs).length) {
    throw new PracticeError('changedmeanwhile', 'This was changed elsewhere meanwhile.', true, { theirs });
  }

  return merged;
}

/** Another file of the same name has the same address, and another time. */
function versionsOf(files: unknown): unknown {
  return Array.isArray(files) && files.map(({ fileurl, timemodified }) => [fileurl, timemodified]);
}

function callKey(user: PracticeUser | undefined, callid = ''): string {
  return `${user?.id ?? ''} ${callid}`;
}

export async function readBody(request: IncomingMessage, limit = BODY_LIMIT): Promise<Buffer> {
  const chunks: Buffer[] = [];
  let size = 0;

  for await (const chunk of request) {
    size += chunk.length;
    // Who is still sending reads no answer.
    if (size <= limit) {
      chunks.push(chunk);
    }
  }
  if (size > limit) {
    throw new Error('The request is too large');
  }

  return Buffer.concat(chunks);
}

/** Answers with a file, or with the part of it that is asked for. */
export function sendContent(
  request: IncomingMessage,
  response: ServerResponse,
  file: PracticeFile,
  cutBehind?: number,
): void {
  const content = typeof file.content === 'function' ? file.content() : file.content;
  const etag = `"${file.timemodified}-${content.length}"`;
  const headers = {
    'Content-Type': file.mimetype,
    'Accept-Ranges': 'bytes',
    'Last-Modified': new Date(file.timemodified * 1000).toUTCString(),
    ETag: etag,
    'X-Content-Type-Options': 'nosniff',
    // Users have written it: its scripts would have the site to themselves, and the key in the address.
    ...(ACTIVE.test(file.mimetype) && { 'Content-Security-Policy': 'sandbox', 'Referrer-Policy': 'no-referrer' }),
  };
  const send = (part: Buffer): void => {
    if (request.method === 'HEAD') {
      response.end();
    } else if (cutBehind === undefined) {
      response.end(part);
    } else {
      response.write(part.subarray(0, cutBehind), () => response.destroy());
    }
  };
  if (request.headers['if-none-match'] === etag) {
    response.writeHead(304, headers).end();

    return;
  }
  const range = /^bytes=(\d*)-(\d*)$/.exec(request.headers.range ?? '');
  const isSameFile = !request.headers['if-range'] || request.headers['if-range'] === etag;

  if (!range || !(range[1] || range[2]) || !isSameFile) {
    response.writeHead(200, { ...headers, 'Content-Length': content.length });
    send(content);

    return;
  }

  const start = range[1] ? Number(range[1]) : Math.max(0, content.length - Number(range[2]));
  const end = range[1] && range[2] ? Math.min(Number(range[2]), content.length - 1) : content.length - 1;
  if (start > end) {
    response.writeHead(416, { 'Content-Range': `bytes */${content.length}` }).end();
  } else {
    response.writeHead(206, {
      ...headers,
      'Content-Length': end - start + 1,
      'Content-Range': `bytes ${start}-${end}/${content.length}`,
    });
    send(content.subarray(start, end + 1));
  }
}
