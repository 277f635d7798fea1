import { Injectable, inject } from '@angular/core';

import { CoreLoggerProvider } from './logger';

/** A unit of work that must have run before the application is used. */
export interface CoreInitHandler {
  name: string;
  /** Higher runs earlier. Features stay at or below `CoreInitDelegate.MAX_RECOMMENDED_PRIORITY`. */
  priority: number;
  /** Holds back every process of lower priority until it has settled. */
  blocking: boolean;
  load(): Promise<unknown> | unknown;
}

/** By then the first screen asks for its own content. In milliseconds. */
const AFTER_FIRST_SCREEN = 500;

@Injectable({ providedIn: 'root' })
export class CoreInitDelegate {
  static readonly MAX_RECOMMENDED_PRIORITY = 600;

  private readonly logger = inject(CoreLoggerProvider).getInstance('CoreInitDelegate');
  private readonly processes: CoreInitHandler[] = [];
  private finished = false;
  private markReady!: () => void;
  private readonly readiness = new Promise<void>((resolve) => (this.markReady = resolve));
  private markOpen!: () => void;
  private readonly opening = new Promise<void>((resolve) => (this.markOpen = resolve));

  registerProcess(handler: CoreInitHandler): void {
    this.processes.push(handler);
  }

  async executeInitProcesses(): Promise<void> {
    const started: Promise<void>[] = [];

    for (const process of [...this.processes].sort((a, b) => b.priority - a.priority)) {
      const run = this.run(process);
      started.push(run);

      if (process.blocking) {
        await run;
      }
    }

    await Promise.all(started);
    this.finished = true;
    this.markReady();
  }

  ready(): Promise<void> {
    return this.readiness;
  }

  /** Settles when the user sees the first screen. What nobody waits for begins then, and so delays no start. */
  firstScreen(): Promise<void> {
    return this.opening;
  }

  /** Called when the first screen has taken the place of the start page. */
  firstScreenOpened(): void {
    setTimeout(this.markOpen, AFTER_FIRST_SCREEN);
  }

  isReady(): boolean {
    return this.finished;
  }

  /** A failed process counts as settled: the user must always get past the start screen. */
  private async run(process: CoreInitHandler): Promise<void> {
    try {
      await process.load();
    } catch (error) {
      this.logger.error(`Start-up process "${process.name}" failed`, error);
    }
  }
}
