/** The result of merging two people's changes to the same thing. */
export interface MergedVersions<T> {
  /** The user's version, with the changes of others where the user has made none. */
  value: T;
  /**
   * The values of others, by path, where the user has made a change too. A path is `name`, or `event.name` further
   * down.
   */
  theirs: Record<string, unknown>;
}

/**
 * Merges the user's changes into the current version. Lists and texts are compared as a whole, so things that users
 * change one by one have to be in records by id.
 *
 * @param original What the user began with.
 * @param current What others have made of that since.
 */
export function mergeVersions<T>(mine: T, original: unknown, current: unknown, path: string[] = []): MergedVersions<T> {
  if (current === undefined || isSame(mine, original)) {
    return { value: current === undefined ? mine : (current as T), theirs: {} };
  }
  if (isSame(current, original) || isSame(current, mine)) {
    return { value: mine, theirs: {} };
  }
  if (!isRecord(mine) || !isRecord(original) || !isRecord(current)) {
    return { value: mine, theirs: { [path.join('.')]: current } };
  }
  const merged: MergedVersions<Record<string, unknown>> = { value: {}, theirs: {} };
  for (const name of new Set([...Object.keys(mine), ...Object.keys(current)])) {
    const { value, theirs } = mergeVersions(mine[name], original[name], current[name], [...path, name]);
    merged.value[name] = value;
    Object.assign(merged.theirs, theirs);
  }

  return merged as MergedVersions<T>;
}

/** Gives the values of `other` where the two differ, by path. */
export function differences(one: unknown, other: unknown, path: string[] = []): Record<string, unknown> {
  if (isSame(one, other)) {
    return {};
  }
  if (!isRecord(one) || !isRecord(other)) {
    return { [path.join('.')]: other };
  }

  return Object.assign({}, ...Object.keys(other).map((name) => differences(one[name], other[name], [...path, name])));
}

/** Gives the value at a path. */
export function valueAt(value: unknown, path: string): unknown {
  return path.split('.').reduce((part: any, name) => part?.[name], value);
}

/** Gives a copy with another value at a path. */
export function replaceAt<T>(value: T, path: string, part: unknown): T {
  const [name, ...rest] = path.split('.');

  return {
    ...value,
    [name]: rest.length ? replaceAt((value as Record<string, unknown>)[name] ?? {}, rest.join('.'), part) : part,
  };
}

/** Compares two values. The order of the fields in a record doesn't matter. */
export function isSame(one: unknown, other: unknown): boolean {
  if (isRecord(one) && isRecord(other)) {
    return [...new Set([...Object.keys(one), ...Object.keys(other)])].every((name) => isSame(one[name], other[name]));
  }

  return one === other || JSON.stringify(one) === JSON.stringify(other);
}

/**
 * Gives records of a newer answer, but those that are known already where nothing in them has changed. What a screen has
 * drawn of them then stays, with the place of the reader, the focus and what plays in it.
 */
export function keepSame<T>(records: T[] | undefined, known: T[] = []): T[] | undefined {
  return records?.map((record) => known.find((other) => isSame(record, other)) ?? record);
}

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}
