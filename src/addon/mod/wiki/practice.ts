import { escapeMarkup } from '@providers/utils/html';
import { setTags } from '@core/tag/practice';
import {
  type PracticeContext,
  PracticeError,
  type PracticePlace,
  definePractice,
  enterInstance,
  enterModule,
  groupsOf,
  may,
  maySee,
} from '@site/practice';
import type { PracticeWorld } from '@site/world';

import { summaryOf } from '../../../core/user/practice';
import type { AddonModWikiPageContents, AddonModWikiPlace, AddonModWikiSubwikiInfo } from './server';

interface PracticePage {
  id: number;
  title: string;
  source: string;
  version: number;
  tags: string[];
  /** In seconds. Nobody else may write until then. */
  lock?: { userid: number; until: number };
}

interface PracticeSubwiki {
  id: number;
  groupid: number;
  userid: number;
  pages: PracticePage[];
}

interface PracticeWiki {
  firstpagetitle: string;
  /** Each user has pages of their own, which others may read at most. */
  individual: boolean;
  subwikis: PracticeSubwiki[];
}

interface Place {
  place: PracticePlace;
  subwiki: PracticeSubwiki;
}

/** In seconds. */
const LOCK_TIME = 90;

function wikiOf({ module }: PracticePlace): PracticeWiki {
  return module.data as PracticeWiki;
}

/** Those that there could be, for whoever may read them. */
function placesOf(place: PracticePlace, context: PracticeContext): Omit<AddonModWikiPlace, 'wikiid'>[] {
  const { individual } = wikiOf(place);
  const groups = place.module.groupmode ? groupsOf(place, context).map(({ id }) => id) : [0];
  if (!individual) {
    return groups.map((groupid) => ({ groupid, userid: 0 }));
  }
  const isTeacher = may('wiki:manage', place, context);

  return [...place.course.participants.keys()]
    .filter((userid) => userid === context.user.id || (isTeacher && maySee(userid, place, context)))
    .map((userid) => ({ groupid: 0, userid }));
}

function mayWrite(
  { groupid, userid }: Omit<AddonModWikiPlace, 'wikiid'>,
  place: PracticePlace,
  context: PracticeContext,
) {
  const isMember =
    !groupid || place.course.groups.some(({ id, members }) => id === groupid && members.has(context.user.id));

  return (
    may('wiki:edit', place, context) &&
    ((isMember && (!userid || userid === context.user.id)) || may('wiki:manage', place, context))
  );
}

function enterSubwiki({ wikiid, groupid, userid }: AddonModWikiPlace, context: PracticeContext): Place {
  const place = enterInstance('wiki', wikiid, context);
  if (!placesOf(place, context).some((other) => other.groupid === groupid && other.userid === userid)) {
    throw new PracticeError('nopermissions', 'These pages belong to others.');
  }
  const subwiki = wikiOf(place).subwikis.find((other) => other.groupid === groupid && other.userid === userid);

  return { place, subwiki: subwiki ?? { id: -1, groupid, userid, pages: [] } };
}

function enterPage(pageid: number, context: PracticeContext, writes = false): Place & { page: PracticePage } {
  for (const { id, instance, data } of context.world.getModules<PracticeWiki>('wiki')) {
    for (const { groupid, userid, pages } of (data as PracticeWiki).subwikis) {
      const page = pages.find((candidate) => candidate.id === Number(pageid));
      if (page) {
        enterModule(id, context);
        const found = enterSubwiki({ wikiid: instance, groupid, userid }, context);
        if (writes && !mayWrite(found.subwiki, found.place, context)) {
          throw new PracticeError('nopermissions', 'You may not change this page.');
        }

        return { ...found, page };
      }
    }
  }
  throw new PracticeError('pagegone', 'This page is no longer there.');
}

/** What stands below a heading, up to the next one, as places in the source. */
function findSection(source: string, section: string): [from: number, to: number] {
  const headings = [...source.matchAll(/<h2>(.*?)<\/h2>/g)];
  const index = headings.findIndex(([, text]) => text === section);
  if (index < 0) {
    throw new PracticeError('sectiongone', 'This section is no longer there.');
  }

  return [headings[index].index, headings[index + 1]?.index ?? source.length];
}

function sourceOf({ source }: PracticePage, section?: string): string {
  return section ? source.slice(...findSection(source, section)) : source;
}

function holderOf({ lock }: PracticePage, { world, user }: PracticeContext): string | undefined {
  const holder = lock && lock.until > world.time && lock.userid !== user.id ? world.getUser(lock.userid) : undefined;

  return holder && `${holder.firstname} ${holder.lastname}`;
}

