import { readFileSync } from 'node:fs';
import { join } from 'node:path';

import type { PracticeCourse, PracticeModule, PracticeWorld } from '@site/world';

import type { AddonModScormOrganization, AddonModScormRecord, AddonModScormSco } from '../server';

/** What the site knows of a package. */
export interface PracticeScorm {
  settings: Partial<AddonModScormRecord>;
  organizations: AddonModScormOrganization[];
  scoes: AddonModScormSco[];
  /** By the id of the user. */
  attempts: Map<number, PracticeScormAttempt[]>;
}

export interface PracticeScormAttempt {
  key: string;
  number: number;
  scoes: Record<number, { revision: number; device: string; tracks: Record<string, string> }>;
}

type Page = [title: string, text: string, choices?: string[]];

interface Lesson extends Partial<AddonModScormSco> {
  identifier: string;
  title: string;
  /** Of the first choice of a question everybody knows that it is right. */
  pages?: Page[];
}

const source = (name: string): string => readFileSync(join(import.meta.dirname, `${name}.txt`), 'utf8');

const STYLE = `body { max-width: 40rem; margin: 0 auto; padding: 1rem; color: #1c2b33; font: 1.1rem/1.6 Georgia, serif }
h1 { margin: 0 0 .5rem; font-size: 1.5rem; line-height: 1.25 }
svg { display: block; width: 100%; border-radius: 8px }
label { display: block; margin: .5rem 0; padding: .6rem 1rem; border: 1px solid #a8b4b2; border-radius: 6px }
footer { display: flex; align-items: center; gap: .75rem; margin-top: 1.5rem }
output { margin-inline-end: auto; color: #55656b; font-size: .9rem }
button { min-height: 44px; padding: 0 1.25rem; border: 1px solid #2a4b5c; border-radius: 6px; background: #2a4b5c; color: #fff; font: inherit }
button:disabled { opacity: .45 }
button:focus-visible, input:focus-visible { outline: 3px solid #d98e1c; outline-offset: 2px }`;

const DROP = `<svg viewBox="0 0 320 150" role="img" aria-label="A cell under the microscope"><rect width="320" height="150" fill="#12212b"/>
<circle cx="160" cy="75" r="70" fill="#eef6e4"/><path d="M112 78c6-34 52-44 78-22s8 58-24 58-58-10-54-36z" fill="#b9dba4" stroke="#5b9150" stroke-width="3"/>
<circle cx="146" cy="82" r="13" fill="#5b9150"/></svg>`;

const pageOf = (title: string, pages: Page[]): string => `<!doctype html><html lang="en"><meta charset="utf-8">
<meta name="viewport" content="width=device-width"><title>${title}</title><link rel="stylesheet" href="shared/style.css">
<main>${pages.map(sectionOf).join('')}</main><p role="alert"></p>
<footer><output></output><button>Back</button><button>Continue</button></footer>
<script src="shared/wrapper.js"></script><script src="shared/lesson.js"></script></html>`;

function sectionOf([title, text, choices = []]: Page, number: number): string {
  const inputs = choices.map(
    (choice, index) => `<label><input type="radio" name="q${number}"${index ? '' : ' data-right'}> ${choice}</label>`,
  );

  return `<section><h1>${title}</h1>${text}${inputs.join('')}</section>`;
}

/** A package with lessons, in the order in which they stand. Chapters have no pages. */
export function addScorm(
  world: PracticeWorld,
  course: PracticeCourse,
  name: string,
  lessons: Lesson[],
  settings: Partial<AddonModScormRecord> & { organizations?: AddonModScormOrganization[]; description?: string } = {},
  more: Record<string, string> = {},
): PracticeModule {
  const { organizations = [{ identifier: 'all', title: name }], description, ...rest } = settings;
  const folder = `mod_scorm/${world.nextId()}/content`;
  const files: Record<string, string> = {
    'shared/style.css': STYLE,
    'shared/wrapper.js': source('pipwerks-scorm-api-wrapper'),
    'shared/lesson.js': source('lesson.js'),
    ...Object.fromEntries(
      lessons
        .filter(({ pages }) => pages)
        .map(({ identifier, title, pages }) => [`${identifier}.html`, pageOf(title, pages!)]),
    ),
    ...more,
  };
  for (const [path, content] of Object.entries(files)) {
    const type = path.endsWith('.css') ? 'text/css' : path.endsWith('.js') ? 'text/javascript' : 'text/html';
    world.addFile(`${folder}/${path}`, content, `${type}; charset=utf-8`);
  }
  const data: PracticeScorm = {
    settings: rest,
    organizations,
    scoes: lessons.map(({ pages, ...lesson }) => ({
      id: world.nextId(),
      organization: 'all',
      level: 0,
      scormtype: pages ? 'sco' : '',
      launch: pages ? `${lesson.identifier}.html` : '',
      isvisible: true,
      ...lesson,
    })),
    attempts: new Map(),
  };

  return world.addModule(course.id, 1, {
    modname: 'scorm',
    name,
    description,
    data,
    files: Object.keys(files).map((path) => `${folder}/${path}`),
  });
}

