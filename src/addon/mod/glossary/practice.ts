/*
 * Plays the site's side of glossaries in a practice world. Each glossary lives as plain data on
 * its module, and the four web service functions read that data or add to it. A request first
 * enters a module or instance, then drops entries that the reader may not see, and only then
 * orders, cuts and shapes them into records. Ratings and comments ask back through the callbacks
 * registered in setup, which find the entry by its id under the same visibility rule. The content
 * at the end fills a course whose glossaries the tests rely on, by name and by position.
 */
import type { CoreSiteFile } from '@classes/attachment';
import { addComment, allowComments, countComments } from '@core/comments/practice';
import { type PracticeRatingRules, allowRatings, ratingInfoOf } from '@core/rating/practice';
import type { CoreRatingInfoRecord } from '@core/rating/server';
import { setTags } from '@core/tag/practice';
import {
  type PracticeContext,
  PracticeError,
  type PracticePlace,
  definePractice,
  enterInstance,
  enterModule,
  may,
} from '@site/practice';
import type { PracticeWorld } from '@site/world';

import { summaryOf } from '../../../core/user/practice';
import type {
  AddonModGlossaryCategoryRecord,
  AddonModGlossaryEntryRecord,
  AddonModGlossaryListedEntry,
  AddonModGlossaryMode,
  AddonModGlossaryRecord,
} from './server';

interface PracticeEntry {
  id: number;
  concept: string;
  definition: string;
  userid: number;
  timecreated: number;
  timemodified: number;
  approved: boolean;
  /**
   * An entry may stand in several categories or in none; the ids are those of the glossary's own
   * categories.
   */
  categoryids: number[];
  aliases: string[];
  files: CoreSiteFile[];
  tags: string[];
}

/**
 * What a module's data holds for a glossary. The settings picked here are passed on to clients as
 * they are, while the three fields below are held back by toRecord. A new field that clients must
 * not get has to be taken out there too.
 */
interface PracticeGlossary extends Pick<
  AddonModGlossaryRecord,
  'allowcomments' | 'allowduplicatedentries' | 'assessed' | 'scale' | 'usedynalink'
> {
  needsApproval: boolean;
  categories: AddonModGlossaryCategoryRecord[];
  entries: PracticeEntry[];
}

/**
 * Counting comments, adding the sample comment and the rule registered in setup must agree on this
 * component and area. Ratings use the same context but replace the area with "entry".
 */
const AREA = { contextlevel: 'module', component: 'mod_glossary', area: 'glossary_entry' };

function glossaryOf({ module }: PracticePlace): PracticeGlossary {
  return module.data as PracticeGlossary;
}

/**
 * Two ids are easily mixed up here: the record's id is the instance, while cmid and coursemodule
 * are both the id of the course module.
 */
function toRecord(place: PracticePlace): AddonModGlossaryRecord {
  const { needsApproval: _, categories: _categories, entries: _entries, ...settings } = glossaryOf(place);
  const { id, instance, name } = place.module;

  return { ...settings, id: instance, name, cmid: id, coursemodule: id, courseid: place.course.id };
}

/**
 * An entry that waits for approval is visible to its author and to those who may approve, and to
 * nobody else.
 */
function maySeeEntry({ approved, userid }: PracticeEntry, place: PracticePlace, context: PracticeContext): boolean {
  return approved || userid === context.user.id || may('glossary:approve', place, context);
}

/**
 * Callers know only the entry's id, so every glossary is searched. An entry that the user may not
 * see ends in the same error as one that does not exist, so the answer does not give away that it
 * is there.
 */
function findEntry(entryid: number, context: PracticeContext): { place: PracticePlace; entry: PracticeEntry } {
  for (const { id, data } of context.world.getModules<PracticeGlossary>('glossary')) {
    const entry = (data as PracticeGlossary).entries.find((candidate) => candidate.id === Number(entryid));
    if (entry) {
      const place = enterModule(id, context);
      if (maySeeEntry(entry, place, context)) {
        return { place, entry };
      }
    }
  }
  throw new PracticeError('entrygone', 'This entry is no longer there.');
}