function toContents({ place, subwiki, page }: Place & { page: PracticePage }, context: PracticeContext) {
  const { url } = context.site;
  const { groupid, userid, pages } = subwiki;
  const wikiid = place.module.instance;
  const caneditpage = mayWrite(subwiki, place, context);
  const address = (path: string, params: Record<string, number | string>): string =>
    `${url}/wiki/${path}?${new URLSearchParams(Object.entries(params).map(([name, value]) => [name, String(value)]))}`;
  // "[[Printers]]" leads to that page, or to where it can be written.
  const content = page.source
    .replace(/\[\[(.+?)\]\]/g, (_, title: string) => {
      const target = pages.find((other) => other.title === title);
      const href = target ? address('page', { id: target.id }) : address('create', { wikiid, groupid, userid, title });

      return `<a href="${href.replace(/&/g, '&amp;')}">${title}</a>`;
    })
    .replace(/<h2>(.*?)<\/h2>/g, (heading, section: string) =>
      caneditpage
        ? `<h2>${section} <a href="${address('edit', { id: page.id, section }).replace(/&/g, '&amp;')}">✎</a></h2>`
        : heading,
    );
  const describe = (reader: PracticeContext): object | undefined => {
    try {
      enterPage(page.id, reader);

      return { id: page.id, url: address('page', { id: page.id }), heading: page.title, details: [place.module.name] };
    } catch {
      return undefined;
    }
  };
  const record: AddonModWikiPageContents = {
    wikiid,
    groupid,
    userid,
    id: page.id,
    title: page.title,
    version: page.version,
    firstpage: pages[0] === page,
    content,
    caneditpage,
    lockedby: holderOf(page, context),
    tags: setTags(context.world, { component: 'mod_wiki', itemtype: 'wiki_pages', id: page.id, describe }, page.tags),
  };

  return record;
}

function addWiki(
  world: PracticeWorld,
  courseid: number,
  name: string,
  pages: Record<string, string>,
  { description, groupmode, individual = false, tags = [] }: Partial<WikiOptions> = {},
): void {
  const titles = Object.keys(pages);
  const course = world.getCourse(courseid)!;
  const toPages = (): PracticePage[] =>
    titles.map((title, index) => ({
      id: world.nextId(),
      title,
      source: pages[title],
      version: 1,
      tags: index ? [] : tags,
    }));
  const places = groupmode
    ? course.groups.map(({ id }) => ({ groupid: id, userid: 0 }))
    : [{ groupid: 0, userid: individual ? world.getUser('mina')!.id : 0 }];
  const data: PracticeWiki = {
    firstpagetitle: titles[0] ?? 'First page',
    individual,
    subwikis: titles.length ? places.map((place) => ({ ...place, id: world.nextId(), pages: toPages() })) : [],
  };
  world.addModule(courseid, 1, { modname: 'wiki', name, description, groupmode, data });
}

interface WikiOptions {
  description: string;
  groupmode: 0 | 1 | 2;
  individual: boolean;
  /** Of the first page. */
  tags: string[];
}

