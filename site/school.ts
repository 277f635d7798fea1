import type { PracticeCourse, PracticeModule, PracticeUser, PracticeWorld } from './world';

const BIOLOGY = 2;
const FILES = 'mod_page/cells/content/';

/**
 * People and courses that the tests of the core find. Nobody else adds anything to these courses: a feature makes
 * courses of its own (`Practice.content`).
 */
export function addSchool(world: PracticeWorld): void {
  addPeople(world);
  addCourses(world);
  addCrowd(world, world.getCourse(BIOLOGY)!);
  addBiology(world);
}

function addPeople(world: PracticeWorld): void {
  const people: Omit<PracticeUser, 'id' | 'password' | 'email'>[] = [
    { username: 'mina', firstname: 'Mina', lastname: 'Sato', city: 'Osaka', country: 'JP' },
    { username: 'ada', firstname: 'Ada', lastname: 'Okafor', city: 'Lagos', country: 'NG' },
    { username: 'omar', firstname: 'عمر', lastname: 'الحداد', city: 'بيروت', country: 'LB' },
    { username: 'lea', firstname: 'Lea', lastname: 'Novák-Černohorská von Hohenzollern-Sigmaringen' },
    { username: 'jonas', firstname: 'Jonas', lastname: 'Lind' },
    { username: 'admin', firstname: 'Site', lastname: 'Administrator', isAdmin: true },
  ];

  people.forEach((person, index) => {
    const { username, firstname, lastname } = person;
    const picture = `user/icon/${username}.svg`;
    const initials = `${[...firstname][0]}${[...lastname][0]}`;
    const id = index + 2;
    world.users.push({ ...person, id, picture, password: 'practice', email: `${username}@example.org` });
    world.addFile(
      picture,
      `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 64 64"><rect width="64" height="64" fill="hsl(${id * 67} 45% 38%)"/>` +
        `<text x="32" y="41" fill="#fff" font-family="sans-serif" font-size="24" text-anchor="middle">${initials}</text></svg>`,
      'image/svg+xml',
      { isPublic: true },
    );
  });
}

function addCourses(world: PracticeWorld): void {
  world.categories.push(
    { id: 1, name: 'Sciences', parent: 0, description: '<p>Biology, chemistry and physics.</p>' },
    { id: 2, name: 'Humanities', parent: 0, description: '' },
    { id: 3, name: 'Biology', parent: 1, description: '<p>From cells to ecosystems.</p>' },
  );
  const common = { assistants: [], enddate: world.inDays(90) };

  world.addCourse({
    ...common,
    id: world.siteCourseId,
    shortname: 'site',
    fullname: world.siteName,
    categoryid: 0,
    format: 'site',
    sections: [''],
    students: [],
    teachers: [],
  });
  world.addCourse({
    ...common,
    id: BIOLOGY,
    shortname: 'BIO1',
    fullname: 'Cell biology',
    categoryid: 3,
    summary: '<p>How cells are built, how they store energy and how they talk to one another.</p>',
    sections: ['General', 'Week 1: what is a cell?', 'Week 2: membranes', 'Week 3: energy'],
  });
  world.addCourse({
    ...common,
    id: 3,
    shortname: 'HIS2',
    fullname: 'History of the Baltic',
    categoryid: 2,
    summary: '<p>Trade, war and song around one sea, from the Hanse to today.</p>',
    selfEnrolment: { key: 'amber' },
    sections: ['General', 'The Hanse', 'Songs and borders'],
    students: ['mina', 'lea'],
  });
  world.addCourse({
    ...common,
    id: 4,
    shortname: 'ARB1',
    fullname:
      '<span lang="en" class="multilang">Arabic for beginners</span><span lang="ar" class="multilang">العربية للمبتدئين</span>',
    categoryid: 2,
    summary: '<p dir="rtl">مرحبا بكم في الدورة.</p>',
    selfEnrolment: {},
    sections: ['General', 'الحروف'],
    students: ['omar'],
  });
  world.addCourse({
    ...common,
    id: 5,
    shortname: 'EMPTY',
    fullname: 'A course with a name that is much longer than anybody would expect a course to have, yet here it is',
    sections: ['General'],
    students: ['mina'],
  });
  world.addCourse({
    id: 7,
    shortname: 'SAFE',
    fullname: 'Safety in the laboratory',
    summary: '<p>Read this once before you enter room 12.</p>',
    categoryid: 3,
    format: 'singleactivity',
    startdate: world.inDays(-1),
    sections: ['General'],
    students: ['mina'],
    assistants: [],
  });
  world.addModule(7, 0, {
    modname: 'page',
    name: 'Rules of the laboratory',
    data: { content: '<ol><li>Goggles on.</li><li>No food.</li><li>Know where the shower is.</li></ol>' },
  });
}

/** Fills a course with so many people that no list of them fits on a screen. */
function addCrowd(world: PracticeWorld, course: PracticeCourse): void {
  for (let number = 1; number <= 1000; number++) {
    const username = `student${number}`;
    world.users.push({
      id: 10000 + number,
      username,
      password: 'practice',
      firstname: 'Student',
      lastname: String(number).padStart(4, '0'),
      email: `${username}@example.org`,
    });
    world.enrol(course, username, 'student');
  }

  const students = [...course.participants].filter(([, { role }]) => role === 'student').map(([id]) => id);
  course.groups = ['Morning group', 'Evening group', 'Projects & excursions'].map((name, index) => ({
    id: 21 + index,
    name,
    members: new Set(students.filter((id) => id % 3 === index)),
  }));
  course.groups[1].members.add(world.getUser('mina')!.id);
}