/** What a reader sees of a text that stands there in several languages. */
function shown(text: string, lang: string): string {
  // A span in the wanted language wins, and everything around it is dropped. Otherwise the first
  // language stays and the rest of the text from the second span on is cut away. For the sample
  // "Cell wall" entry, "de" gives "Zellwand", and "fr", which it lacks, gives "Cell wall". Text
  // without such spans only loses its tags.
  const own = new RegExp(`<span lang="${lang}" class="multilang">(.*?)</span>`).exec(text)?.[1];

  return (own ?? text.replace(/(<span lang="\w+" class="multilang">.*?<\/span>)\s*<span.*$/s, '$1'))
    .replace(/<[^>]+>/g, '')
    .trim();
}

/**
 * NFD splits a letter from its accent, so that the accent can be removed as a mark of its own:
 * "Éclair" becomes "eclair".
 */
function fold(text: string): string {
  return text.normalize('NFD').replace(/\p{M}/gu, '').toLowerCase();
}

/**
 * The short form used in lists, without the definition. The author must exist in the world, as the
 * lookup is not checked.
 */
function toListed({ id, concept, userid, timecreated, timemodified }: PracticeEntry, context: PracticeContext) {
  const { fullname = '' } = summaryOf(context.world.getUser(userid)!, context);

  return { id, concept, userid, userfullname: fullname, timecreated, timemodified };
}

function toWhole(
  entry: PracticeEntry,
  { module }: PracticePlace,
  context: PracticeContext,
): AddonModGlossaryEntryRecord {
  const { id, concept, definition, categoryids, aliases, files, approved, tags } = entry;
  // Looks the entry up again for whichever reader it is given, instead of relying on the user of
  // this request. When findEntry throws, because the entry is gone or hidden from that reader, the
  // result is undefined and not an error.
  const describe = (reader: PracticeContext): object | undefined => {
    try {
      const { place } = findEntry(id, reader);

      return {
        id,
        url: `${reader.site.url}/glossary/entry?id=${id}`,
        heading: shown(concept, 'en'),
        details: [place.module.name],
      };
    } catch {
      return undefined;
    }
  };

  // Extends the short form, so both forms agree on the fields they share. Approval is a boolean in
  // the practice data but goes out as 0 or 1.
  return {
    ...toListed(entry, context),
    profileimageurl: summaryOf(context.world.getUser(entry.userid)!, context).profileimageurl,
    definition,
    categoryids,
    aliases,
    approved: Number(approved),
    commentscount: countComments(context.world, { ...AREA, instanceid: module.id, itemid: id }),
    attachment: files.length > 0,
    attachments: files,
    tags: setTags(context.world, { component: 'mod_glossary', itemtype: 'glossary_entries', id, describe }, tags),
  };
}

