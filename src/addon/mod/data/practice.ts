/*
 * Answers the calls of the database activity from the world held in memory. A handler enters a
 * database or finds an entry for the user, checks what was sent, and only then changes the stored
 * objects, which later calls read again. Entries go out through toRecord, which adds what depends
 * on the reader. Setup answers the rating and comment code about single entries.
 */
import { allowComments } from '@core/comments/practice';
import { allowRatings, ratingInfoOf } from '@core/rating/practice';
import type { CoreRatingInfoRecord } from '@core/rating/server';
import { type PracticeContext, PracticeError, definePractice, enterCourse, may, mayOpen } from '@site/practice';

import { addTrees } from './practice/content';
import {
  AREA,
  type PracticeDataPlace,
  type PracticeEntry,
  accessOf,
  checkGroup,
  dataOf,
  enterData,
  findEntry,
  findOwn,
  isTeacher,
  seesFrom,
} from './practice/databases';
import { checkValues, takeFiles, valuesOf } from './practice/fields';
import { findEntries, toRecord } from './practice/lists';
import type { AddonModDataDatabaseRecord } from './server';

/**
 * Leaves out the entries, the fields and the three limits, so a list of databases carries no
 * entries. The id is that of the instance, while coursemodule holds the module's own.
 */
function toDatabase({ module, course }: PracticeDataPlace): AddonModDataDatabaseRecord {
  const { fields: _, entries: _entries, maxentries: _max, requiredentries: _own, ...settings } = module.data;
  const { requiredentriestoview: _view, ...record } = settings;

  return { ...record, id: module.instance, course: course.id, coursemodule: module.id, name: module.name };
}

/**
 * The area 'entry' replaces the one for comments and must match what setup gives to allowRatings.
 * Without assessment no ids are asked for, and without an answer the key is left out altogether.
 */
function ratingsOf(
  place: PracticeDataPlace,
  entries: PracticeEntry[],
  context: PracticeContext,
): { ratinginfo?: CoreRatingInfoRecord } {
  const ids = dataOf(place).assessed ? entries.map(({ id }) => id) : [];
  const ratinginfo = ratingInfoOf({ ...AREA, area: 'entry', instanceid: place.module.id }, ids, context);

  return ratinginfo ? { ratinginfo } : {};
}