/** Packages of every kind that a client has to know. */
export function addPackages(world: PracticeWorld): void {
  const course = world.addCourse({ fullname: 'Under the microscope' });
  addScorm(
    world,
    course,
    'Microscope course',
    [
      { identifier: 'first', title: 'Getting to know it' },
      {
        identifier: 'parts',
        title: 'The parts of a microscope',
        level: 1,
        pages: [
          ['The parts of a microscope', '<p>The stage carries what you look at. The lenses turn above it.</p>'],
          ['What do you touch first?', '', ['The large wheel', 'The lamp', 'The highest lens']],
        ],
      },
      {
        identifier: 'lenses',
        title: 'From the lowest to the highest lens',
        level: 1,
        pages: [
          ['Begin low', '<p>The lowest lens shows most of the slide.</p>'],
          ['Which lens comes first?', '', ['The lowest', 'The highest']],
        ],
      },
      { identifier: 'second', title: 'Working with it' },
      {
        identifier: 'drop',
        title: 'A drop of pond water',
        level: 1,
        pages: [
          [
            'A drop of pond water',
            `${DROP}<p>Begin with the lowest lens and look for something that moves. Keep it in the middle of the picture before you turn to the next lens.</p>`,
          ],
          ['What have you found?', '<p>It is green and has no legs.</p>', ['An alga', 'A water flea', 'An air bubble']],
          ['Clean up', '<p>Wash the slide and turn back to the lowest lens.</p>'],
        ],
      },
      {
        identifier: 'test',
        title: 'Test',
        prerequisites: 'first&drop',
        masteryscore: '80',
        pages: [
          ['What carries the slide?', '', ['The stage', 'The tube']],
          ['Where do you begin?', '', ['With the lowest lens', 'With the highest lens']],
        ],
      },
    ],
    {
      description:
        '<p>Four short lessons and a test. Have a slide and a cover glass ready, and twenty minutes of quiet.</p>',
      displayattemptstatus: 1,
      displaycoursestructure: true,
      maxattempt: 3,
      grademethod: 2,
    },
  );

  const short = (identifier: string, title: string, more: Partial<Lesson> = {}): Lesson => ({
    identifier,
    title,
    pages: [[title, `<p>${title} needs no more than a minute.</p>`]],
    ...more,
  });
  addScorm(
    world,
    course,
    'Slides, two ways',
    [
      short('dry', 'A dry slide', { organization: 'quick' }),
      short('wet', 'A wet slide', { organization: 'long' }),
      short('sheet', 'A sheet to print', {
        organization: 'long',
        scormtype: 'asset',
        launch: 'sheet.html',
        pages: undefined,
      }),
      short('dyed', 'A dyed slide', { organization: 'long', prerequisites: 'wet&sheet' }),
    ],
    {
      organizations: [
        { identifier: 'quick', title: 'The quick way' },
        { identifier: 'long', title: 'The long way' },
      ],
      displaycoursestructure: true,
      displayattemptstatus: 1,
      hidebrowse: true,
      auto: 1,
    },
    {
      'sheet.html': '<!doctype html><title>A sheet to print</title><h1>A sheet to print</h1><p>Cover, drop, glass.</p>',
    },
  );
  addScorm(world, course, 'Staining cells', [short('cells', 'Cells')], { version: '2004 4th Edition' });
  addScorm(world, course, 'Half a package', [{ identifier: 'rest', title: 'The rest' }]);

  const curious = addScorm(
    world,
    course,
    'A curious package',
    [
      { identifier: 'curious', title: 'What can it reach?', scormtype: 'sco', launch: 'curious.html' },
      short('other', 'The other lesson'),
    ],
    { displaycoursestructure: true, displayattemptstatus: 1 },
    { 'curious.html': '<!doctype html><title>Curious</title><pre>trying</pre><script src="curious.js"></script>' },
  );
  const { scoes } = curious.data as PracticeScorm;
  const path = curious.files![0].replace('shared/style.css', 'curious.js');
  world.addFile(path, `const OTHER = ${scoes[1].id};\n${source('hostile.js')}`, 'text/javascript; charset=utf-8', {
    cmid: curious.id,
  });
  curious.files!.push(path);
}
