import type { CoreOfflineBase } from './item';

/** Only what the user has changed is sent, and says what it was before. */
export function compare<P extends object>(
  params: P,
  files: string,
  base: CoreOfflineBase,
): { changed: P; original: object } {
  const isSame = (name: string, value: unknown): boolean =>
    name === 'itemid'
      ? files === JSON.stringify(base.files)
      : JSON.stringify(value) === JSON.stringify(base.values[name]);
  const changed = Object.fromEntries(
    Object.entries(params).filter(
      ([name, value]) => !(name in base.values || name === 'itemid') || !isSame(name, value),
    ),
  ) as P;

  return { changed, original: pick(base.values, changed) };
}

/** Those of the values that the other record has, too. */
export function pick(values: object, names: object): Record<string, unknown> {
  return Object.fromEntries(Object.entries(values).filter(([name]) => name in names));
}
