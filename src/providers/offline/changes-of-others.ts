import type { CoreAttachment } from '@classes/attachment';
import type { ServerFunctionName } from '@classes/server';
import { differences, isSame, replaceAt, valueAt } from '@classes/versions';

import type { CoreOfflineBase, CoreOfflineSending } from './item';

/** Files of one list, as a form holds them. */
type Files = CoreOfflineSending['files'];

/**
 * Gives the parameters of the call as they would be if the user had changed nothing. By them the site tells what the
 * user has changed, and what somebody else has since. Where the user has changed a list of files, the files that were in
 * it stand in its place.
 *
 * Only the feature knows how its work becomes a call. So it sends the work that the user began with, but to a `write`
 * that notes the parameters and throws.
 *
 * @param files What is sent now, and the areas where it lies by now.
 * @param letFeatureSend Calls the feature's `send` or `sendChange`.
 */
export async function captureCall(
  name: ServerFunctionName,
  { work, files: before = [], seen }: CoreOfflineBase,
  { files, areas }: { files: Files; areas: Map<string, number> },
  letFeatureSend: (
    work: object,
    sending: Pick<CoreOfflineSending, 'files' | 'uploadFiles' | 'write'>,
  ) => Promise<unknown>,
): Promise<object | undefined> {
  let original: object | undefined;
  await letFeatureSend(work, {
    files: before,
    uploadFiles: async (field = ''): Promise<any> => {
      const known = listOf(before, field);

      return isSame(listOf(files, field), known)
        ? (areas.get(field) ?? 0)
        : known.map(({ fileurl, timemodified }) => ({ fileurl, timemodified }));
    },
    write: async (called, params) => {
      original ??= called === name ? { ...params, ...seen } : undefined;
      throw new Error('This call is only looked at');
    },
  }).catch(() => undefined);

  return original;
}

/** Gives the values of others by their paths in the work, and not by the names of the call's parameters. */
export function placeInWork(
  theirs: Record<string, unknown>,
  params: object,
  toWork?: (params: any) => object,
): Record<string, unknown> {
  if (!toWork) {
    return theirs;
  }
  const isWritten = ([path]: [string, unknown]): boolean => path.split('.')[0] in params;
  const entries = Object.entries(theirs);
  // Values that aren't in the call are those that the user only relies on.
  const seen = entries.filter((entry) => !isWritten(entry));
  const written = entries.filter(isWritten);
  const changed = written.reduce((all, [path, value]) => replaceAt(all, path, value), params);

  return { ...Object.fromEntries(seen), ...differences(toWork(params), toWork(changed)) };
}

/**
 * The files that the site has by now: those that the user has begun with, but for the lists that others have changed.
 *
 * @param theirs What others have changed. A list of files stands in the place of its area, and is taken out of it.
 */
export function takeFiles(
  theirs: Record<string, unknown>,
  params: object,
  { files: before = [] }: CoreOfflineBase,
  areas: Map<string, number>,
): Files {
  let onSite = before;
  for (const [path, list] of Object.entries(theirs)) {
    const itemid = valueAt(params, path);
    if (Array.isArray(list) && typeof itemid === 'number') {
      const field = [...areas].find(([, area]) => area === itemid)?.[0] || undefined;
      const others = onSite.filter((file) => (file.field ?? '') !== (field ?? ''));
      onSite = [...others, ...list.map((file) => ({ ...file, field }))];
      delete theirs[path];
    }
  }

  return onSite;
}

/** Applies what the user has added and removed to the files that the site has now. */
export function mergeFiles(mine: Files, before: Files = [], onSite: Files): Files {
  const fields = new Set([...mine, ...onSite].map(({ field }) => field ?? ''));

  // Forms have their lists in this order.
  return [...fields]
    .sort()
    .flatMap((field) => mergeList(listOf(mine, field), listOf(before, field), listOf(onSite, field)));
}

function mergeList(mine: Files, before: Files, onSite: Files): Files {
  const isIn = (files: Files, file: CoreAttachment): boolean => files.some((other) => isSameFile(other, file));
  const removed = before.filter((file) => !isIn(mine, file));
  // What was sent from this device has an address by now, and still its name where no other file had that.
  const names = new Set(removed.flatMap(({ name }) => name ?? []));
  const others = new Set(before.filter((file) => !file.name || isIn(mine, file)).map(nameOf));
  const isRemoved = (file: CoreAttachment): boolean =>
    isIn(removed, file) || (names.has(nameOf(file)) && !others.has(nameOf(file)));

  return [
    ...onSite.filter((file) => !isRemoved(file)),
    ...mine.filter((file) => !isIn(before, file) && !isIn(onSite, file)),
  ];
}

function isSameFile(one: CoreAttachment, other: CoreAttachment): boolean {
  return (['fileurl', 'timemodified', 'fullPath'] as const).every((key) => one[key] === other[key]);
}

function nameOf({ name, filename = '' }: CoreAttachment): string {
  return name ?? filename;
}

/** Gives the files of one field of the form. */
export function listOf(files: Files, field = ''): Files {
  return files.filter((file) => (file.field ?? '') === field);
}