/** In the order of a mode, each with what stands above it. */
function arrange(
  entries: PracticeEntry[],
  { categories }: PracticeGlossary,
  mode: AddonModGlossaryMode,
  query: string,
  lang: string,
  context: PracticeContext,
): AddonModGlossaryListedEntry[] {
  // Numeric order puts "Word 2" before "Word 10", and base sensitivity ignores case and accents.
  // The fallback is needed because Intl.Collator throws on an empty language tag, and a download
  // sends an empty language.
  const { compare } = new Intl.Collator(lang || 'en', { numeric: true, sensitivity: 'base' });
  const wanted = fold(query.trim());
  // Only a search filters. It looks at concept, definition and aliases as the reader would see
  // them, so tags and other languages do not match. An empty query matches every entry.
  const listed = entries
    .filter(
      ({ concept, definition, aliases }) =>
        mode !== 'search' || [concept, definition, ...aliases].some((text) => fold(shown(text, lang)).includes(wanted)),
    )
    .map((entry) => ({ entry, text: shown(entry.concept, lang), record: toListed(entry, context) }));
  if (mode === 'newest' || mode === 'updated') {
    const time = mode === 'newest' ? 'timecreated' : 'timemodified';

    // Entries of the same moment are ordered by the higher id first, which keeps pages from
    // shifting between requests.
    return listed.map(({ record }) => record).sort((a, b) => b[time] - a[time] || b.id - a.id);
  }

  // The modes below build on this order. Filtering keeps it, and because sorting is stable,
  // entries with the same author stay sorted by concept.
  listed.sort((a, b) => compare(a.text, b.text));
  if (mode === 'category') {
    // An entry is repeated under each of its categories: "Osmosis" is listed once under
    // "Membranes" and once under "Water". Entries without a category follow at the end and have no
    // heading.
    return [
      ...[...categories]
        .sort((a, b) => compare(a.name, b.name))
        .flatMap(({ id, name }) =>
          listed
            .filter(({ entry }) => entry.categoryids.includes(id))
            .map(({ record }) => ({ ...record, heading: name })),
        ),
      ...listed.filter(({ entry }) => !entry.categoryids.length).map(({ record }) => record),
    ];
  }
  if (mode === 'author') {
    return listed
      .map(({ record }) => ({ ...record, heading: record.userfullname }))
      .sort((a, b) => compare(a.heading, b.heading));
  }

  // Only the letter mode adds a heading here. It comes from the folded text, so "Éclair" stands
  // under "E". Spreading the string takes a whole code point instead of half a surrogate pair, and
  // an empty text gives an undefined heading.
  return listed.map(({ record, text }) => ({
    ...record,
    ...(mode === 'letter' && { heading: [...fold(text)][0]?.toLocaleUpperCase(lang || 'en') }),
  }));
}

function rulesOf(place: PracticePlace, { userid }: PracticeEntry, context: PracticeContext): PracticeRatingRules {
  const { assessed, scale } = glossaryOf(place);

  return {
    author: userid,
    assessed,
    scale,
    rate: may('glossary:rate', place, context),
    viewAggregate: true,
    viewAll: may('glossary:approve', place, context),
  };
}

/**
 * A glossary that is not assessed asks for no ids at all. The key is left out when there is no
 * rating information, so callers can spread the result into their answer.
 */
function ratingsOf(
  place: PracticePlace,
  entries: PracticeEntry[],
  context: PracticeContext,
): { ratinginfo?: CoreRatingInfoRecord } {
  const ids = glossaryOf(place).assessed ? entries.map(({ id }) => id) : [];
  const ratinginfo = ratingInfoOf({ ...AREA, area: 'entry', instanceid: place.module.id }, ids, context);

  return ratinginfo ? { ratinginfo } : {};
}

/**
 * Returns the id of the course module, not of the instance. The description belongs to the module
 * and is therefore split off from the glossary's settings.
 */
function addGlossary(
  world: PracticeWorld,
  courseid: number,
  name: string,
  entries: (Partial<Omit<PracticeEntry, 'userid'>> & { concept: string; author?: string; days?: number })[],
  { description, ...settings }: Partial<PracticeGlossary> & { description?: string } = {},
): number {
  // Later spreads win: given settings replace the defaults, and fields of an entry replace those
  // listed before it. Authors are given by username and stored as user ids, and "days" counts back
  // from now, so 3 means three days ago.
  const data: PracticeGlossary = {
    allowcomments: true,
    allowduplicatedentries: false,
    assessed: 0,
    scale: 0,
    usedynalink: false,
    needsApproval: false,
    categories: [],
    ...settings,
    entries: entries.map(({ author = 'omar', days = 3, ...entry }) => ({
      id: world.nextId(),
      definition: '<p>To be explained.</p>',
      userid: world.getUser(author)!.id,
      timecreated: world.inDays(-days),
      timemodified: world.inDays(-days),
      approved: true,
      categoryids: [],
      aliases: [],
      files: [],
      tags: [],
      ...entry,
    })),
  };

  return world.addModule(courseid, 1, { modname: 'glossary', name, description, data }).id;
}

