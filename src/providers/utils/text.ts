import { Injectable } from '@angular/core';

/** Helpers for texts, which every feature shares. */
@Injectable({ providedIn: 'root' })
export class CoreTextUtilsProvider {
  /** Joins two parts of a path or an address with one "/" between them. */
  concatenatePaths(first: string, second: string): string {
    return first ? `${first.replace(/\/$/, '')}/${(second ?? '').replace(/^\//, '')}` : second;
  }

  parseJSON<T = any>(text: string, defaultValue?: T, onError?: (error: unknown) => void): T {
    try {
      return JSON.parse(text);
    } catch (error) {
      onError?.(error);

      return defaultValue as T;
    }
  }

  bytesToSize(bytes: number, decimals = 1): string {
    const units = ['B', 'kB', 'MB', 'GB', 'TB'];
    const power = bytes > 0 ? Math.min(Math.floor(Math.log(bytes) / Math.log(1024)), units.length - 1) : 0;
    const size = (bytes || 0) / 1024 ** power;

    return `${Number(size.toFixed(power ? decimals : 0))} ${units[power]}`;
  }
}
