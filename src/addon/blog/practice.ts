/*
 * Plays the part of a site's blog: keeps entries in memory, answers requests for them and decides
 * who may comment. Lists, comments and tags all rely on mayRead for who sees an entry, so a change
 * there changes all three. New entries go through addEntry, in the content here as well as in
 * tests, because it also makes them known to the site's tags.
 */
import { addComment, allowComments } from '@core/comments/practice';
import type { CoreCommentsArea } from '@core/comments/server';
import type { CoreTagFeedRecord } from '@core/tag/feed-area';
import { setTags } from '@core/tag/practice';
import { summaryOf } from '@core/user/practice';
import { PracticeError, type PracticeContext, definePractice, enterCourse, may, mayOpen } from '@site/practice';
import type { PracticeWorld } from '@site/world';

import type { AddonBlogServerEntry } from './server';

interface PracticeEntry extends Omit<AddonBlogServerEntry, 'attachmentfiles'> {
  cmid?: number;
  /** Paths below the site's files. */
  attachments?: string[];
}

/**
 * Keyed by the world, so that sites running side by side don't share entries and a world that is
 * dropped takes its entries along.
 */
const blogs = new WeakMap<PracticeWorld, PracticeEntry[]>();

/**
 * Gives the stored array itself and not a copy, which is what makes the push in addEntry last.
 */
function entriesOf(world: PracticeWorld): PracticeEntry[] {
  const entries = blogs.get(world) ?? [];
  blogs.set(world, entries);

  return entries;
}

/** Drafts are their author's own, and what belongs to a course is for those who may be in it. */
function mayRead({ userid, courseid, publishstate }: PracticeEntry, context: PracticeContext): boolean {
  // Comes first, so that authors keep their drafts, and their entries in courses that they can't
  // enter.
  if (userid === context.user.id) {
    return true;
  }
  try {
    // A throw from enterCourse only means no here; one closed course mustn't make the whole list
    // fail.
    return publishstate !== 'draft' && (!courseid || !!enterCourse(courseid, context));
  } catch {
    return false;
  }
}

/** Who reads an entry may comment on it. */
function enterComments({ itemid }: CoreCommentsArea, context: PracticeContext) {
  const entry = entriesOf(context.world).find(({ id }) => id === itemid);
  // A missing and a hidden entry give the same error, so the answer doesn't reveal that a draft
  // exists.
  if (!entry || !mayRead(entry, context)) {
    throw new PracticeError('entrygone', 'This blog entry is no longer there.');
  }

  const course = context.world.getCourse(entry.courseid ?? 0);
  // The right is asked for in the entry's own course, so teaching another one doesn't help.
  const isTeacher = !!course && may('blog:moderate', { course }, context);

  return { post: true, moderate: entry.userid === context.user.id || isTeacher || !!context.user.isAdmin };
}

export default definePractice({
  rights: { 'blog:moderate': ['teacher'] },

  functions: {
    core_blog_get_entries: ({ userid, courseid, cmid, entryid, groupid, tagid, from, count }, context) => {
      const { site, world } = context;
      // An unknown group leaves this undefined, and then no entry passes the filter.
      const group = world.courses.flatMap(({ groups }) => groups).find(({ id }) => id === groupid);
      // A condition that is missing or 0 lets everything through; those given must all hold.
      // mayRead belongs in here, since total is counted from the result and would otherwise
      // include hidden entries. Filtering makes a new array, so sorting leaves the stored one
      // alone, and the id settles ties to keep pages from overlapping.
      const found = entriesOf(world)
        .filter(
          (entry) =>
            (!userid || entry.userid === userid) &&
            (!courseid || entry.courseid === courseid) &&
            (!cmid || (entry.cmid === cmid && mayOpen(cmid, context))) &&
            (!entryid || entry.id === entryid) &&
            (!groupid || !!group?.members.has(entry.userid)) &&
            (!tagid || !!entry.tags?.some(({ id }) => id === tagid)) &&
            mayRead(entry, context),
        )
        .sort((a, b) => b.created - a.created || b.id - a.id);

      // From 10 with count 10 gives positions 10 to 19, and beyond the end an empty list. Stored
      // paths are answered as files, blog/onions.csv under the name onions.csv; each must have
      // been added to the world, or this throws.
      return {
        entries: found.slice(from, from + count).map(({ attachments = [], ...entry }) => ({
          ...entry,
          attachmentfiles: attachments.map((path) => ({
            filename: path.split('/').pop()!,
            fileurl: site.fileUrl(path),
            filesize: (world.files.get(path)!.content as Buffer).length,
            mimetype: world.files.get(path)!.mimetype,
            timemodified: entry.created,
          })),
        })),
        total: found.length,
      };
    },
  },

  setup: () => allowComments('blog', 'format_blog', enterComments),
  content: addBlog,
});