export default definePractice({
  rights: {
    'data:write': ['student', 'assistant', 'teacher'],
    'data:rate': ['student', 'assistant', 'teacher'],
    'data:manage': ['assistant', 'teacher'],
  },

  current: {
    mod_data_update_entry: ({ entryid }, context) => {
      const { place, entry } = findEntry(entryid, context);

      return { groupid: entry.groupid, ...valuesOf(entry, dataOf(place).fields) };
    },
  },

  functions: {
    mod_data_get_databases: ({ courseid }, context) => {
      const course = enterCourse(courseid, context);
      // Filtered first, because enterData runs for each module that is left, and one error there
      // would lose the whole list.
      const modules = context.world.getModules('data', [course.id]).filter(({ id }) => mayOpen(id, context));

      return { databases: modules.map(({ instance }) => toDatabase(enterData(instance, context))) };
    },

    mod_data_get_fields: ({ databaseid }, context) => ({ fields: dataOf(enterData(databaseid, context)).fields }),

    mod_data_get_entries: (query, context) => {
      const place = enterData(query.databaseid, context);
      const all = dataOf(place).entries.filter(seesFrom(place, context, query.groupid));
      const found = findEntries(all, query, place, context);

      // At most 50 at a time: from 100 with a count of 80 gives the places 100 to 149. The total
      // still counts all that was found, and "all" what the user sees before searching.
      const part = found.slice(query.from, query.from + Math.min(query.count, 50));

      return {
        entries: part.map((entry) => toRecord(entry, place, context)),
        total: found.length,
        all: all.length,
        access: accessOf(place, context),
        ...ratingsOf(place, part, context),
      };
    },

    mod_data_get_entry: ({ entryid, groupid }, context) => {
      const { place, entry } = findEntry(entryid, context);
      const all = dataOf(place).entries.filter(seesFrom(place, context, groupid));
      const sorted = findEntries(all, undefined, place, context);
      // Works by identity, since findEntries hands back the stored objects and no copies. The
      // newest come first, so the previous entry is the newer one.
      const position = sorted.indexOf(entry);

      // An entry outside the group that was asked for has position -1. Without the check, the next
      // one would then be sorted[0], which is no neighbour.
      return {
        entry: toRecord(entry, place, context),
        courseid: place.course.id,
        cmid: place.module.id,
        previousid: sorted[position - 1]?.id,
        nextid: position < 0 ? undefined : sorted[position + 1]?.id,
        canapprove: accessOf(place, context).canapprove,
        ...ratingsOf(place, [entry], context),
      };
    },

    mod_data_add_entry: ({ databaseid, groupid, values, ...files }, context) => {
      const { world, user } = context;
      const place = enterData(databaseid, context, 'data:write');
      if (!accessOf(place, context).canaddentry) {
        throw new PracticeError('cannotadd', "You can't add an entry here now.");
      }
      checkGroup(groupid, place, context);
      // Taken before the checks, because each content carries the id of its entry.
      const id = world.nextId();
      const entry = {
        id,
        groupid,
        userid: user.id,
        timecreated: world.time,
        timemodified: world.time,
        approved: !dataOf(place).approval || isTeacher(place, context),
        contents: checkValues(id, values, files, place, context),
        tags: [],
      };
      // Needs the contents from checkValues. The entry joins the list only afterwards, so an error
      // here leaves no half-made entry behind.
      takeFiles(entry, files, place, context);
      dataOf(place).entries.push(entry);

      return { entry: toRecord(entry, place, context) };
    },

    mod_data_update_entry: ({ entryid, groupid, values, ...files }, context) => {
      const { place, entry } = findOwn(entryid, context);
      // Only a change of group is checked, so an entry can stay in a group that its author has
      // left.
      if (groupid !== entry.groupid) {
        checkGroup(groupid, place, context);
      }
      // Throws before anything has changed, so a refused form leaves the entry as it was.
      const contents = checkValues(entryid, values, files, place, context, entry);
      Object.assign(entry, { groupid, contents, timemodified: context.world.time });
      // What others may read was another text.
      entry.approved = !dataOf(place).approval || isTeacher(place, context);
      // Must follow the assignment, since it writes the files into the new contents.
      takeFiles(entry, files, place, context);

      return { entry: toRecord(entry, place, context) };
    },

    mod_data_delete_entry: ({ entryid }, context) => {
      const { place, entry } = findOwn(entryid, context);
      const data = dataOf(place);
      data.entries = data.entries.filter((other) => other !== entry);
      const { files } = context.world;
      // The slash at the end keeps entry 12 from taking the files of entry 123 along.
      [...files.keys()].filter((path) => path.startsWith(`mod_data/${entryid}/`)).forEach((path) => files.delete(path));

      return null;
    },

    mod_data_approve_entry: ({ entryid, approve }, context) => {
      const { place, entry } = findEntry(entryid, context);
      // Also refuses teachers where the database doesn't ask for approval.
      if (!accessOf(place, context).canapprove) {
        throw new PracticeError('nopermissions', 'You may not approve entries here.');
      }
      entry.approved = approve;

      return { entry: toRecord(entry, place, context) };
    },
  },

  setup: () => {
    allowRatings('mod_data', 'entry', ({ itemid }, context) => {
      const { place, entry } = findEntry(itemid, context);
      const { assessed, scale, approval } = dataOf(place);

      return {
        author: entry.userid,
        assessed,
        scale,
        rate: may('data:rate', place, context) && (!approval || entry.approved),
        viewAggregate: true,
        viewAll: isTeacher(place, context),
      };
    });
    allowComments('mod_data', 'database_entry', ({ itemid }, context) => {
      const { place } = findEntry(itemid, context);

      return { post: dataOf(place).comments, moderate: isTeacher(place, context) };
    });
  },

  content: addTrees,
});
