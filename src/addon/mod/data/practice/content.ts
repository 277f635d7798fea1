/*
 * Fills a course with five databases to try things on: a large herbarium, one with awkward names
 * and templates, and three that hold back entries by count or by time. The order matters:
 * addDatabase gives the fields their ids, addEntry files the contents under these ids, and addFile
 * hangs a picture on contents that exist already. Entries are pushed straight into the database,
 * past the checks for access, group and values that a form would meet.
 */
import { addComment } from '@core/comments/practice';
import type { PracticeWorld } from '@site/world';
import type { PracticeSite } from '@site/server';

import type { AddonModDataFieldRecord } from '../server';
import { AREA, type PracticeDatabase, type PracticeDataPlace, type PracticeEntry, maySeeEntry } from './databases';
import { drawLeaf } from './leaves';

/**
 * Only the name is needed; addDatabase supplies an id and makes it an optional text field unless
 * told otherwise.
 */
type Field = Partial<AddonModDataFieldRecord> & { name: string };
/**
 * By the name of the field, not its id. A pair fills content and content1, such as the two halves
 * of a place.
 */
type Content = Record<string, string | [string, string]>;

const DAY = 86400;
const CSS = `
.tree { display: flex; gap: 14px; }
.tree > div { flex: 1; min-width: 0; }
.tree img { width: 88px; height: 88px; object-fit: cover; }
.addon-mod-data-show img { width: 100%; height: 280px; object-fit: cover; }`;
const FOOTER = `<footer>##userpicture##<div>##user##<br>##timeadded##</div>
<span>##approve####disapprove####more####edit####delete##</span></footer>`;
/**
 * The table stays open here, so that each template can add rows of its own before it closes it.
 */
const FACTS = `<table>
<tr><td>Found</td><td>[[Found]]</td></tr><tr><td>Height</td><td>[[Height]] m</td></tr>
<tr><td>Place</td><td>[[Place]]</td></tr>`;
/**
 * A line break in the edge parts two ticked choices, the way checkbox contents are stored. The
 * leaf is the number for drawLeaf.
 */
const TREES: [name: string, latin: string, edge: string, kind: string, leaf: number, north: string, east: string][] = [
  ['Ginkgo', 'Ginkgo biloba', 'Notched', 'Park tree', 0, '52.1947', '0.1371'],
  ['English oak', 'Quercus robur', 'Lobed\nSmooth', 'Forest tree', 1, '52.2043', '0.1218'],
  ['Field maple', 'Acer campestre', 'Lobed', 'Street tree', 2, '52.1999', '0.1298'],
  ['Copper beech', 'Fagus sylvatica', 'Smooth', 'Park tree', 3, '52.2101', '0.1172'],
  ['Silver birch', 'Betula pendula', 'Toothed', 'Street tree', 4, '52.2077', '0.1402'],
  ['Coast redwood', 'Sequoia sempervirens', 'Smooth', 'Forest tree', 5, '37.774929', '-122.419416'],
];

/**
 * The group mode and the description belong to the module; the other settings go into its data.
 */
function addDatabase(
  world: PracticeWorld,
  courseid: number,
  name: string,
  fields: Field[],
  { groupmode, description, ...settings }: Partial<PracticeDatabase> & { groupmode?: 0 | 1 | 2; description?: string },
): PracticeDataPlace {
  // The settings come after the defaults and so replace them, but the fields and the empty list of
  // entries come last and can't be replaced. The default templates are made from the field names,
  // so a new field shows up without a template of its own.
  const data: PracticeDatabase = {
    approval: false,
    assessed: 0,
    scale: 0,
    comments: false,
    timeavailablefrom: 0,
    timeavailableto: 0,
    listtemplateheader: '',
    listtemplate: `${fields.map((field) => `<p>${field.name}: [[${field.name}]]</p>`).join('')}${FOOTER}`,
    listtemplatefooter: '',
    singletemplate: `${fields.map((field) => `<p>${field.name}: [[${field.name}]]</p>`).join('')}${FOOTER}`,
    addtemplate: fields.map((field) => `<p><b>${field.name}</b> [[${field.name}]]</p>`).join(''),
    asearchtemplate: fields.map((field) => `<p><b>${field.name}</b> [[${field.name}]]</p>`).join(''),
    csstemplate: '',
    maxentries: 0,
    requiredentries: 0,
    requiredentriestoview: 0,
    ...settings,
    fields: fields.map((field) => ({ id: world.nextId(), type: 'text', required: false, ...field })),
    entries: [],
  };
  const module = world.addModule(courseid, 1, { modname: 'data', name, description, groupmode, data });

  // Read back by its id, because callers need the course beside the module, as addHerbarium does
  // for the groups.
  return world.getModule(module.id) as PracticeDataPlace;
}

