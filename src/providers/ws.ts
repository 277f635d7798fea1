import { Injectable, inject } from '@angular/core';

import { CoreCanceledError, CoreNetworkError, CoreRefusedError, CoreWSError } from '@classes/errors';
import type { ServerAnswer, ServerParams } from '@classes/server';

import { CoreAppProvider } from './app';
import { CoreTranslateProvider } from './translate';
import { CoreTextUtilsProvider } from './utils/text';

export interface CoreWSAjaxPreSets {
  siteUrl: string;
  timeout?: number;
}

const TIMEOUT = 30000;
const ENDPOINT = 'app/call';
const UPLOAD_ENDPOINT = 'app/upload';
/** A file takes as long as it takes, but not without a sign of life. */
const UPLOAD_PAUSE = 60000;

export interface CoreUploadOptions {
  /** How far the upload has come, in bytes. */
  onProgress?(loaded: number, total: number): void;
  signal?: AbortSignal;
}

/** Carries calls to the functions of a site's server. How a call looks on the wire stands in docs/server-interface.md. */
@Injectable({ providedIn: 'root' })
export class CoreWSProvider {
  private readonly app = inject(CoreAppProvider);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly textUtils = inject(CoreTextUtilsProvider);

  /** Calls a function that needs no account. */
  callAjax<N extends string>(name: N, params: ServerParams<N>, preSets: CoreWSAjaxPreSets): Promise<ServerAnswer<N>> {
    return this.send(preSets.siteUrl, undefined, name, params, preSets.timeout);
  }

  /**
   * Calls a function with the token of an account.
   *
   * @param callid Of work that may have been sent before: the site carries it out once, however late it comes again.
   */
  call<N extends string>(
    siteUrl: string,
    token: string,
    name: N,
    params: ServerParams<N>,
    timeout?: number,
    callid?: string,
  ): Promise<ServerAnswer<N>> {
    return this.send(siteUrl, token, name, params, timeout, callid);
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
      request.upload.onprogress = ({ loaded, total }) => {
        waitOn();
        onProgress?.(loaded, total);
      };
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

    return this.readAnswer(status, text);
  }

  private async send(
    siteUrl: string,
    token: string | undefined,
    name: string,
    params: unknown,
    timeout = TIMEOUT,
    callid?: string,
  ): Promise<any> {
    this.checkOnline();
    const signal = AbortSignal.timeout(timeout);
    let text: string;
    let status: number;

    try {
      const response = await fetch(this.textUtils.concatenatePaths(siteUrl, ENDPOINT), {
        method: 'POST',
        headers: { 'Content-Type': 'application/json', ...(token && { Authorization: `Bearer ${token}` }) },
        // When the connection breaks before the answer, browsers send the call again. The site knows it by this id.
        body: JSON.stringify({
          function: name,
          params: params ?? {},
          callid: callid ?? crypto.randomUUID(),
          lasting: callid ? true : undefined,
        }),
        credentials: 'omit',
        signal,
      });
      status = response.status;
      text = await response.text();
    } catch {
      throw new CoreNetworkError(this.translate.instant(signal.aborted ? 'core.serverslow' : 'core.cannotconnect'));
    }

    return this.readAnswer(status, text);
  }

  /** Something has answered, but not as a site does. */
  invalidAnswer(): CoreNetworkError {
    return new CoreNetworkError(this.translate.instant('core.errorinvalidresponse'), 'invalidresponse');
  }

  private checkOnline(): void {
    if (!this.app.isOnline()) {
      throw new CoreNetworkError(this.translate.instant('core.networkerrormsg'));
    }
  }

  private readAnswer(status: number, text: string): any {
    const answer = this.textUtils.parseJSON<{
      data?: unknown;
      error?: { errorcode: string; message: string; debuginfo?: string; final?: boolean };
    }>(text);

    if (answer?.error) {
      const { errorcode, message, debuginfo, final } = answer.error;
      throw new (final ? CoreRefusedError : CoreWSError)(errorcode, message, debuginfo);
    }
    if (!answer || typeof answer !== 'object' || !('data' in answer)) {
      // A proxy or a login page of the network answers for a site that can't be reached.
      throw status >= 500 ? new CoreNetworkError(this.translate.instant('core.servererror')) : this.invalidAnswer();
    }

    return answer.data;
  }
}
