import { Injectable, inject } from '@angular/core';

import {
  CoreCanceledError,
  type CoreErrorDetails,
  CoreNetworkError,
  CoreRefusedError,
  CoreWSError,
} from '@classes/errors';
import { dropNull } from '@classes/missing';
import type { ServerAnswer, ServerFunctionName, ServerParams } from '@classes/server';
import { takeLine } from '@platform/line';

import { CoreAppProvider } from './app';
import { CoreSiteClocks } from './site-clocks';
import { CoreTranslateProvider } from './translate';
import { addressFiles, forgetFileKeys, nameFiles } from './utils/file-names';
import { CoreTextUtilsProvider } from './utils/text';

export interface CoreWSAjaxPreSets {
  siteUrl: string;
  timeout?: number;
}

/** How long a site may be silent, in milliseconds. */
const TIMEOUT = 30000;
/** A site that hasn't answered by then is thinking, and leaves the line to others. */
const BUSY_MS = 5000;
const ENDPOINT = 'app/call';
const UPLOAD_ENDPOINT = 'app/upload';
/** What is sent takes time as well, in bytes per millisecond on a bad connection. Nobody tells how far it has come. */
const SLOWEST = 10;
/** A file takes as long as it takes, but not without a sign of life. */
const UPLOAD_PAUSE = 60000;
/**
 * How large an answer may be once it is unpacked, in bytes. Some sites send 50 MB about a course. A small answer can unpack to
 * much more than the device can hold.
 */
const MAX_SIZE = 64 * 1024 * 1024;
/** Below this length, in characters, no answer takes long to read. */
const ALWAYS_QUICK = 100_000;
/** How many lists, records and fields. Those 50 MB have 400,000 of them, and it is they that take the time. */
const MAX_PARTS = 500_000;
/** How deep they may lie in one another. */
const MAX_DEPTH = 1000;

export interface CoreUploadOptions {
  /** How far the upload has come, in bytes. */
  onProgress?(loaded: number, total: number): void;
  signal?: AbortSignal;
}

/** Carries calls to the functions of a site's server. How a call looks on the wire stands in docs/server-interface.md. */
@Injectable({ providedIn: 'root' })
export class CoreWSProvider {
  private readonly app = inject(CoreAppProvider);
  private readonly clocks = inject(CoreSiteClocks);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly textUtils = inject(CoreTextUtilsProvider);

  /** Calls a function that needs no account. */
  async callAjax<N extends ServerFunctionName>(
    name: N,
    params: ServerParams<N>,
    preSets: CoreWSAjaxPreSets,
  ): Promise<ServerAnswer<N>> {
    return dropNull(await takeLine(this.send(preSets.siteUrl, undefined, name, params, preSets.timeout), BUSY_MS));
  }

  /**
   * Calls a function with the token of an account.
   *
   * @param callid Of work that may have been sent before: the site carries it out once, however late it comes again.
   */
  async call<N extends ServerFunctionName>(
    siteUrl: string,
    token: string,
    name: N,
    params: ServerParams<N>,
    timeout?: number,
    callid?: string,
  ): Promise<ServerAnswer<N>> {
    return dropNull(await this.callByName(siteUrl, token, name, params, timeout, callid));
  }

  /**
   * Gives the answer as the site has written it, with null where it says so.
   *
   * @param name Known at run time only.
   */
  callByName(
    siteUrl: string,
    token: string,
    name: string,
    params: object,
    timeout?: number,
    callid?: string,
    original?: object,
  ): Promise<any> {
    return takeLine(this.send(siteUrl, token, name, params, timeout, callid, original), BUSY_MS);
  }

  /** Sends a file with the token of an account. */
  async upload(
    siteUrl: string,
    token: string,
    file: Blob,
    params: Record<string, string>,
    { onProgress, signal }: CoreUploadOptions = {},
  ): Promise<any> {
    if (signal?.aborted) {
      throw new CoreCanceledError();
    }
    this.checkOnline();
    const url = `${this.textUtils.concatenatePaths(siteUrl, UPLOAD_ENDPOINT)}?${new URLSearchParams(params)}`;
    const askedAt = Date.now();

    const { status, text } = await new Promise<{ status: number; text: string }>((resolve, reject) => {
      // Unlike `fetch` it says how much has been sent.
      const request = new XMLHttpRequest();
      let silence: ReturnType<typeof setTimeout>;
      const waitOn = (): void => {
        clearTimeout(silence);
        silence = setTimeout(() => fail('core.serverslow'), UPLOAD_PAUSE);
      };
      const fail = (key: string): void => {
        reject(new CoreNetworkError(this.translate.instant(key)));
        request.abort();
      };
      const cancel = (): void => {
        reject(new CoreCanceledError());
        request.abort();
      };

      request.open('POST', url);
      request.setRequestHeader('Authorization', `Bearer ${token}`);
      request.setRequestHeader('Content-Type', file.type || 'application/octet-stream');
      request.upload.addEventListener('progress', ({ loaded, total }) => {
        waitOn();
        onProgress?.(loaded, total);
      });
      request.addEventListener('progress', ({ loaded }) => loaded > MAX_SIZE && fail('core.erroranswertoolarge'));
      request.onload = () => resolve({ status: request.status, text: request.responseText });
      request.onerror = () => fail('core.cannotconnect');
      request.onloadend = () => {
        clearTimeout(silence);
        signal?.removeEventListener('abort', cancel);
      };
      signal?.addEventListener('abort', cancel);
      waitOn();
      request.send(file);
    });

    return dropNull(this.readAnswer(status, text, siteUrl, askedAt));
  }