function addBiology(world: PracticeWorld): void {
  const add = (section: number, name: string, content: string, more: Partial<PracticeModule> = {}): PracticeModule =>
    world.addModule(BIOLOGY, section, { modname: 'page', name, data: { content }, ...more });

  world.addFile(`${FILES}cell.svg`, CELL, 'image/svg+xml');
  world.addFile(`${FILES}pictures/membrane one.svg`, MEMBRANE, 'image/svg+xml');

  add(0, 'Before you start', BEFORE, { completion: 1 });
  world.addModule(BIOLOGY, 0, {
    modname: 'attendance',
    name: 'Who is in class today?',
    description: '<p>Your teacher reads out the code at the beginning of the lesson.</p>',
  });
  const cell = add(1, 'What is a cell?', '', {
    data: { content: WHAT_IS_A_CELL, displaydescription: true },
    completion: 2,
    description: '<p>The smallest thing that is alive. Read this before the first lesson; it takes ten minutes.</p>',
    files: [`${FILES}cell.svg`, `${FILES}pictures/membrane one.svg`],
  });
  const drawing = add(1, 'Draw a cell from memory', '', { completion: 1 });
  world.addModule(BIOLOGY, 2, {
    modname: 'label',
    name: 'This week',
    description: '<h3>This week</h3><p>Two short texts and one experiment in your kitchen.</p>',
  });
  const doors = add(2, 'How things get through a membrane', '<p>Oxygen walks through. Glucose needs a door.</p>', {
    completion: 2,
    needsMoreThanView: true,
  });
  world.setCompletion(world.getUser('mina')!.id, doors.id, 1, world.getUser('ada')!.id);
  add(2, 'Solutions for teachers', '<p>42</p>', { visible: false });
  const energy = add(3, 'How cells store energy', '<p>In sugar, in fat, and for the next second in ATP.</p>', {
    availabilityinfo: 'Not available unless: the activity <strong>What is a cell?</strong> is marked complete',
    completion: 1,
  });
  add(
    3,
    'كيف تخزن الخلايا الطاقة',
    '<p dir="rtl" lang="ar">في السكر والدهون، وللثانية القادمة في ثلاثي فوسفات الأدينوسين.</p>',
  );
  add(3, 'An errata sheet that only those find who have its link', '<p>Page 7: read "mitochondrion".</p>', {
    stealth: true,
  });
  drawing.data = {
    content: `<p>Close this page, take a sheet of paper, and begin with the membrane.</p>
<p>Then <a href="@@SITE@@/module?id=${cell.id}">compare it with the text</a>. It will help you with <a href="@@SITE@@/module?id=${energy.id}">week 3</a>.</p>`,
  };
}

const BEFORE = `<p>Welcome! This course has three weeks. Each of them has something to read, something to do and something to talk about.</p>
<h3>What you need</h3>
<ul><li>About two hours a week</li><li>A notebook</li><li>An onion</li></ul>
<p>Everything can be read offline: download it at home, and learn on the train.</p>`;

const WHAT_IS_A_CELL = `<p>Every living thing is made of cells. Some are one cell, and you are about thirty trillion.</p>
<p><img src="@@SITE@@/pluginfile/mod_page/cells/content/cell.svg" alt="A cell with its nucleus and mitochondria" width="640" height="360"></p>
<h3>The wall that lets things in</h3>
<p>Around each cell lies a membrane, two molecules thick. It decides what comes in and what goes out.</p>
<p><img src="@@SITE@@/pluginfile/mod_page/cells/content/pictures/membrane%20one.svg" alt="A membrane with a channel" width="640" height="200"></p>
<table><tr><th>Part</th><th>What it does</th></tr><tr><td>Nucleus</td><td>Keeps the plans</td></tr><tr><td>Mitochondrion</td><td>Makes energy usable</td></tr></table>`;

const CELL = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 640 360"><rect width="640" height="360" rx="24" fill="#e3f1ee"/>
<ellipse cx="320" cy="180" rx="260" ry="140" fill="#a9d8cf" stroke="#0d6b5e" stroke-width="10"/><circle cx="280" cy="170" r="62" fill="#0d6b5e"/>
<circle cx="296" cy="160" r="20" fill="#63ccb8"/><g fill="#f4bf6a"><ellipse cx="430" cy="130" rx="44" ry="20" transform="rotate(-20 430 130)"/>
<ellipse cx="440" cy="230" rx="44" ry="20" transform="rotate(25 440 230)"/><ellipse cx="160" cy="240" rx="40" ry="18"/></g></svg>`;

const MEMBRANE = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 640 200"><rect width="640" height="200" rx="24" fill="#e0ebf9"/>
<g fill="#23599e">${Array.from({ length: 18 }, (_, index) => (index === 9 ? '' : `<circle cx="${30 + index * 34}" cy="70" r="13"/><circle cx="${30 + index * 34}" cy="130" r="13"/>`)).join('')}</g>
<rect x="322" y="50" width="28" height="100" rx="14" fill="#f08a6c"/></svg>`;
