/*
 * Decides who may enter a database and see, add, change or approve its entries. Other code gets a
 * place from enterData or findEntry and passes it on with the context. Nothing is remembered:
 * accessOf counts and compares afresh from the stored entries, the world's time and the user's
 * rights, and seesFrom builds on it. Finding an entry already includes the check that the user may
 * see it.
 */
import {
  type PracticeContext,
  PracticeError,
  type PracticePlace,
  enterInstance,
  enterModule,
  groupsOf,
  may,
} from '@site/practice';
import type { PracticeModule } from '@site/world';

import type {
  AddonModDataAccessInfoRecord,
  AddonModDataContentRecord,
  AddonModDataDatabaseRecord,
  AddonModDataFieldRecord,
} from '../server';

/**
 * A groupid of 0 means no group. The contents are kept by the id of the field.
 */
export interface PracticeEntry {
  id: number;
  groupid: number;
  userid: number;
  timecreated: number;
  timemodified: number;
  approved: boolean;
  contents: Record<number, AddonModDataContentRecord>;
  tags: string[];
}

/**
 * What is left out here lives on the module and the course; toDatabase puts it back for the
 * answer.
 */
export interface PracticeDatabase extends Omit<AddonModDataDatabaseRecord, 'course' | 'coursemodule' | 'id' | 'name'> {
  fields: AddonModDataFieldRecord[];
  entries: PracticeEntry[];
  /** Of one learner; 0 for any number. */
  maxentries: number;
  /**
   * Only told to the user as entries left to add; it locks nothing.
   */
  requiredentries: number;
  /** How many of their own somebody needs before they see those of others. */
  requiredentriestoview: number;
}

export interface PracticeDataPlace extends Omit<PracticePlace, 'module'> {
  module: Omit<PracticeModule, 'data'> & { data: PracticeDatabase };
}

/**
 * Names the place of an entry's comments. The area must match the one setup gives to
 * allowComments; ratings replace it with their own.
 */
export const AREA = { contextlevel: 'module', component: 'mod_data', area: 'database_entry' };

export function enterData(id: number, context: PracticeContext, right?: string): PracticeDataPlace {
  return enterInstance('data', id, context, right) as PracticeDataPlace;
}

export function dataOf({ module }: PracticeDataPlace): PracticeDatabase {
  return module.data;
}

/**
 * Assistants count as well, since they hold the same right.
 */
export function isTeacher(place: PracticeDataPlace, context: PracticeContext): boolean {
  return may('data:manage', place, context);
}

export function accessOf(place: PracticeDataPlace, context: PracticeContext): AddonModDataAccessInfoRecord {
  const { timeavailablefrom, timeavailableto, maxentries, requiredentries, requiredentriestoview } = dataOf(place);
  const { time } = context.world;
  const own = countOwn(place, context);
  const teaches = isTeacher(place, context);
  // The opening second is included and the closing one is not: open from 100 to 200 means 100 to
  // 199. A closing time of 0 means no end.
  const timeavailable = timeavailablefrom <= time && (!timeavailableto || timeavailableto > time);
  const isInGroup = place.module.groupmode !== 1 || groupsOf(place, context).length > 0;
  // With 2 asked for and 1 written, 1 is owed; with 3 written it stays at 0 instead of going
  // below. Teachers owe nothing.
  const owed = (count: number): number => (teaches ? 0 : Math.max(0, count - own));

  // Teachers pass the times, the groups and the limit, but still need the right to write.
  return {
    timeavailable,
    canaddentry:
      may('data:write', place, context) &&
      (teaches || (timeavailable && isInGroup && (!maxentries || own < maxentries))),
    canapprove: teaches && dataOf(place).approval,
    entrieslefttoadd: owed(requiredentries),
    entrieslefttoview: owed(requiredentriestoview),
  };
}

/**
 * Whether the user may see an entry, for many of them at once.
 *
 * @param groupid 0 for those of all groups.
 */
export function seesFrom(
  place: PracticeDataPlace,
  context: PracticeContext,
  groupid = 0,
): (entry: PracticeEntry) => boolean {
  // Worked out once for the whole list, because accessOf goes through all entries to count the
  // user's own.
  const { timeavailablefrom, approval } = dataOf(place);
  const teaches = isTeacher(place, context);
  const { entrieslefttoview } = accessOf(place, context);
  const mayRead = teaches || (timeavailablefrom <= context.world.time && !entrieslefttoview);
  const seesAll = place.module.groupmode !== 1 || may('core:allgroups', place, context);
  const groups = new Set(groupsOf(place, context).map(({ id }) => id));

  // Entries without a group pass whichever group is asked for. Users see their own even before
  // approval, before the opening and while they still owe entries, unless another group was
  // chosen.
  return (entry) =>
    (!groupid || !entry.groupid || entry.groupid === groupid) &&
    (entry.userid === context.user.id ||
      (mayRead &&
        (!entry.groupid || seesAll || groups.has(entry.groupid)) &&
        (!approval || entry.approved || teaches)));
}

export function maySeeEntry(entry: PracticeEntry, place: PracticeDataPlace, context: PracticeContext): boolean {
  return seesFrom(place, context)(entry);
}

export function mayManageEntry({ userid }: PracticeEntry, place: PracticeDataPlace, context: PracticeContext): boolean {
  return isTeacher(place, context) || (userid === context.user.id && accessOf(place, context).timeavailable);
}

export function findEntry(
  entryid: number,
  context: PracticeContext,
): { place: PracticeDataPlace; entry: PracticeEntry } {
  for (const { id, data } of context.world.getModules<PracticeDatabase>('data')) {
    // Ids may arrive as text, for example from an address, hence the conversion.
    const entry = (data as PracticeDatabase).entries.find((candidate) => candidate.id === Number(entryid));
    if (entry) {
      const place = enterModule(id, context) as PracticeDataPlace;
      // An entry the user may not see ends in the same error as one that doesn't exist, so the
      // answer doesn't give it away.
      if (maySeeEntry(entry, place, context)) {
        return { place, entry };
      }
    }
  }
  throw new PracticeError('entrygone', 'This entry is no longer there.');
}

/** The entry, for those who may change it. */
export function findOwn(entryid: number, context: PracticeContext): { place: PracticeDataPlace; entry: PracticeEntry } {
  const found = findEntry(entryid, context);
  if (!mayManageEntry(found.entry, found.place, context)) {
    throw new PracticeError('nopermissions', "You can't change this entry now.");
  }

  return found;
}

/** Nobody writes for a group that isn't theirs. */
export function checkGroup(groupid: number, place: PracticeDataPlace, context: PracticeContext): void {
  // Teachers need not be members. No group at all is fine unless the mode is 1, where it takes the
  // right to all groups.
  const mayChoose =
    groupsOf(place, context).some(
      ({ id, members }) => id === groupid && (members.has(context.user.id) || isTeacher(place, context)),
    ) ||
    (!groupid && (place.module.groupmode !== 1 || may('core:allgroups', place, context)));
  if (!mayChoose) {
    const message = 'You are not in this group.';
    throw new PracticeError('nogroup', message, true, { fields: { groupid: message } });
  }
}

/**
 * Entries that wait for approval count too.
 */
function countOwn(place: PracticeDataPlace, { user }: PracticeContext): number {
  return dataOf(place).entries.filter(({ userid }) => userid === user.id).length;
}