/**
 * The right to approve does more than its name says: it also shows entries that wait, allows
 * moderating comments and lets the user view all ratings.
 */
export default definePractice({
  rights: {
    'glossary:write': ['student', 'assistant', 'teacher'],
    'glossary:rate': ['student', 'assistant', 'teacher'],
    'glossary:approve': ['assistant', 'teacher'],
  },

  functions: {
    mod_glossary_get_glossary: ({ cmid }, context) => {
      const place = enterModule(cmid, context);

      return {
        glossary: toRecord(place),
        categories: glossaryOf(place).categories,
        canaddentry: may('glossary:write', place, context),
      };
    },

    mod_glossary_get_entries: ({ glossaryid, mode, query, lang, from, count }, context) => {
      const place = enterInstance('glossary', glossaryid, context);
      const glossary = glossaryOf(place);
      // Hidden entries go before anything is counted or cut, so that totals and pages fit what
      // this user can see.
      const seen = glossary.entries.filter((entry) => maySeeEntry(entry, place, context));
      if (mode === 'all') {
        // Whole entries come in stored order, at most 500 at once. A caller must go on from the
        // number it received, not from the number it asked for.
        const part = seen.slice(from, from + Math.min(count, 500));

        return {
          entries: part.map((entry) => toWhole(entry, place, context)),
          total: seen.length,
          ...ratingsOf(place, part, context),
        };
      }
      // The full list is arranged before a page is cut from it, as a position only has a meaning
      // in the finished order. In the category mode the total counts repeated entries each time,
      // so it can exceed the number of entries.
      const entries = arrange(seen, glossary, mode, query, lang, context);

      return { entries: entries.slice(from, from + Math.min(count, 100)), total: entries.length };
    },

    mod_glossary_get_entry: ({ entryid }, context) => {
      const { place, entry } = findEntry(entryid, context);

      return {
        entry: toWhole(entry, place, context),
        glossary: toRecord(place),
        ...ratingsOf(place, [entry], context),
      };
    },

    mod_glossary_add_entry: ({ glossaryid, concept, definition, itemid, options }, context) => {
      const { world, user, site } = context;
      const place = enterInstance('glossary', glossaryid, context, 'glossary:write');
      const { entries, needsApproval, allowduplicatedentries, categories } = glossaryOf(place);
      const name = concept.trim();
      // Always throws, so the code after a call to it runs only for accepted input. The message is
      // also attached to the concept field.
      const refuse = (errorcode: string, text: string): never => {
        throw new PracticeError(errorcode, text, true, { fields: { concept: text } });
      };
      if (!name || !definition.trim()) {
        refuse('fillfields', 'An entry needs a word and what it means.');
      }
      if (!allowduplicatedentries && entries.some((entry) => fold(entry.concept) === fold(name))) {
        refuse('concepttaken', `"${name}" is there already.`);
      }
      // Taken before the entry is built, because the files are published under a path that
      // contains it.
      const id = world.nextId();
      // The concept is typed as plain text but stored as HTML, so "&" and "<" are escaped; the
      // definition is stored as it came. Where approval is needed, a student's entry starts out
      // waiting, while that of somebody who may approve is visible at once. Category ids that the
      // glossary does not know are dropped, and so are empty lines among the aliases.
      const entry: PracticeEntry = {
        id,
        concept: name.replace(/&/g, '&amp;').replace(/</g, '&lt;'),
        definition,
        userid: user.id,
        timecreated: world.time,
        timemodified: world.time,
        approved: !needsApproval || may('glossary:approve', place, context),
        categoryids: options.categories
          .split(',')
          .map(Number)
          .filter((category) => categories.some((known) => known.id === category)),
        aliases: options.aliases.split('\n').filter(Boolean),
        tags: [],
        files: [],
      };
      // Filled in afterwards because the permission check below needs the finished entry. Without
      // a draft id there are no files.
      entry.files = itemid
        ? site.drafts.publish(user, itemid, `mod_glossary/${id}`, {
            cmid: place.module.id,
            // Asks about the same object that the glossary keeps, so a file follows the entry's
            // current approval and not the one it had when it was added.
            allowed: (reader) => maySeeEntry(entry, place, { ...context, user: reader }),
          })
        : [];
      // Comes last, so a refused entry or a failure while publishing files leaves the glossary's
      // list as it was.
      entries.push(entry);

      return { entryid: id };
    },
  },

  setup: () => {
    allowRatings('mod_glossary', 'entry', ({ itemid }, context) => {
      // Throws for an entry that this user may not see, so no rating rules are given out for it.
      // The comments below rely on the same lookup.
      const { place, entry } = findEntry(itemid, context);

      return rulesOf(place, entry, context);
    });
    allowComments('mod_glossary', 'glossary_entry', ({ itemid }, context) => {
      const { place } = findEntry(itemid, context);

      return {
        post: glossaryOf(place).allowcomments,
        moderate: may('glossary:approve', place, context),
      };
    });
  },

  content(world) {
    const { id } = world.addCourse({ fullname: 'Cells, word by word' });
    const categories = ['Membranes', 'Water'].map((name) => ({ id: world.nextId(), name }));
    const [membranes, water] = categories;
    // The words are awkward on purpose of variety: three languages in one concept, a right-to-left
    // script, an accent, a slash, two dots, a text of 243 characters and an entry that waits for
    // approval.
    const cmid = addGlossary(
      world,
      id,
      'Words about cells',
      [
        {
          concept: 'Osmosis',
          definition:
            '<p>Water moves through a membrane to the side with more salt, until both sides are <strong>equally strong</strong>.</p>',
          categoryids: [membranes.id, water.id],
          tags: ['membranes', 'water'],
          days: 2,
        },
        { concept: 'Active transport', author: 'lea', categoryids: [membranes.id], days: 9 },
        { concept: 'Éclair', definition: '<p>Not a cell.</p>', days: 5 },
        { concept: 'Endocytosis', author: 'lea' },
        {
          concept:
            '<span lang="en" class="multilang">Cell wall</span><span lang="de" class="multilang">Zellwand</span><span lang="ar" class="multilang">جدار الخلية</span>',
        },
        { concept: 'الأسموزية', definition: '<p>حركة الماء عبر الغشاء.</p>', author: 'ada' },
        { concept: 'AC/DC', definition: '<p>Two kinds of current.</p>' },
        { concept: '..', definition: '<p>The folder above.</p>' },
        { concept: `${'Very long word '.repeat(16)}end` },
        { concept: 'Turgor pressure', author: 'lea', approved: false },
      ],
      {
        description: '<p>The words of this course, explained by you. Two sentences are enough.</p>',
        assessed: 1,
        scale: 5,
        usedynalink: true,
        needsApproval: true,
        categories,
      },
    );
    // Relies on "Osmosis" being the first entry above. The comment and the link in the page both
    // point to its id, and a test expects exactly one comment there.
    const [{ id: osmosis }] = glossaryOf(world.getModule(cmid)! as PracticePlace).entries;
    addComment(world, { ...AREA, instanceid: cmid, itemid: osmosis }, 'lea', 'That is why potatoes get soft.', 1);
    world.addModule(id, 1, {
      modname: 'page',
      name: 'What a cell drinks',
      data: { content: `<p>Cells drink by <a href="/glossary/entry?id=${osmosis}">osmosis</a>.</p>` },
    });
    addGlossary(world, id, 'Nothing yet', []);
    // Large enough to need many requests: 20 downloads of 500 entries, or 200 pages of 50. Each
    // word is a hundredth of a day older than the one before, so "Word 1" is the newest.
    addGlossary(
      world,
      id,
      'Ten thousand words',
      Array.from({ length: 10000 }, (_, index) => ({ concept: `Word ${index + 1}`, days: index / 100 })),
    );
  },
});
