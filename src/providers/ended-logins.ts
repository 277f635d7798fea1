import { Injectable, inject } from '@angular/core';

import { CoreNetworkError } from '@classes/errors';

import { CoreAppProvider } from './app';
import { CoreConfigProvider } from './config';
import type { CoreUserTokenRecord } from './sites';
import { CoreWSProvider } from './ws';

interface EndedLogin extends CoreUserTokenRecord {
  time: number;
}

const SETTING = 'ended_logins';
const LIFETIME_MS = 30 * 86400000;

/** Tells sites which logins are no longer needed here, as soon as they can be reached. */
@Injectable({ providedIn: 'root' })
export class CoreEndedLoginsProvider {
  private readonly config = inject(CoreConfigProvider);
  private readonly ws = inject(CoreWSProvider);
  private logins: EndedLogin[] = [];
  private restored?: Promise<void>;
  private sending = Promise.resolve();

  constructor() {
    inject(CoreAppProvider).onlineChanges.subscribe((isOnline) => isOnline && void this.send());
  }

  add({ siteUrl, token, privateToken }: CoreUserTokenRecord): void {
    if (token) {
      this.logins.push({ siteUrl, token, privateToken, time: Date.now() });
      void this.send();
    }
  }

  /** Tells the sites that have not heard it so far. */
  send(): Promise<void> {
    this.sending = this.sending.then(() => this.sendAll());

    return this.sending;
  }

  private async sendAll(): Promise<void> {
    await (this.restored ??= this.restore());
    if (this.logins.length) {
      // The application may end before a site has answered.
      await this.store();
      await Promise.all(this.logins.map((login) => this.end(login)));
      await this.store();
    }
  }

  private async end(login: EndedLogin): Promise<void> {
    const { siteUrl, token, privateToken: privatetoken = '', time } = login;
    try {
      await this.ws.call(siteUrl, token, 'core_auth_end_login', { privatetoken });
    } catch (error) {
      // A site that refuses doesn't know the login any more.
      if (error instanceof CoreNetworkError && time > Date.now() - LIFETIME_MS) {
        return;
      }
    }
    this.logins = this.logins.filter((other) => other !== login);
  }

  private async restore(): Promise<void> {
    const stored = await this.config.getSecret<EndedLogin[]>(SETTING, []).catch(() => []);
    this.logins = [...stored, ...this.logins];
  }

  /** Stores the logins. If that fails, they are still sent now. */
  private store(): Promise<void> {
    return this.config.setSecret(SETTING, this.logins).catch(() => undefined);
  }
}
