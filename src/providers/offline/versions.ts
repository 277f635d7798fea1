import type { ServerFunctionName } from '@classes/server';
import { differences, isSame, replaceAt } from '@classes/versions';

import type { CoreOfflineBase, CoreOfflineSending } from './item';

/** Files of one list, as a form holds them. */
type Files = CoreOfflineSending['files'];

/**
 * The call as it would have been if the user had changed nothing. By it the site tells what the user has changed, and
 * what somebody else has since.
 *
 * @param files What is sent now, and the areas where it lies by now.
 * @param perform Has the feature send a piece of work.
 */
export async function findOriginal(
  name: ServerFunctionName,
  { work, files: before = [], seen }: CoreOfflineBase,
  { files, areas }: { files: Files; areas: Map<string, number> },
  perform: (work: object, sending: Pick<CoreOfflineSending, 'files' | 'uploadFiles' | 'write'>) => Promise<unknown>,
): Promise<object | undefined> {
  let original: object | undefined;
  await perform(work, {
    files: before,
    uploadFiles: async (field = '') =>
      isSame(listOf(files, field), listOf(before, field)) ? (areas.get(field) ?? 0) : -1,
    write: async (called, params) => {
      original ??= called === name ? { ...params, ...seen } : undefined;
      throw new Error('This call is only looked at');
    },
  }).catch(() => undefined);

  return original;
}

/** What somebody else has written, in the places of the work in place of those of the call. */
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
  // What doesn't stand in the call, the user has only gone by.
  const seen = entries.filter((entry) => !isWritten(entry));
  const written = entries.filter(isWritten);
  const changed = written.reduce((all, [path, value]) => replaceAt(all, path, value), params);

  return { ...Object.fromEntries(seen), ...differences(toWork(params), toWork(changed)) };
}

/** The list that belongs to a field of the form. */
export function listOf(files: Files, field = ''): Files {
  return files.filter((file) => (file.field ?? '') === field);
}
