/*
 * Plays the part of a site's tag functions for practice, from lists held in memory for each world.
 * Features call `setTags` to tie their things to tags, and the three functions answer from the
 * same lists. What a user gets to see is decided when a question comes, by the `describe` of each
 * thing, and not when the tags are set. At the end, `addTagged` fills a world with a course,
 * users, pages and a session that carry tags.
 */
import { type PracticeContext, definePractice, mayOpen } from '@site/practice';
import type { PracticeWorld } from '@site/world';

import { summaryOf } from '../user/practice';
import type { CoreTagFeedRecord } from './feed-area';
import type { CoreTagCollectionRecord, CoreTagRecord } from './server';

/**
 * The collection is required here, since tags are looked up by name and collection together.
 */
type PracticeTag = Required<Pick<CoreTagRecord, 'id' | 'name' | 'rawname' | 'collectionid'>>;

/** Something that carries tags. */
export interface PracticeTagged {
  component: string;
  itemtype: string;
  id: number;
  /** What the user may know of it; nothing when that is nothing. */
  describe(context: PracticeContext): object | undefined;
}

interface Tags {
  collections: CoreTagCollectionRecord[];
  tags: PracticeTag[];
  /** Kinds of things get their numbers as they come. */
  areas: string[];
  /** The things, with the ids of their tags. */
  items: { item: PracticeTagged; tags: Set<number> }[];
}

const TOPICS = ['Colours', 'Games', 'Loops', 'Maps', 'Music', 'Recursion', 'Sorting', 'Strings', 'Text & typography'];

/**
 * Weakly keyed, so each world has its own tags and they can go when the world goes.
 */
const known = new WeakMap<PracticeWorld, Tags>();

/**
 * Makes the lists on first use. The object is the stored one and not a copy, so what `setTags`
 * changes in it is there for the next caller.
 */
function tagsOf(world: PracticeWorld): Tags {
  const found = known.get(world) ?? {
    collections: [
      { id: 1, name: 'Topics' },
      { id: 2, name: 'Interests & skills' },
    ],
    tags: [],
    areas: [],
    items: [],
  };
  known.set(world, found);

  return found;
}

/**
 * Gives something its tags, in place of those that it had. Tags are made when they are first used.
 *
 * @returns The tags as the thing's own record names them.
 */
export function setTags(
  world: PracticeWorld,
  item: PracticeTagged,
  names: string[],
  collectionid = 1,
): CoreTagRecord[] {
  const all = tagsOf(world);
  const tags = names.map((rawname) => {
    // Tags are compared in small letters and the first spelling stays: 'loops' after 'Loops' in
    // the same collection gives the tag whose `rawname` is 'Loops'.
    const name = rawname.toLowerCase();
    let tag = all.tags.find((candidate) => candidate.name === name && candidate.collectionid === collectionid);
    if (!tag) {
      tag = { id: world.nextId(), name, rawname, collectionid };
      all.tags.push(tag);
    }

    return tag;
  });
  const area = `${item.component}/${item.itemtype}`;
  // An area's number is its place in this list plus 1, so areas are only ever added at the end;
  // removing or sorting them would change the numbers. The key is split at the slash later, so
  // neither part may hold one.
  if (!all.areas.includes(area)) {
    all.areas.push(area);
  }
  // The former entry goes first, which makes the new names replace the old ones. With no names,
  // the thing ends up without an entry.
  all.items = all.items.filter(({ item: { id, itemtype } }) => id !== item.id || itemtype !== item.itemtype);
  if (tags.length) {
    all.items.push({ item, tags: new Set(tags.map(({ id }) => id)) });
  }

  return tags;
}

