import { Injectable, inject } from '@angular/core';

import { CoreConfigProvider } from './config';
import { CoreDomUtilsProvider } from './utils/dom';

/** Where the user was going when the session ended. */
export interface CoreNextStep {
  /** The account to open. Without it the user chooses one. */
  siteId?: string;
  pageName?: string;
  pageParams?: object;
  /** An address of the site to open there. */
  urlToOpen?: string;
}

interface Stored extends CoreNextStep {
  /** What the user has not read yet, such as why the session has ended. */
  alerts: [title: string, message: string][];
}

const SETTING = 'next_step';
/** How long to wait for the pages to close, in milliseconds. */
const PATIENCE = 2000;

/**
 * Reloads the application between two accounts, when the first has left something in it that can't be removed, such as
 * code of its site. Afterwards the user continues as if nothing had happened.
 */
@Injectable({ providedIn: 'root' })
export class CoreRestartProvider {
  private readonly config = inject(CoreConfigProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private isDue = false;
  private closing: Promise<unknown> = Promise.resolve();
  private restarting?: Promise<never>;

  /** From now on another account can only be opened after a reload. */
  requireRestart(): void {
    this.isDue = true;
  }

  /** @param closing Resolves when the pages of the account are closed, and have stored what they had to. */
  waitForPages(closing: Promise<unknown>): void {
    this.closing = closing.catch(() => undefined);
  }

  /** Called when a session has ended. Never resolves when the application begins anew. */
  async restartIfDue(next: CoreNextStep): Promise<void> {
    if (this.isDue) {
      await (this.restarting ??= this.restart(next));
    }
  }

  /** Gives what the user was doing before the reload, once. */
  async takeNextStep(): Promise<CoreNextStep | undefined> {
    const stored = await this.config.getSecret<Stored | undefined>(SETTING, undefined).catch(() => undefined);
    if (!stored) {
      return undefined;
    }
    await this.config.delete(SETTING);
    const { alerts, ...next } = stored;
    alerts.forEach(([title, message]) => this.domUtils.showAlert(title, message));

    return next;
  }

  protected reload(): void {
    location.reload();
  }

  private async restart(next: CoreNextStep): Promise<never> {
    // Otherwise the list of accounts would be seen for a moment, twice.
    document.body.style.visibility = 'hidden';
    await Promise.race([this.closing, new Promise((resolve) => setTimeout(resolve, PATIENCE))]);
    const stored: Stored = { ...next, alerts: this.domUtils.getOpenAlerts() };
    // Settings are stored in order, so everything before this one is stored as well. If this one fails, the user has to
    // choose again what to open.
    await this.config.setSecret(SETTING, stored).catch(() => undefined);
    this.reload();

    return new Promise(() => undefined);
  }
}
