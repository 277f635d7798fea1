import { Injectable, NgZone, inject } from '@angular/core';

import type { CoreDbTableSchema } from '@classes/sqlitedb';
import { CoreConstants } from '@core/constants';

import { Network } from '@platform/plugins';
import { CoreAppProvider } from './app';
import { CoreConfigProvider } from './config';
import { CoreDelegate, type CoreDelegateHandler } from './delegate';
import { CoreEventsProvider } from './events';
import { CoreOfflineEvents } from './offline/events';

/** A task that runs in the background from time to time while a user is signed in; one with `isSync` always. */
export interface CoreCronHandler extends CoreDelegateHandler {
  /** Least time between two runs, in milliseconds: an hour unless given, for offline work ten minutes. */
  interval?: number;
  /** Whether it needs a connection. On unless switched off. */
  usesNetwork?: boolean;
  /**
   * Whether it sends the user's offline work. That goes out as soon as there is a connection or a new session, unless it
   * has to wait for Wi-Fi, and can also be started by hand.
   */
  isSync?: boolean;
  /** @param siteId The site to treat; every stored one unless given. */
  execute(siteId?: string): Promise<unknown>;
}

declare module '@providers/features' {
  interface CoreDelegateHandlers {
    CoreCronDelegate: CoreCronHandler;
  }
}

const CRON_TABLE: CoreDbTableSchema = {
  name: 'cron',
  columns: [
    { name: 'id', type: 'TEXT', primaryKey: true },
    // When the task last succeeded.
    { name: 'value', type: 'INTEGER' },
  ],
};

const MINUTE = 60000;
const DEFAULT_INTERVAL = 60 * MINUTE;
const SYNC_INTERVAL = 10 * MINUTE;
/** How long the first task waits after the start, in milliseconds, so that it doesn't slow the first screen down. */
const FIRST_RUN_DELAY = 10000;
/** The same after a new connection. Somebody may be looking at work that waits, but the network needs a moment. */
const RECONNECT_DELAY = 500;
const RETRY_AFTER_FAILURE = 5 * MINUTE;
/** A task that never ends must not keep the others waiting. */
const MAX_RUN = 3 * MINUTE;

/** Runs the periodic background tasks that features register, one at a time. */
@Injectable({ providedIn: 'root' })
export class CoreCronDelegate extends CoreDelegate<CoreCronHandler> {
  private readonly app = inject(CoreAppProvider);
  private readonly config = inject(CoreConfigProvider);
  private readonly zone = inject(NgZone);
  private readonly db = this.app.getDB();
  private readonly ready = this.db.createTableFromSchema(CRON_TABLE);
  private readonly running = new Map<string, Promise<unknown>>();
  private readonly failedAt = new Map<string, number>();
  private timer?: ReturnType<typeof setTimeout>;
  private isWorking = false;
  private readonly startedAt = performance.now();
  /** The tasks that have run since there has been a connection and a session. Work from before may be waiting to be sent. */
  private done = new Set<string>();

  constructor() {
    super('CoreCronDelegate');
    this.ready.catch(() => undefined);
    const goOn = (): void => {
      this.done = new Set();
      this.startTimer(this.reconnectDelay);
    };
    inject(Network).onConnect().subscribe(goOn);
    this.events.on(CoreEventsProvider.SESSION_RENEWED, goOn);
    // What was done in another tab of the browser may wait since that has given the databases back.
    this.events.on(CoreOfflineEvents.CHANGED, ({ component }) => component || goOn());
  }

  /**
   * Sends the offline work of a site now, whatever the Wi-Fi setting says. Rejects with the first error once every
   * feature has had its turn.
   */
  async forceSyncExecution(siteId?: string): Promise<void> {
    await this.handlersLoaded();
    const tasks = this.getTasks().filter((handler) => handler.isSync);
    const results = await Promise.allSettled(tasks.map((task) => this.run(task, siteId)));
    const failed = results.find((result) => result.status === 'rejected');

    if (failed) {
      throw failed.reason;
    }
  }

  /** Whether offline work has to wait for Wi-Fi, because the user has chosen that. */
  async waitsForWifi(): Promise<boolean> {
    return this.app.isLimitedConnection() && !!(await this.config.get(CoreConstants.SETTINGS_SYNC_ONLY_ON_WIFI, false));
  }

  protected override enabledHandlersChanged(): void {
    this.startTimer(FIRST_RUN_DELAY);
  }

