import { Injectable, inject } from '@angular/core';

import { isSilentError } from '@classes/errors';

import { CoreTranslateProvider } from '../translate';
import { CoreErrorTexts } from './error-texts';
import { openExternally } from '@platform/external';

export interface PromiseDefer<T = void> {
  promise: Promise<T>;
  resolve(value: T | PromiseLike<T>): void;
  reject(error?: unknown): void;
}

/** General helpers without a better home. */
@Injectable({ providedIn: 'root' })
export class CoreUtilsProvider {
  private readonly translate = inject(CoreTranslateProvider);
  private readonly errorTexts = inject(CoreErrorTexts);

  /** Settles only when every entry has, and rejects with the first error when one of them failed. */
  async allPromises(promises: Promise<unknown>[]): Promise<void> {
    const failed = (await Promise.allSettled(promises ?? [])).find((result) => result.status === 'rejected');
    if (failed) {
      throw failed.reason;
    }
  }

  promiseDefer<T = void>(): PromiseDefer<T> {
    const deferred = {} as PromiseDefer<T>;
    deferred.promise = new Promise<T>((resolve, reject) => Object.assign(deferred, { resolve, reject }));

    return deferred;
  }

  isTrueOrOne(value: unknown): boolean {
    return value === true || value === 1 || value === '1' || value === 'true';
  }

  /** A deep copy. Entries of the file system and other objects of the web view stay what they are. */
  clone<T>(value: T): T {
    if (Array.isArray(value)) {
      return value.map((item) => this.clone(item)) as T;
    }
    if (value instanceof Date) {
      return new Date(value) as T;
    }
    if (isRecord(value)) {
      return Object.fromEntries(Object.entries(value).map(([name, item]) => [name, this.clone(item)])) as T;
    }

    return value;
  }

  /** @param key Compares records by this field instead of by identity. */
  uniqueArray<T>(list: T[], key?: keyof T): T[] {
    return key
      ? [...new Map([...list].reverse().map((item) => [item[key], item])).values()].reverse()
      : [...new Set(list)];
  }

  objectToArray<T>(record: Record<string, T>): T[] {
    return Object.values(record ?? {});
  }

  arrayToObject(list: string[]): Record<string, boolean> {
    return Object.fromEntries((list ?? []).map((item) => [item, true]));
  }

  /**
   * Whether every field of the first record has an equal value in the second. Form data arrives as texts or numbers, so
   * "1" equals 1.
   */
  basicLeftCompare(first: any, second: any, depth = 0): boolean {
    return Object.keys(first ?? {}).every((name) => {
      const a = first[name];
      const b = second?.[name];
      if (!Object.hasOwn(second ?? {}, name)) {
        return false;
      }

      return depth > 0 && isComposite(a) && isComposite(b)
        ? this.basicLeftCompare(a, b, depth - 1)
        : a === b || (isPlain(a) && isPlain(b) && String(a) === String(b));
    });
  }

  openInBrowser(url: string): void {
    void openExternally(url);
  }

  /** What an error dialog says when something could neither be loaded nor found on the device. */
  addDataNotDownloadedError(error: unknown, defaultText = ''): unknown {
    if (isSilentError(error)) {
      return error;
    }
    const text = this.errorTexts.textOf(error) || defaultText;

    return [text, this.translate.instant('core.errordatanotdownloaded')].filter(Boolean).join('\n\n');
  }
}

function isComposite(value: unknown): boolean {
  return Array.isArray(value) || isRecord(value);
}

function isRecord(value: unknown): value is Record<string, unknown> {
  const prototype = value && typeof value === 'object' ? Object.getPrototypeOf(value) : undefined;

  return prototype === Object.prototype || prototype === null;
}

function isPlain(value: unknown): boolean {
  return typeof value === 'string' || typeof value === 'number';
}