/** @returns The entry, which the site's tags know of. */
export function addEntry(
  world: PracticeWorld,
  username: string,
  { tagNames = [], ...given }: Partial<PracticeEntry> & { tagNames?: string[] },
): PracticeEntry {
  const id = world.nextId();
  const user = world.getUser(username)!;
  const created = given.created ?? world.time;
  // What is given overrides the defaults, as it is spread last. lastmodified follows created
  // unless it is given itself.
  const entry: PracticeEntry = {
    id,
    userid: user.id,
    subject: '',
    summary: '',
    publishstate: 'site',
    created,
    lastmodified: created,
    uniquehash: '',
    ...given,
  };
  // Called later with the context of whoever looks, so it judges the entry as it is then and gives
  // undefined to those who may not read it.
  const describe = (context: PracticeContext): CoreTagFeedRecord | undefined => {
    const { fullname, profileimageurl } = summaryOf(user, context);

    return mayRead(entry, context)
      ? {
          id,
          url: `${context.site.url}/blog?entryid=${id}`,
          userpictureurl: profileimageurl,
          heading: entry.subject,
          details: [fullname],
        }
      : undefined;
  };
  // The result is what the filter by tagid searches.
  entry.tags = setTags(world, { component: 'core', itemtype: 'post', id, describe }, tagNames);
  entriesOf(world).push(entry);

  return entry;
}

/** Two thousand entries, and a few that are worth reading. */
function addBlog(world: PracticeWorld): void {
  const course = world.addCourse({ fullname: 'Writing about science' });
  const module = world.addModule(course.id, 1, {
    modname: 'page',
    name: 'What makes a good question?',
    data: { content: '<p>One that you can answer with an onion.</p>' },
  });
  // One a day, from 2099 to 100 days ago, all older than the entries below, which therefore head
  // the list. The remainder picks the author: 1 gives lea, 2 omar and 3 jonas.
  for (let number = 1; number <= 2000; number++) {
    addEntry(world, ['jonas', 'lea', 'omar'][number % 3], {
      subject: `Observation ${number}`,
      summary: '<p>Clouds, 14 °C, and the first swallows.</p>',
      created: world.inDays(-2100 + number),
    });
  }

  world.addFile('blog/onions.csv', 'layer,cells\n1,212\n2,198\n', 'text/csv');
  const onion = addEntry(world, 'lea', {
    subject: 'What an onion taught me',
    summary: `<p>Peel it, colour it with iodine, look. Each cell is a <strong>room with a lamp in it</strong>.</p>
<p>Then I counted them, which took the whole evening.</p>`,
    courseid: course.id,
    cmid: module.id,
    created: world.inDays(-2),
    lastmodified: world.inDays(-1),
    attachments: ['blog/onions.csv'],
    tagNames: ['Microscopes', 'R&D'],
  });
  // Text from right to left, and a tag with spaces, a percent sign and an ampersand, try what
  // plain names wouldn't show.
  addEntry(world, 'omar', {
    subject: 'لماذا السماء زرقاء؟',
    summary: '<p dir="rtl">لأن الضوء الأزرق يتشتت أكثر من غيره.</p>',
    publishstate: 'public',
    created: world.inDays(-3),
    uniquehash: 'https://example.org/omar/sky',
    tagNames: ['100 % R&D'],
  });
  // A draft in a course: Mina finds it as its author, and not even a teacher of the course does.
  addEntry(world, 'mina', {
    subject: 'Things that I want to ask the astronomer',
    summary: '<p>How does one sleep in the daytime?</p>',
    publishstate: 'draft',
    courseid: course.id,
    created: world.inDays(-1),
    tagNames: ['C#'],
  });

  const area = {
    contextlevel: 'user',
    instanceid: onion.userid,
    component: 'blog',
    itemid: onion.id,
    area: 'format_blog',
  };
  // With the three below this makes the 250 comments that the tests in the app expect. The last
  // argument falls from 1.998 to 1.506 and so stays above the 1, 0.5 and 0.1 that follow.
  for (let number = 1; number <= 247; number++) {
    addComment(world, area, ['jonas', 'omar'][number % 2], `I found ${number * 7} cells.`, 2 - number / 500);
  }
  addComment(world, area, 'ada', 'Well observed! What does List<Cell> look like?\nAnd how did you count?', 1);
  addComment(world, area, 'mina', 'I cried. Is that normal?', 0.5);
  addComment(world, area, 'omar', 'البصل لا يبكي على أحد.', 0.1);
}
