import { definePractice, enterModule } from '@site/practice';
import type { PracticeModule, PracticeWorld } from '@site/world';

import type {} from './server';

interface PageData {
  content: string;
  displaydescription?: boolean;
}

const FILES = 'mod_page/cells/content/';

export default definePractice({
  functions: {
    mod_page_get_page: ({ cmid }, context) => {
      const { world, site } = context;
      const { module, course } = enterModule(cmid, context);
      const { content, displaydescription } = (module.data ?? {}) as Partial<PageData>;

      return {
        page: {
          id: module.instance,
          cmid: module.id,
          course: course.id,
          name: module.name,
          intro: module.description ?? '',
          content: (content ?? `<p>This step is about <strong>${module.name}</strong>.</p>`)
            .replaceAll('@@FILES@@/', site.fileUrl(FILES))
            .replaceAll('@@SITE@@', site.url),
          timemodified: module.timemodified ?? world.now - 86400,
          displaydescription: !!displaydescription,
          displaytimemodified: true,
        },
      };
    },
  },

  setup(world) {
    const add = (section: number, name: string, data: PageData, more: Partial<PracticeModule> = {}): PracticeModule =>
      world.addModule(2, section, { modname: 'page', name, data, ...more });

    world.addFile(`${FILES}cell.svg`, CELL, 'image/svg+xml');
    world.addFile(`${FILES}pictures/membrane one.svg`, MEMBRANE, 'image/svg+xml');

    add(0, 'Before you start', { content: BEFORE }, { completion: 1 });
    const cell = add(
      1,
      'What is a cell?',
      { content: WHAT_IS_A_CELL, displaydescription: true },
      {
        completion: 2,
        description:
          '<p>The smallest thing that is alive. Read this before the first lesson; it takes ten minutes.</p>',
        files: [`${FILES}cell.svg`, `${FILES}pictures/membrane one.svg`],
      },
    );
    const drawing = add(1, 'Draw a cell from memory', { content: '' }, { completion: 1 });
    addLabel(world, 2, '<h3>This week</h3><p>Two short texts and one experiment in your kitchen.</p>');
    const doors = add(
      2,
      'How things get through a membrane',
      { content: '<p>Oxygen walks through. Glucose needs a door.</p>' },
      { completion: 2, needsMoreThanView: true },
    );
    world.setCompletion(world.getUser('mina')!.id, doors.id, 1, world.getUser('ada')!.id);
    add(2, 'Solutions for teachers', { content: '<p>42</p>' }, { visible: false });
    const energy = add(
      3,
      'How cells store energy',
      { content: '<p>In sugar, in fat, and for the next second in ATP.</p>' },
      {
        availabilityinfo: 'Not available unless: the activity <strong>What is a cell?</strong> is marked complete',
        completion: 1,
      },
    );
    add(3, 'كيف تخزن الخلايا الطاقة', {
      content: '<p dir="rtl" lang="ar">في السكر والدهون، وللثانية القادمة في ثلاثي فوسفات الأدينوسين.</p>',
    });
    add(
      3,
      'An errata sheet that only those find who have its link',
      { content: '<p>Page 7: read "mitochondrion".</p>' },
      { stealth: true },
    );
    drawing.data = {
      content: `<p>Close this page, take a sheet of paper, and begin with the membrane.</p>
<p>Then <a href="@@SITE@@/module?id=${cell.id}">compare it with the text</a>. It will help you with <a href="@@SITE@@/module?id=${energy.id}">week 3</a>.</p>`,
    };
    addSafetyCourse(world);
  },
});

function addLabel(world: PracticeWorld, section: number, description: string): void {
  world.addModule(2, section, { modname: 'label', name: 'This week', description });
}

/** A course that is one activity. */
function addSafetyCourse(world: PracticeWorld): void {
  world.courses.push({
    id: 7,
    shortname: 'SAFE',
    fullname: 'Safety in the laboratory',
    summary: '<p>Read this once before you enter room 12.</p>',
    categoryid: 3,
    format: 'singleactivity',
    startdate: world.now - 86400,
    enddate: 0,
    visible: true,
    participants: new Map([
      [world.getUser('mina')!.id, 'student'],
      [world.getUser('ada')!.id, 'teacher'],
    ]),
    sections: [{ id: 700, section: 0, name: 'General', summary: '', modules: [] }],
  });
  world.addModule(7, 0, {
    modname: 'page',
    name: 'Rules of the laboratory',
    data: { content: '<ol><li>Goggles on.</li><li>No food.</li><li>Know where the shower is.</li></ol>' },
  });
}

const BEFORE = `<p>Welcome! This course has three weeks. Each of them has something to read, something to do and something to talk about.</p>
<h3>What you need</h3>
<ul><li>About two hours a week</li><li>A notebook</li><li>An onion</li></ul>
<p>Everything can be read offline: download it at home, and learn on the train.</p>`;

const WHAT_IS_A_CELL = `<p>Every living thing is made of cells. Some are one cell, and you are about thirty trillion.</p>
<p><img src="@@FILES@@/cell.svg" alt="A cell with its nucleus and mitochondria" width="640" height="360"></p>
<h3>The wall that lets things in</h3>
<p>Around each cell lies a membrane, two molecules thick. It decides what comes in and what goes out.</p>
<p><img src="@@FILES@@/pictures/membrane%20one.svg" alt="A membrane with a channel" width="640" height="200"></p>
<table><tr><th>Part</th><th>What it does</th></tr><tr><td>Nucleus</td><td>Keeps the plans</td></tr><tr><td>Mitochondrion</td><td>Makes energy usable</td></tr></table>`;

const CELL = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 640 360"><rect width="640" height="360" rx="24" fill="#e3f1ee"/>
<ellipse cx="320" cy="180" rx="260" ry="140" fill="#a9d8cf" stroke="#0d6b5e" stroke-width="10"/><circle cx="280" cy="170" r="62" fill="#0d6b5e"/>
<circle cx="296" cy="160" r="20" fill="#63ccb8"/><g fill="#f4bf6a"><ellipse cx="430" cy="130" rx="44" ry="20" transform="rotate(-20 430 130)"/>
<ellipse cx="440" cy="230" rx="44" ry="20" transform="rotate(25 440 230)"/><ellipse cx="160" cy="240" rx="40" ry="18"/></g></svg>`;

const MEMBRANE = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 640 200"><rect width="640" height="200" rx="24" fill="#e0ebf9"/>
<g fill="#23599e">${Array.from({ length: 18 }, (_, index) => (index === 9 ? '' : `<circle cx="${30 + index * 34}" cy="70" r="13"/><circle cx="${30 + index * 34}" cy="130" r="13"/>`)).join('')}</g>
<rect x="322" y="50" width="28" height="100" rx="14" fill="#f08a6c"/></svg>`;
