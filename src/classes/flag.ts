/** A switch as templates write it: a value, or the text of an attribute. An attribute without a value counts as set. */
export type Flag = boolean | string | number | null | undefined;

/** For switches that are off when they are not given. */
export function flag(value: Flag): boolean {
  return value === true || value === 1 || value === '' || value === '1' || value === 'true';
}

/** For switches that are on when they are not given. */
export function flagOn(value: Flag): boolean {
  return value === undefined || value === null || flag(value);
}
