const HOUR = 3600;

/**
 * How much time is left, in seconds, as people count it: a day is a day, also when the clocks change in it. Otherwise
 * "1 day" would not lead to the hour at which something is due.
 *
 * @param now In seconds, like `end`.
 */
export function timeBetween(now: number, end: number): number {
  const offsetAt = (time: number): number => new Date(time * 1000).getTimezoneOffset() * 60;
  const change = offsetAt(now) - offsetAt(end);

  return Math.abs(end - now) > 24 * HOUR ? end - now + change : end - now;
}