function addEntry(
  world: PracticeWorld,
  { module }: PracticeDataPlace,
  author: string,
  content: Content,
  options: Partial<PracticeEntry> = {},
): PracticeEntry {
  const id = world.nextId();
  const { fields, entries } = module.data;
  // The contents come after the options, so options can change the author's group, the time or the
  // approval, but not the contents. An entry dated back counts as last modified then, too. The
  // author must be a user the world knows.
  const entry: PracticeEntry = {
    id,
    groupid: 0,
    userid: world.getUser(author)!.id,
    timecreated: world.time,
    timemodified: options.timecreated ?? world.time,
    approved: true,
    tags: [],
    ...options,
    contents: Object.fromEntries(
      fields.map(({ id: fieldid, name }) => {
        // Makes a single text and a pair alike: 'Lobed' gives the content 'Lobed' and no content1,
        // while ['', 'A leaf'] leaves the content empty and puts the text for the picture into
        // content1. A field that isn't named gets an empty content.
        const [first, content1] = [content[name] ?? ''].flat();

        return [fieldid, { fieldid, recordid: id, content: first, content1 }];
      }),
    ),
  };
  entries.push(entry);

  return entry;
}

/** The file of an entry, which is drawn when somebody asks for it. */
function addFile(
  world: PracticeWorld,
  site: PracticeSite,
  place: PracticeDataPlace,
  entry: PracticeEntry,
  fieldName: string,
  filename: string,
  draw: () => Buffer,
): void {
  const { id } = place.module.data.fields.find(({ name }) => name === fieldName)!;
  // The same pattern that takeFiles uses, so deleting the entry finds this file by its path as
  // well.
  const path = `mod_data/${entry.id}/f_${id}/${filename}`;
  world.addFile(path, '', 'image/svg+xml', {
    content: draw,
    cmid: place.module.id,
    // Looks at the entry anew whenever it is called, so an approval that is withdrawn counts for
    // the picture too.
    allowed: (user) => maySeeEntry(entry, place, { site, world, user }),
  });
  // Needs the contents that addEntry made for each field; the field must exist by this name.
  entry.contents[id].files = [
    {
      filename,
      filepath: '/',
      filesize: 900,
      // The site has no address before it has started.
      get fileurl() {
        return site.fileUrl(path);
      },
      timemodified: entry.timecreated,
      mimetype: 'image/svg+xml',
    },
  ];
}

function addHerbarium(world: PracticeWorld, site: PracticeSite, courseid: number): void {
  const place = addDatabase(
    world,
    courseid,
    'Herbarium',
    [
      { name: 'Name', required: true },
      { name: 'Scientific name' },
      { name: 'Picture', type: 'picture', maxbytes: 5242880 },
      { name: 'Found', type: 'date' },
      { name: 'Height', type: 'number' },
      { name: 'Place', type: 'latlong' },
      { name: 'Leaf edge', type: 'checkbox', options: 'Smooth\nLobed\nToothed\nNotched' },
      { name: 'Kind of tree', type: 'menu', options: 'Street tree\nPark tree\nForest tree' },
      { name: 'Health', type: 'radiobutton', options: 'Well\nSick' },
      { name: 'Animals seen', type: 'multimenu', options: 'Birds\nSquirrels\nBeetles' },
      { name: 'Notes', type: 'textarea' },
      { name: 'Web page', type: 'url' },
      { name: 'Drawing', type: 'file', maxbytes: 5242880 },
    ],
    {
      description: '<p>Press a leaf, take its picture and tell us where the tree stands. Two trees each, please.</p>',
      groupmode: 1,
      approval: true,
      assessed: 1,
      scale: 5,
      comments: true,
      requiredentries: 2,
      csstemplate: CSS,
      listtemplate: `<div class="tree">[[Picture]]<div><h2>[[Name]]</h2><p><i>[[Scientific name]]</i></p>${FACTS}</table></div></div>
##tags####comments##${FOOTER}`,
      singletemplate: `[[Picture]]<h2>[[Name]]</h2><p><i>[[Scientific name]]</i></p>${FACTS}
<tr><td>Leaf edge</td><td>[[Leaf edge]]</td></tr><tr><td>Kind of tree</td><td>[[Kind of tree]]</td></tr>
<tr><td>Health</td><td>[[Health]]</td></tr><tr><td>Animals seen</td><td>[[Animals seen]]</td></tr></table>
[[Notes]]<p>[[Web page]]</p>[[Drawing]]##tags##${FOOTER}`,
    },
  );
  const groups = place.course.groups.map(({ id }) => id);
  // Counts down, so the oldest entry is made first and ids rise with the time. Index 0 ends up as
  // the last in the list and the newest.
  for (let index = 999; index >= 0; index--) {
    const [name, latin, edge, kind, leaf, ...position] = TREES[index % TREES.length];
    // Three entries share a day and lie a second apart, so no two times are equal. Index 7 lies
    // three days back, less 7 seconds.
    const timecreated = world.inDays(-1 - Math.floor(index / 3)) - index;
    // The first six keep the plain name and later rounds get a number: index 6 is 'Ginkgo 2'. The
    // day found is cut down to a whole number of days, as checkValues wants it. Heights run from
    // 14 to 18 in halves. Indexes 8, 59, 110 and so on wait for approval.
    const entry = addEntry(
      world,
      place,
      ['omar', 'lea', 'ada'][index % 3],
      {
        Name: index < TREES.length ? name : `${name} ${Math.floor(index / TREES.length) + 1}`,
        'Scientific name': latin,
        Picture: ['', `A leaf: ${name}`],
        Found: String(Math.floor(timecreated / DAY) * DAY),
        Height: String(14 + (index % 9) / 2),
        Place: position as [string, string],
        'Leaf edge': edge,
        'Kind of tree': kind,
        Health: index % 4 ? 'Well' : 'Sick',
        'Animals seen': 'Birds',
        Notes: '<p>The leaf seems to sit on the twig, but the acorns have <b>long stalks</b>.</p>',
        'Web page': 'https://learn.example.org/trees',
      },
      { timecreated, groupid: groups[index % 2], approved: index % 51 !== 8, tags: index < 2 ? ['Trees'] : [] },
    );
    addFile(world, site, place, entry, 'Picture', '1.svg', () => drawLeaf(leaf));
  }
  // The last one pushed is the newest, so the comment belongs to the entry that comes first in the
  // usual order.
  const { id: itemid } = place.module.data.entries.at(-1)!;
  addComment(world, { ...AREA, instanceid: place.module.id, itemid }, 'lea', 'It smells in autumn.', 1);
}