export default definePractice({
  functions: {
    core_tag_get_collections: (_, { world }) => ({ collections: tagsOf(world).collections }),

    core_tag_get_cloud: ({ collectionid, search, limit }, { site, world }) => {
      const { tags, items } = tagsOf(world);
      // Collection 0 lets every tag through. The sort by uses has to come before the cut below,
      // which keeps the most used ones.
      const found = tags
        .filter(
          (tag) => (!collectionid || tag.collectionid === collectionid) && tag.name.includes(search.toLowerCase()),
        )
        .map((tag) => ({ tag, uses: items.filter((item) => item.tags.has(tag.id)).length }))
        .sort((a, b) => b.uses - a.uses);
      // The scale comes from the tags that were found, so a search changes the sizes. When the top
      // one has 49 uses, a tag with 5 gets round(5 / 49 * 20) = 2. The 1 stands in when nothing
      // was found.
      const most = found[0]?.uses ?? 1;

      // The cut comes before the sort by name, or the limit would keep the first of the alphabet.
      // `totalcount` is taken without the limit.
      return {
        tags: found
          .slice(0, limit)
          .sort((a, b) => a.tag.name.localeCompare(b.tag.name))
          .map(({ tag, uses }) => ({
            name: tag.rawname,
            size: Math.round((uses / most) * 20),
            viewurl: `${site.url}/tag?collectionid=${tag.collectionid}&name=${encodeURIComponent(tag.rawname)}`,
          })),
        totalcount: found.length,
      };
    },

    core_tag_get_index_per_area: ({ tagid, tagname, collectionid, areaid, page, perpage }, context) => {
      const { tags, areas, items } = tagsOf(context.world);
      // An id wins over the name. By name alone, without a collection, the first tag made with
      // that name is taken.
      const wanted = tags.find(({ id, name, collectionid: collection }) =>
        tagid ? id === tagid : name === tagname.toLowerCase() && (!collectionid || collection === collectionid),
      );
      const tagged = wanted ? items.filter((item) => item.tags.has(wanted.id)) : [];

      return {
        areas: areas.flatMap((area, index) => {
          const [component, itemtype] = area.split('/');
          // Things that `describe` gives nothing for fall out here, before counting, so neither
          // the total nor the pages betray them.
          const found =
            areaid && areaid !== index + 1
              ? []
              : tagged
                  .filter(({ item }) => item.component === component && item.itemtype === itemtype)
                  .flatMap(({ item }) => item.describe(context) ?? []);

          // Page 1 of 45 things at 20 a page holds the 21st to the 40th, with a total of 45. A
          // page past the end still names the area, with no items; an area without anything
          // visible is left out.
          return found.length
            ? [
                {
                  id: index + 1,
                  component,
                  itemtype,
                  items: found.slice(page * perpage, (page + 1) * perpage),
                  total: found.length,
                },
              ]
            : [];
        }),
      };
    },
  },

  content: addTagged,
});

/** A course whose every part carries tags, with names that addresses have trouble with. */
function addTagged(world: PracticeWorld): void {
  const course = world.addCourse({
    fullname: 'Programming for the curious',
    summary: '<p>From the first line to a game of your own.</p>',
  });
  const category = world.categories.find(({ id }) => id === course.categoryid)!;
  setTags(
    world,
    {
      component: 'core',
      itemtype: 'course',
      id: course.id,
      describe: () => ({ id: course.id, fullname: course.fullname, categoryname: category.name }),
    },
    ['C#', 'R&D', '100 % R&D'],
  );
  for (const name of ['mina', 'ada', 'omar']) {
    const user = world.getUser(name)!;
    setTags(
      world,
      { component: 'core', itemtype: 'user', id: user.id, describe: (context) => summaryOf(user, context) },
      ['C#', 'تعلم'],
    );
  }
  // 45 entries make pages of 20, 20 and 5 at the app's page size. The remainder goes round the
  // nine topics, so chapter 1 gets 'Games', chapter 9 'Colours', and each topic five chapters.
  for (let chapter = 1; chapter <= 45; chapter++) {
    const module = world.addModule(course.id, 1, {
      modname: 'page',
      name: `Puzzle ${chapter}`,
      data: { content: '<p>What does this line do?</p>' },
    });
    setTags(
      world,
      {
        component: 'core',
        itemtype: 'course_modules',
        id: module.id,
        // Asked anew for each request, so a page that the user may not open is missing from the
        // index.
        describe: (context): CoreTagFeedRecord | undefined =>
          mayOpen(module.id, context)
            ? {
                id: module.id,
                url: `${context.site.url}/module?id=${module.id}`,
                heading: module.name,
                details: [course.fullname],
              }
            : undefined,
      },
      ['C#', TOPICS[chapter % TOPICS.length]],
    );
  }
  setTags(world, { component: 'mod_attendance', itemtype: 'session', id: 1, describe: () => ({ id: 1 }) }, ['R&D']);
}
