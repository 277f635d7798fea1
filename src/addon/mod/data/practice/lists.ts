/*
 * Searches and sorts entries, and turns a stored entry into the record a reader gets. Callers
 * narrow the list with seesFrom first, because findEntries doesn't ask who is looking. Both search
 * forms compare texts through fold, so markup, accents and case don't matter there.
 */
import { countComments } from '@core/comments/practice';
import { setTags } from '@core/tag/practice';
import type { PracticeContext } from '@site/practice';

import { summaryOf } from '../../../../core/user/practice';
import type { AddonModDataCriterion, AddonModDataEntriesQuery, AddonModDataEntryRecord } from '../server';
import { AREA, type PracticeDataPlace, type PracticeEntry, dataOf, findEntry, mayManageEntry } from './databases';

export function toRecord(
  entry: PracticeEntry,
  place: PracticeDataPlace,
  context: PracticeContext,
): AddonModDataEntryRecord {
  const { world } = context;
  const { fullname = '', profileimageurl } = summaryOf(world.getUser(entry.userid)!, context);

  // What follows the stored entry replaces or completes it; the tags change from plain names to
  // what setTags returns.
  return {
    ...entry,
    databaseid: place.module.instance,
    fullname,
    userpictureurl: profileimageurl,
    canmanageentry: mayManageEntry(entry, place, context),
    tags: entry.tags.length ? tagsOf(entry, world) : [],
    commentscount: countComments(world, { ...AREA, instanceid: place.module.id, itemid: entry.id }),
  };
}

/** In the order that was asked for; without a query the newest first. */
export function findEntries(
  entries: PracticeEntry[],
  query: AddonModDataEntriesQuery | undefined,
  place: PracticeDataPlace,
  { world }: PracticeContext,
): PracticeEntry[] {
  const { search = '', advsearch = [], sort = '0', order = 'DESC' } = query ?? {};
  // Compares digits as numbers, so 9 comes before 10 although the keys are texts.
  const { compare } = new Intl.Collator('en', { numeric: true, sensitivity: 'base' });
  const wanted = fold(search);
  const keyOf = (entry: PracticeEntry): string => {
    const { firstname, lastname } = world.getUser(entry.userid)!;

    // Keys from 0 down stand for facts about the entry or its author; other numbers are field ids.
    // An entry without that field sorts as empty.
    return (
      {
        '0': String(entry.timecreated),
        '-1': firstname,
        '-2': lastname,
        '-3': String(Number(entry.approved)),
        '-4': String(entry.timemodified),
      }[sort] ??
      entry.contents[Number(sort)]?.content ??
      ''
    );
  };
  const direction = order === 'DESC' ? -1 : 1;

  // Filtering makes a new array, so sorting leaves the stored order alone. Equal keys fall back on
  // the id, which turns round with the direction too.
  return entries
    .filter(
      (entry) =>
        (!wanted || Object.values(entry.contents).some(({ content }) => fold(content).includes(wanted))) &&
        advsearch.every((criterion) => matches(entry, criterion, advsearch, place)),
    )
    .map((entry) => ({ entry, key: keyOf(entry) }))
    .sort((a, b) => direction * (compare(a.key, b.key) || a.entry.id - b.entry.id))
    .map(({ entry }) => entry);
}

function matches(
  { contents }: PracticeEntry,
  { name, value }: AddonModDataCriterion,
  all: AddonModDataCriterion[],
  place: PracticeDataPlace,
): boolean {
  // From f_12 comes the id 12 and no part. A name such as f_12_allreq has a part and lets each
  // entry pass, as it only tells how f_12 is to be read.
  const [, id, part] = /^f_(\d+)(.*)$/.exec(name) ?? [];
  const field = dataOf(place).fields.find((candidate) => candidate.id === Number(id));
  const { content = '', content1 = '', files = [] } = contents[Number(id)] ?? {};
  if (!field || part) {
    return true;
  }
  if (Array.isArray(value)) {
    const chosen = content.split('\n');
    const isChosen = (choice: string): boolean => chosen.includes(choice);

    // With Smooth and Lobed chosen, an entry needs both if allreq is set, otherwise one of them.
    return all.some((other) => other.name === `${name}_allreq` && other.value)
      ? value.every(isChosen)
      : value.some(isChosen);
  }
  // Compared as text, so 1.50 doesn't find 1.5.
  if (/^(date|menu|radiobutton|number)$/.test(field.type)) {
    return content === String(value);
  }
  const texts = [content, content1, ...files.map(({ filename = '' }) => filename)];

  return texts.some((text) => fold(text).includes(fold(String(value))));
}

function tagsOf({ id, tags, contents }: PracticeEntry, world: PracticeContext['world']) {
  // Asks again for each reader; findEntry throws when the entry is hidden or deleted, and the
  // reader then gets no description.
  const describe = (reader: PracticeContext): object | undefined => {
    try {
      const { place } = findEntry(id, reader);
      const heading = Object.values(contents)[0]?.content;

      return { id, url: `${reader.site.url}/data/entry?id=${id}`, heading, details: [place.module.name] };
    } catch {
      return undefined;
    }
  };

  return setTags(world, { component: 'mod_data', itemtype: 'data_records', id, describe }, tags);
}

/**
 * 'Élan' becomes 'elan': NFD parts the accent from its letter, and the next step drops it. A
 * search for mere tags ends up empty and finds everything.
 */
function fold(text: string): string {
  return text
    .replace(/<[^>]+>/g, '')
    .normalize('NFD')
    .replace(/\p{M}/gu, '')
    .toLowerCase();
}
