/*
 * A day is the same for everybody, whatever their time zone: the site has it as the second of its midnight in UTC. 0 means
 * that there is none, so the one day that begins then counts from a second later.
 */

/** As a date field writes it, "2026-12-24". */
export function dayToText(seconds: string): string {
  const date = new Date(Number(seconds) * 1000);

  return Number(seconds) && !Number.isNaN(date.getTime()) ? date.toISOString().slice(0, 10) : '';
}

export function textToDay(text: string): string {
  const time = Date.parse(`${text}T00:00:00Z`);

  return Number.isNaN(time) ? '' : String(time / 1000 || 1);
}

/** A time within this day where the device is, in milliseconds, for what writes dates. */
export function dayToTime(seconds: string): number {
  const date = new Date(Number(seconds) * 1000);

  return new Date(date.getUTCFullYear(), date.getUTCMonth(), date.getUTCDate(), 12).getTime();
}

/** The day that somebody has now, who looks at the clock on the wall. */
export function dayOf(time: number): string {
  const date = new Date(time);

  return String(Date.UTC(date.getFullYear(), date.getMonth(), date.getDate()) / 1000);
}
