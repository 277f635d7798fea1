import type { CreatePackageApi } from '@platform/packages/protocol';

import { LAUNCH_NEXT_SCO_EVENT, LAUNCH_PREV_SCO_EVENT } from './classes/constants';
import { AddonModScormDataModel12, type AddonModScormPlayed, type AddonModScormScoData } from './classes/data-model-12';

/** What the content of one entry begins with. */
export interface AddonModScormValues {
  scorm: AddonModScormPlayed;
  scoId: number;
  attempt: number;
  mode: string;
  data: AddonModScormScoData;
}

/** What the content says to the application, which knows by itself which entry is being played. */
export type AddonModScormResult =
  /** All that has changed since the content began, by the names of the elements. */
  | { tracks: Record<string, string> }
  /** Where the content wants to go. */
  | { event: 'next' | 'previous' };

/** What a window around the content offers it. The rest of the data model is none of its business. */
const OFFERED = [
  'LMSInitialize',
  'LMSFinish',
  'LMSGetValue',
  'LMSSetValue',
  'LMSCommit',
  'LMSGetLastError',
  'LMSGetErrorString',
  'LMSGetDiagnostic',
  'endRun',
] as const;

export const create: CreatePackageApi = (values: AddonModScormValues, save) => {
  const { scorm, scoId, attempt, mode, data } = values;
  const tracks: Record<string, string> = {};
  const say = (result: AddonModScormResult, key: string): boolean => save(result, key);

  const model = new AddonModScormDataModel12(
    {
      trigger: (name) => {
        if (name === LAUNCH_NEXT_SCO_EVENT || name === LAUNCH_PREV_SCO_EVENT) {
          say({ event: name === LAUNCH_NEXT_SCO_EVENT ? 'next' : 'previous' }, 'event');
        }
      },
    },
    {
      saveTracksSync: (_scoId, _attempt, changes) => {
        changes.forEach(({ element, value }) => (tracks[element] = String(value)));

        // What was kept a moment ago needn't be written again.
        return !changes.length || say({ tracks }, 'tracks');
      },
    },
    '',
    scorm,
    scoId,
    attempt,
    { [scoId]: data },
    mode,
    // Whether there is a connection is the application's concern: here everything goes to the disk.
    true,
  );
  // The timer that would save it ends with the window. A last word of the content still comes after this.
  addEventListener('pagehide', () => model.LMSCommit(''));

  return Object.fromEntries(
    OFFERED.map((name) => [
      name,
      (...args: unknown[]) => (model[name] as (...given: unknown[]) => unknown).apply(model, args),
    ]),
  );
};
