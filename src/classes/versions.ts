/** What two people have made of the same thing. */
export interface MergedVersions<T> {
  /** The user's own, with what only others have changed. */
  value: T;
  /** What others have made of that which the user has changed too, by its path: `name`, or `event.name` further down. */
  theirs: Record<string, unknown>;
}

/**
 * Only what the user has changed takes effect. Lists and texts count as a whole, so what users change one by one stands
 * in records by id.
 *
 * @param original What the user began with.
 * @param current What it is by now.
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

/** What the other one says where the two differ, by path. */
export function differences(one: unknown, other: unknown, path: string[] = []): Record<string, unknown> {
  if (isSame(one, other)) {
    return {};
  }
  if (!isRecord(one) || !isRecord(other)) {
    return { [path.join('.')]: other };
  }

  return Object.assign({}, ...Object.keys(other).map((name) => differences(one[name], other[name], [...path, name])));
}

/** What stands at one place. */
export function valueAt(value: unknown, path: string): unknown {
  return path.split('.').reduce((part: any, name) => part?.[name], value);
}

/** A copy in which something else stands at one place. */
export function replaceAt<T>(value: T, path: string, part: unknown): T {
  const [name, ...rest] = path.split('.');

  return {
    ...value,
    [name]: rest.length ? replaceAt((value as Record<string, unknown>)[name] ?? {}, rest.join('.'), part) : part,
  };
}

/** The order in which a record names its fields means nothing. */
export function isSame(one: unknown, other: unknown): boolean {
  if (isRecord(one) && isRecord(other)) {
    return [...new Set([...Object.keys(one), ...Object.keys(other)])].every((name) => isSame(one[name], other[name]));
  }

  return one === other || JSON.stringify(one) === JSON.stringify(other);
}

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}
