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
/** Pages that don't close must not keep the user from leaving. */
const PATIENCE = 2000;

/**
 * Begins the application anew between two accounts, when the first has left something in it that nobody can take out
 * again, such as the code of its site. The user goes on as if nothing had happened.
 */
@Injectable({ providedIn: 'root' })
export class CoreRestartProvider {
  private readonly config = inject(CoreConfigProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private isDue = false;
  private closing: Promise<unknown> = Promise.resolve();
  private restarting?: Promise<never>;

  /** From now on no other account may be opened in this run. */
  demand(): void {
    this.isDue = true;
  }

  /** @param closing Ends when the pages of the account are gone, with all that they store then. */
  waitFor(closing: Promise<unknown>): void {
    this.closing = closing.catch(() => undefined);
  }

  /** Called when a session has ended. Never resolves when the application begins anew. */
  async restartIfDue(next: CoreNextStep): Promise<void> {
    if (this.isDue) {
      await (this.restarting ??= this.restart(next));
    }
  }

  /** What the user was doing before the application began anew, once. */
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
    // The list of accounts would show for a moment, and then once more.
    document.body.style.visibility = 'hidden';
    await Promise.race([this.closing, new Promise((resolve) => setTimeout(resolve, PATIENCE))]);
    const stored: Stored = { ...next, alerts: this.domUtils.getOpenAlerts() };
    // Whatever was to be stored before is on the disk by then. Without the next step the user chooses it again.
    await this.config.setSecret(SETTING, stored).catch(() => undefined);
    this.reload();

    return new Promise(() => undefined);
  }
}
