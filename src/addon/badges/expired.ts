/*
 * Tells whether a badge has run out, which it has from the very second of `dateexpire` on; one
 * without a date, or with 0, never does.
 */
import type { AddonBadgesIssuedBadgeRecord } from './server';

/** @param now In seconds. */
export function isExpired({ dateexpire }: AddonBadgesIssuedBadgeRecord, now: number): boolean {
  return !!dateexpire && now >= dateexpire;
}
