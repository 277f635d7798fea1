import { Injectable } from '@angular/core';

/** Writes lines that carry the name of the class that made them. */
export interface CoreLogger {
  debug(message: string, ...values: unknown[]): void;
  warn(message: string, ...values: unknown[]): void;
  error(message: string, ...values: unknown[]): void;
}

@Injectable({ providedIn: 'root' })
export class CoreLoggerProvider {
  /** Debug lines are for developers: they stay off unless this is switched on, in the console or in the settings. */
  static debugEnabled = false;

  getInstance(name: string): CoreLogger {
    const write =
      (level: 'debug' | 'warn' | 'error') =>
      (message: string, ...values: unknown[]): void => {
        if (level !== 'debug' || CoreLoggerProvider.debugEnabled) {
          console[level](`${name}: ${message}`, ...values);
        }
      };

    return { debug: write('debug'), warn: write('warn'), error: write('error') };
  }
}