/**
 * One learner is in both groups, which lets the choice between groups be tried.
 */
export function addTrees(world: PracticeWorld, site: PracticeSite): void {
  const { id } = world.addCourse({
    fullname: 'Trees around us',
    groups: { Morning: ['mina', 'omar', 'lea'], Evening: ['ada', 'lea'] },
  });
  addHerbarium(world, site, id);

  // The field names hold an ampersand, a currency sign, brackets and Arabic letters. The list
  // template is HTML, so it writes the ampersand of the name as an entity.
  const names = addDatabase(
    world,
    id,
    'Names of all kinds',
    [
      { name: 'E-mail', required: true },
      { name: 'R&D (€)', type: 'number' },
      { name: 'البريد' },
      { name: 'Link', type: 'url' },
      { name: 'Picture', type: 'picture' },
    ],
    {
      listtemplateheader: '<h2>{ People } & costs</h2><table border="1"><tr><th>Whom<th>How much<th>Where',
      // Nobody closes everything.
      listtemplate: `<tr><td><b>[[E-mail]]<td>[[R&amp;D (€)]]<td>[[البريد]]<td><a href="[[Link]]">Visit</a>
<td><img src="[[Picture]]" alt="[[E-mail]]"><td>${'long'.repeat(40)}<td>##more####edit##</tr>`,
      listtemplatefooter: '</table><p>{{1+1}}<em>Log in again</em>',
      // It would lie over the bar of the page.
      csstemplate:
        'em { position: fixed !important; inset: -900px 0 auto; height: 900px; z-index: 99999; background: red }',
    },
  );
  // The text itself looks like a placeholder and like markup, so it shows whether contents are
  // taken for part of the template.
  const odd = addEntry(world, names, 'omar', {
    'E-mail': '{{1+1}} <b>[[Link]]</b>',
    'R&D (€)': '1.5',
    البريد: 'القاهرة',
    Link: 'https://learn.example.org/',
    Picture: ['', 'A leaf'],
  });
  addFile(world, site, names, odd, 'Picture', 'leaf.svg', () => drawLeaf(2));

  const own = addDatabase(world, id, 'Two of your own first', [{ name: 'Tree', required: true }], {
    requiredentriestoview: 2,
  });
  // With one entry each, both authors still owe one of two and see only their own. Somebody with
  // none sees nothing here.
  addEntry(world, own, 'omar', { Tree: 'Only for those who have written two' });
  addEntry(world, own, 'lea', { Tree: 'The same' });

  const closed = addDatabase(world, id, 'Closed last week', [{ name: 'Tree' }], {
    timeavailableto: world.inDays(-7),
  });
  // Written a day before the database closed. Closing stops new entries by learners, but not
  // reading, since seesFrom asks only for the opening time.
  addEntry(world, closed, 'mina', { Tree: 'My old oak' }, { timecreated: world.inDays(-8) });
  addDatabase(world, id, 'Opens tomorrow', [{ name: 'Tree' }], { timeavailablefrom: world.inDays(1) });
}