  private async send(
    siteUrl: string,
    token: string | undefined,
    name: string,
    params: unknown,
    timeout = TIMEOUT,
    callid?: string,
    original?: object,
  ): Promise<any> {
    this.checkOnline();
    // When the connection breaks before the answer, browsers send the call again. The site knows it by this id.
    const body = nameFiles(
      JSON.stringify({
        function: name,
        // Not in `original`, which the site compares with what it has.
        params: JSON.parse(forgetFileKeys(JSON.stringify(params ?? {}))),
        callid: callid ?? crypto.randomUUID(),
        lasting: callid ? true : undefined,
        original,
      }),
    );
    const request = new AbortController();
    let silence = setTimeout(() => request.abort(), timeout + body.length / SLOWEST);
    const waitOn = (): void => {
      clearTimeout(silence);
      silence = setTimeout(() => request.abort(), timeout);
    };
    const askedAt = Date.now();
    let text: string;
    let status: number;
    let size = 0;

    try {
      const response = await fetch(this.textUtils.concatenatePaths(siteUrl, ENDPOINT), {
        method: 'POST',
        headers: { 'Content-Type': 'application/json', ...(token && { Authorization: `Bearer ${token}` }) },
        body,
        credentials: 'omit',
        signal: request.signal,
      });
      status = response.status;
      text = await readText(response, (length) => {
        waitOn();
        size += length;
        if (size > MAX_SIZE) {
          throw new RangeError();
        }
      });
    } catch {
      if (size > MAX_SIZE) {
        throw this.invalidAnswer('core.erroranswertoolarge');
      }
      const isSilence = request.signal.aborted;
      throw new CoreNetworkError(
        this.translate.instant(isSilence ? 'core.serverslow' : 'core.cannotconnect'),
        undefined,
        isSilence,
      );
    } finally {
      clearTimeout(silence);
    }

    return this.readAnswer(status, text, siteUrl, askedAt);
  }

  /** Something has answered, but not as a site does. */
  invalidAnswer(message = 'core.errorinvalidresponse'): CoreNetworkError {
    return new CoreNetworkError(this.translate.instant(message), 'invalidresponse');
  }

  private checkOnline(): void {
    if (!this.app.isOnline()) {
      throw new CoreNetworkError(this.translate.instant('core.networkerrormsg'));
    }
  }

  private readAnswer(status: number, text: string, siteUrl: string, askedAt: number): any {
    if (text.length > ALWAYS_QUICK && !isReadable(text)) {
      throw this.invalidAnswer('core.erroranswertoolarge');
    }
    const answer = this.textUtils.parseJSON<{
      data?: unknown;
      time?: unknown;
      error?: { errorcode: string; message: string; debuginfo?: string; final?: boolean } & CoreErrorDetails;
    }>(text);
    this.clocks.adjustTo(siteUrl, answer?.time, askedAt);
    const address = <T>(part: T): T => (text.includes('pluginfile:') ? addressFiles(part) : part);

    if (answer?.error) {
      const { errorcode, message, debuginfo, final, fields, theirs } = answer.error;
      throw new (final ? CoreRefusedError : CoreWSError)(errorcode, message, debuginfo, {
        fields: fields ?? undefined,
        // Null further in says that somebody has taken a value back.
        theirs: address(theirs) ?? undefined,
      });
    }
    if (!answer || typeof answer !== 'object' || !('data' in answer)) {
      // A proxy or a login page of the network answers for a site that can't be reached.
      throw status >= 500 ? new CoreNetworkError(this.translate.instant('core.servererror')) : this.invalidAnswer();
    }

    return address(answer.data);
  }
}

/** @param onPart Called with the length of each part when it has arrived. Ends the answer when it throws. */
function readText({ body }: Response, onPart: (length: number) => void): Promise<string> {
  const heard = new TransformStream<Uint8Array<ArrayBuffer>, Uint8Array<ArrayBuffer>>({
    transform: (part, answer) => {
      onPart(part.length);
      answer.enqueue(part);
    },
  });

  return new Response(body?.pipeThrough(heard)).text();
}

/** Whether the page can read the answer without standing still for long. Millions of empty lists take seconds. */
function isReadable(json: string): boolean {
  let depth = 0;
  let parts = 0;

  for (let i = 0; i < json.length; i++) {
    const character = json[i];
    if (character === '"') {
      i = endOfText(json, i);
    } else if (character === '[' || character === '{') {
      depth++;
      parts++;
    } else if (character === ']' || character === '}') {
      depth--;
    } else if (character === ':') {
      parts++;
    }
    if (depth > MAX_DEPTH || parts > MAX_PARTS) {
      return false;
    }
  }

  return true;
}

/** @param start Where its quotation mark stands. */
function endOfText(json: string, start: number): number {
  let end = start;
  let backslashes: number;
  do {
    end = json.indexOf('"', end + 1);
    backslashes = 0;
    while (json[end - 1 - backslashes] === '\\') {
      backslashes++;
    }
  } while (backslashes % 2);

  return end < 0 ? json.length : end;
}