  /**
   * What the user has done is sent first: the site may leave the other tasks without an answer for minutes. While nobody
   * is signed in, only the tasks run that send offline work.
   */
  private getTasks(): CoreCronHandler[] {
    if (!this.sites.isLoggedIn()) {
      return this.getRegisteredHandlers().filter(({ isSync }) => isSync);
    }
    const tasks = Object.values(this.getEnabledHandlers());

    return [...tasks.filter(({ isSync }) => isSync), ...tasks.filter(({ isSync }) => !isSync)];
  }

  /** Devices also tell of a connection while the application starts. */
  private get reconnectDelay(): number {
    return Math.max(RECONNECT_DELAY, this.startedAt + FIRST_RUN_DELAY - performance.now());
  }

  private startTimer(delay: number): void {
    clearTimeout(this.timer);
    if (this.getTasks().length) {
      // The timer runs outside of Angular's zone, because no screen has to change when it goes off.
      this.zone.runOutsideAngular(
        () => (this.timer = setTimeout(() => this.zone.run(() => void this.runDueTasks()), delay)),
      );
    }
  }

  /** Runs the tasks that are due, and again a minute later. Devices stop longer timers while they sleep. */
  private async runDueTasks(): Promise<void> {
    if (this.isWorking) {
      return;
    }
    this.isWorking = true;
    const { done } = this;

    try {
      for (const { name } of this.getTasks()) {
        // The connection, the account or the setting may have changed during the task before.
        const task = this.getTasks().find((candidate) => candidate.name === name);
        if (task && (await this.isDue(task)) && (await this.isAllowed(task))) {
          await this.runInBackground(task);
        }
      }
    } catch (error) {
      this.logger.warn('The background tasks could not be looked up', error);
    } finally {
      this.isWorking = false;
      // A connection that came meanwhile has found the tasks running.
      this.startTimer(done === this.done ? MINUTE : this.reconnectDelay);
    }
  }

  private async isDue({
    name,
    isSync,
    interval = isSync ? SYNC_INTERVAL : DEFAULT_INTERVAL,
  }: CoreCronHandler): Promise<boolean> {
    if (this.running.has(name)) {
      return false;
    }
    await this.ready;
    const [row] = await this.db.getRecords<{ value: number }>(CRON_TABLE.name, { id: name });
    const now = Date.now();
    // A time in the future comes from before the clock was set back, and would stop the task for long.
    const since = (time = 0): number => (time <= now ? now - time : Infinity);

    return (
      (isSync && !this.done.has(name)) ||
      (since(row?.value) >= interval && since(this.failedAt.get(name)) >= Math.min(RETRY_AFTER_FAILURE, interval))
    );
  }

  private async isAllowed({ usesNetwork = true, isSync }: CoreCronHandler): Promise<boolean> {
    if (!usesNetwork) {
      return true;
    }

    return this.app.isOnline() && !(isSync && (await this.waitsForWifi()));
  }

  private async runInBackground(task: CoreCronHandler): Promise<void> {
    let patience: ReturnType<typeof setTimeout> | undefined;
    const tooLong = new Promise((resolve) => (patience = setTimeout(resolve, MAX_RUN)));

    await Promise.race([
      tooLong,
      this.run(task).catch((error) => this.logger.warn(`The background task "${task.name}" failed`, error)),
    ]);
    clearTimeout(patience);
  }

  /** Runs a task, but never twice at once for the same site: a second call waits until the first run has ended. */
  private async run(task: CoreCronHandler, siteId?: string): Promise<void> {
    const { name } = task;
    // Runs for different sites don't wait for one another, because one of the sites may be silent.
    const key = [name, siteId].join(' ').trim();
    while (this.running.has(key)) {
      await this.running.get(key)!.catch(() => undefined);
    }

    // A session or a connection that comes meanwhile finds nothing done.
    const { done } = this;
    // Whoever waits for its end would ask again and again while the time is being stored, and the page would stand still.
    const run = (async () => task.execute(siteId))().finally(() => this.running.delete(key));
    this.running.set(key, run);

    try {
      await run;
      this.failedAt.delete(name);
      if (!siteId) {
        done.add(name);
        await this.db.insertRecord(CRON_TABLE.name, { id: name, value: Date.now() });
      }
    } catch (error) {
      done.add(name);
      this.failedAt.set(name, Date.now());
      throw error;
    }
  }
}