export default definePractice({
  rights: {
    'wiki:edit': ['student', 'assistant', 'teacher'],
    'wiki:manage': ['assistant', 'teacher'],
  },

  current: {
    mod_wiki_edit_page: ({ pageid, section }, context) => ({
      content: sourceOf(enterPage(pageid, context).page, section),
    }),
  },

  functions: {
    mod_wiki_get_wiki: ({ cmid }, context) => {
      const place = enterModule(cmid, context);
      const { instance: id, name } = place.module;
      const { firstpagetitle, subwikis } = wikiOf(place);
      const readable = placesOf(place, context).map(({ groupid, userid }): AddonModWikiSubwikiInfo => ({
        groupid,
        userid,
        id: subwikis.find((other) => other.groupid === groupid && other.userid === userid)?.id ?? -1,
        groupname: place.course.groups.find((group) => group.id === groupid)?.name,
        userfullname: userid ? summaryOf(context.world.getUser(userid)!, context).fullname : undefined,
        canedit: mayWrite({ groupid, userid }, place, context),
      }));
      const rank = ({ userid, canedit }: AddonModWikiSubwikiInfo): number =>
        userid === context.user.id ? 0 : canedit ? 1 : 2;

      return { id, name, firstpagetitle, subwikis: readable.sort((a, b) => rank(a) - rank(b)) };
    },

    mod_wiki_get_pages: (params, context) => ({
      pages: enterSubwiki(params, context).subwiki.pages.map(({ id, title, version }, index) => ({
        id,
        title,
        version,
        firstpage: !index,
      })),
    }),

    mod_wiki_get_page_contents: ({ pageid }, context) => ({ page: toContents(enterPage(pageid, context), context) }),

    mod_wiki_get_pages_contents: ({ pageids }, context) => ({
      pages: pageids.slice(0, 50).map((id) => toContents(enterPage(id, context), context)),
    }),

    mod_wiki_get_page_for_editing: ({ pageid, section, lockonly }, context) => {
      const { page } = enterPage(pageid, context, true);
      const holder = holderOf(page, context);
      if (holder && !lockonly) {
        throw new PracticeError('locked', `${holder} is editing this page. Please try again later.`, false);
      }
      if (!holder) {
        page.lock = { userid: context.user.id, until: context.world.time + LOCK_TIME };
      }
      const { title, version } = page;

      return { title, version, ...(!lockonly && { content: sourceOf(page, section) }) };
    },

    mod_wiki_new_page: ({ title, content, ...params }, context) => {
      const { place, subwiki } = enterSubwiki(params, context);
      if (!mayWrite(subwiki, place, context)) {
        throw new PracticeError('nopermissions', 'You may not write here.');
      }
      // Titles are markup from then on.
      const name = escapeMarkup(title.trim());
      if (!name || subwiki.pages.some((page) => page.title === name)) {
        const text = name ? 'There is a page with this name already.' : 'A page needs a name.';
        throw new PracticeError('titletaken', text, true, { fields: { title: text } });
      }
      if (subwiki.id < 0) {
        subwiki.id = context.world.nextId();
        wikiOf(place).subwikis.push(subwiki);
      }
      const page: PracticePage = { id: context.world.nextId(), title: name, source: content, version: 1, tags: [] };
      subwiki.pages.push(page);

      return { page: toContents({ place, subwiki, page }, context) };
    },

    mod_wiki_edit_page: ({ pageid, section, content }, context) => {
      const found = enterPage(pageid, context, true);
      const { page } = found;
      const holder = holderOf(page, context);
      if (holder) {
        throw new PracticeError('locked', `${holder} is editing this page. Please save again later.`, false);
      }
      const [from, to] = section ? findSection(page.source, section) : [0, page.source.length];
      const source = page.source.slice(0, from) + content + page.source.slice(to);
      if (source !== page.source) {
        Object.assign(page, { source, version: page.version + 1 });
      }
      page.lock = undefined;

      return { page: toContents(found, context) };
    },
  },

  content(world) {
    const { id } = world.addCourse({
      fullname: 'The school paper',
      groups: { Layout: ['mina', 'lea'], Photos: ['omar'] },
    });
    addWiki(
      world,
      id,
      'Handbook',
      {
        'From idea to print':
          '<p>Each issue takes three weeks. This page says who does what.</p><h2>Week 1: ideas</h2><ul><li>We meet on Monday at 14:00.</li><li>Names go into [[Who writes what]].</li></ul><h2>Week 2: texts</h2><table><tbody><tr><th>What</th><th>Who</th></tr><tr><td>Interview</td><td>Mina</td></tr></tbody></table><h2>Week 3: layout</h2><p>[[Printers we know]] helps with the rest.</p>',
        'Who writes what': '<p>Mina: the cook. Omar: the puzzle. Back to [[From idea to print]].</p>',
        'Éclairs for the team': '<p>Bring some.</p>',
        'من الفكرة إلى الطباعة': '<p>يستغرق كل عدد ثلاثة أسابيع.</p>',
      },
      { description: '<p>Whoever finds a mistake corrects it.</p>', tags: ['Layout', 'Dates'] },
    );
    addWiki(world, id, 'Each team by itself', { Plan: '<p>What we do next.</p>' }, { groupmode: 1 });
    addWiki(world, id, 'My own notes', { Ideas: '<p>Only I write here.</p>' }, { individual: true });
    addWiki(world, id, 'Nothing yet', {});
    const large = '<p onclick="alert(1)">A long story.</p><form><input></form><script>alert(1)</script>'.repeat(11000);
    addWiki(world, id, 'Two thousand pages', {
      'One megabyte': large,
      ...Object.fromEntries(Array.from({ length: 1999 }, (_, index) => [`Page ${index + 1}`, `<p>${index + 1}</p>`])),
    });
  },
});
