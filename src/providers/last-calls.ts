import { Injectable, inject } from '@angular/core';

import { CoreNetworkError } from '@classes/errors';
import type { ServerFunctionName, ServerParams } from '@classes/server';

import { CoreAppProvider } from './app';
import { CoreConfigProvider } from './config';
import { CoreWSProvider } from './ws';

interface LastCall {
  siteUrl: string;
  token: string;
  name: string;
  params: object;
  time: number;
}

const SETTING = 'last_calls';
const LIFETIME_MS = 30 * 86400000;

/** Tells sites what they have to know of accounts that are no longer stored here, when they can be reached again. */
@Injectable({ providedIn: 'root' })
export class CoreLastCallsProvider {
  private readonly config = inject(CoreConfigProvider);
  private readonly ws = inject(CoreWSProvider);
  private calls: LastCall[] = [];
  private restored?: Promise<void>;
  private sending = Promise.resolve();

  constructor() {
    inject(CoreAppProvider).onlineChanges.subscribe((isOnline) => isOnline && void this.send());
  }

  /** The calls of one account are sent in their order. */
  add<N extends ServerFunctionName>(siteUrl: string, token: string, name: N, params: ServerParams<N>): void {
    if (token) {
      this.calls.push({ siteUrl, token, name, params, time: Date.now() });
      void this.send();
    }
  }

  /** Sends what has had to wait so far. */
  send(): Promise<void> {
    this.sending = this.sending.then(() => this.sendAll());

    return this.sending;
  }

  private async sendAll(): Promise<void> {
    await (this.restored ??= this.restore());
    if (!this.calls.length) {
      return;
    }
    // The application may end before a site has answered.
    await this.store();
    const silent = new Set<string>();

    for (const call of this.calls) {
      if (!silent.has(call.siteUrl) && (await this.isHeard(call))) {
        this.calls = this.calls.filter((other) => other !== call);
      } else {
        silent.add(call.siteUrl);
      }
    }
    await this.store();
  }

  /** Any answer will do: a site that refuses doesn't know the account any more. */
  private isHeard({ siteUrl, token, name, params, time }: LastCall): Promise<boolean> {
    return this.ws.callByName(siteUrl, token, name, params).then(
      () => true,
      (error) => !(error instanceof CoreNetworkError) || time < Date.now() - LIFETIME_MS,
    );
  }

  private async restore(): Promise<void> {
    const stored = await this.config.getSecret<LastCall[]>(SETTING, []).catch(() => []);
    this.calls = [...stored, ...this.calls];
  }

  /** What can't be kept is still sent now. */
  private store(): Promise<void> {
    return this.config.setSecret(SETTING, this.calls).catch(() => undefined);
  }
}
