import { Injectable, inject } from '@angular/core';

import { CoreNetworkError, CoreWSError } from '@classes/errors';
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

  /** Calls a function with the token of an account. */
  call<N extends string>(
    siteUrl: string,
    token: string,
    name: N,
    params: ServerParams<N>,
    timeout?: number,
  ): Promise<ServerAnswer<N>> {
    return this.send(siteUrl, token, name, params, timeout);
  }

  private async send(
    siteUrl: string,
    token: string | undefined,
    name: string,
    params: unknown,
    timeout = TIMEOUT,
  ): Promise<any> {
    if (!this.app.isOnline()) {
      throw new CoreNetworkError(this.translate.instant('core.networkerrormsg'));
    }

    const signal = AbortSignal.timeout(timeout);
    let text: string;
    let status: number;

    try {
      const response = await fetch(this.textUtils.concatenatePaths(siteUrl, ENDPOINT), {
        method: 'POST',
        headers: { 'Content-Type': 'application/json', ...(token && { Authorization: `Bearer ${token}` }) },
        body: JSON.stringify({ function: name, params: params ?? {} }),
        credentials: 'omit',
        signal,
      });
      status = response.status;
      text = await response.text();
    } catch {
      throw new CoreNetworkError(this.translate.instant(signal.aborted ? 'core.serverslow' : 'core.cannotconnect'));
    }

    const answer = this.textUtils.parseJSON<{ data?: unknown; error?: { errorcode: string; message: string; debuginfo?: string } }>(text);

    if (answer?.error) {
      const { errorcode, message, debuginfo } = answer.error;
      throw new CoreWSError(errorcode, message, debuginfo);
    }
    if (!answer || typeof answer !== 'object' || !('data' in answer)) {
      // A proxy or a login page of the network answers for a site that can't be reached.
      throw status >= 500
        ? new CoreNetworkError(this.translate.instant('core.servererror'))
        : new CoreWSError('invalidresponse', this.translate.instant('core.errorinvalidresponse'));
    }

    return answer.data;
  }
}
