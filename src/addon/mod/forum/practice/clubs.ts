import type { PracticeCourse, PracticeModule, PracticeWorld } from '@site/world';

import { type PracticeDiscussion, type PracticeForum, addDiscussion, addPost, tagPost } from './forums';

const HOUR = 1 / 24;

/** Forums of every kind, and one that is a whole course. */
export function addClubs(world: PracticeWorld): void {
  const course = world.addCourse({
    fullname: 'Kitchen chemistry',
    summary: '<p>What happens in pots and jars.</p>',
    groups: { Salt: ['mina', 'lea'], Sugar: ['omar', 'mina'], Acid: ['lea'] },
  });
  addQuestions(course, world);
  addGroups(course, world);
  addClosed(course, world);
  addRiddles(course, world);
  addLong(course, world);

  const whole = world.addCourse({ fullname: 'Reading circle', format: 'singleactivity' });
  const circle = addForum(whole, world, 'Reading circle', '<p>One book each month.</p>');
  write(circle, world, 'ada', 'The book for January', '<p>We read “The Summer Book”.</p>', -2);
}

function addForum(
  course: PracticeCourse,
  world: PracticeWorld,
  name: string,
  description = '',
  data: Partial<PracticeForum> = {},
  more: Partial<PracticeModule> = {},
): PracticeForum {
  const forum: PracticeForum = { ...data, discussions: [] };
  world.addModule(course.id, 1, { modname: 'forum', name, description, data: forum, ...more });

  return forum;
}

function write(
  forum: PracticeForum,
  world: PracticeWorld,
  username: string,
  subject: string,
  message: string,
  days: number,
  options: Partial<PracticeDiscussion> = {},
): PracticeDiscussion {
  const first = { parent: 0, user: world.getUser(username)!.id, subject, message, created: world.inDays(days) };

  return addDiscussion(forum, first, world, options);
}

function answer(
  discussion: PracticeDiscussion,
  world: PracticeWorld,
  username: string,
  message: string,
  days: number,
  parent = discussion.posts[0].id,
  isPrivate = false,
): number {
  const { subject } = discussion.posts[0];
  const user = world.getUser(username)!.id;

  return addPost(
    discussion,
    { parent, user, subject: `Re: ${subject}`, message, created: world.inDays(days), isPrivate },
    world,
  ).id;
}

function addQuestions(course: PracticeCourse, world: PracticeWorld): void {
  const forum = addForum(
    course,
    world,
    'Questions about week 3',
    '<p>Ask here what the others may want to know too.</p>',
    {
      maxattachments: 2,
      maxbytes: 100000,
      assessed: 1,
      scale: -2,
      filter: { osmosis: '<a href="https://example.org/words/osmosis">osmosis</a>' },
    },
  );

  const exam = write(forum, world, 'omar', 'Is fermentation on the exam?', '<p>And if so, how much of it?</p>', -2);
  answer(exam, world, 'ada', '<p>A little. Know what yeast needs.</p>', -1.9);

  const salt = write(
    forum,
    world,
    'mina',
    'Why does salt draw water out?',
    '<p>In the potato experiment the piece in salt water got soft. Is that only osmosis, or does the salt also enter the cells?</p>',
    -5 * HOUR,
  );
  tagPost(salt.posts[0], ['Osmosis', 'Salt & water'], world);
  salt.starredBy.add(world.getUser('mina')!.id);
  const ada = answer(
    salt,
    world,
    'ada',
    '<p>Mostly osmosis. What would happen with sugar in place of salt?</p>',
    -4 * HOUR,
  );
  answer(salt, world, 'omar', '<p>We tried it. It got soft too, only slower.</p>', -3 * HOUR, ada);
  answer(salt, world, 'lea', '<p>In distilled water ours went as hard as a stone.</p>', -2 * HOUR);
  answer(salt, world, 'ada', '<p>Your drawing of the cell was the best one.</p>', -1 * HOUR, salt.posts[0].id, true);
  salt.posts.slice(0, 2).forEach(({ readBy }) => readBy.add(world.getUser('mina')!.id));

  write(forum, world, 'ada', 'Pictures from Tuesday', '<p>Everybody may use them in the report.</p>', -8, {
    pinned: true,
  });
  const locked = write(forum, world, 'lea', 'Who has my apron?', '<p>Blue, with a fish.</p>', -6, { locked: true });
  answer(locked, world, 'omar', '<p>It hung in the hall.</p>', -5.9);

  const arabic = write(
    forum,
    world,
    'omar',
    'لماذا يطفو الجليد؟',
    '<p>الماء السائل أكثر كثافة من الجليد. لكن لماذا؟ (H₂O)</p>',
    -9,
  );
  answer(arabic, world, 'ada', '<p>بسبب الروابط الهيدروجينية.</p>', -8.9);
  write(
    forum,
    world,
    'lea',
    'Fish &amp; chips &lt;b&gt;hot&lt;/b&gt;<img src="x" onerror="document.title=1">',
    `<script>document.title = 'script'</script><img src="x" onerror="document.title = 'image'"><style>* { display: none }</style>` +
      `<p>Oil is hotter than water can be.</p><p>${'Donaudampfschifffahrt'.repeat(20)}</p>`,
    -10,
  );
  for (let number = 1; number <= 25; number++) {
    write(forum, world, 'lea', `Experiment ${number}`, `<p>Notes on experiment ${number}.</p>`, -10 - number);
  }
}

function addGroups(course: PracticeCourse, world: PracticeWorld): void {
  const forum = addForum(course, world, 'Plans of the groups', '', {}, { groupmode: 1 });
  const [salt, sugar] = course.groups;
  write(forum, world, 'ada', 'What everybody brings', '<p>An apron and a jar.</p>', -4, { group: -1 });
  write(forum, world, 'lea', 'Salt: Saturday at ten', '<p>At the side door.</p>', -3, { group: salt.id });
  write(forum, world, 'omar', 'Sugar: who buys lemons?', '<p>Twelve of them.</p>', -2, { group: sugar.id });
}

function addClosed(course: PracticeCourse, world: PracticeWorld): void {
  const forum = addForum(course, world, 'Ideas for the report', '', {
    duedate: world.inDays(-3),
    cutoffdate: world.inDays(-1),
    maxattachments: 0,
  });
  write(forum, world, 'mina', 'Pickles through the ages', '<p>From the Hanse to today.</p>', -4);
}

/** Answers show to those who have given one, and the next riddle comes tomorrow. */
function addRiddles(course: PracticeCourse, world: PracticeWorld): void {
  const forum = addForum(course, world, 'Riddles', '<p>You see the others’ answers after your own.</p>', {
    type: 'qanda',
  });
  const milk = write(forum, world, 'ada', 'Why does milk boil over?', '<p>And why not water?</p>', -2);
  answer(milk, world, 'omar', '<p>It has a skin.</p>', -1);
  write(forum, world, 'ada', 'What makes bread rise?', '<p>Two answers are right.</p>', -1, {
    timestart: world.inDays(1),
    timeend: world.inDays(8),
  });
}

/** One discussion that goes deep, and one that is long. */
function addLong(course: PracticeCourse, world: PracticeWorld): void {
  const forum = addForum(course, world, 'Without end', '<p>For everything that takes longer.</p>');
  const people = ['omar', 'lea', 'mina', 'ada'];
  const deep = write(forum, world, 'mina', 'Words that end with the next one’s first letter', '<p>Salt</p>', -3);
  for (let level = 0, parent = deep.posts[0].id; level < 40; level++) {
    parent = answer(deep, world, people[level % 4], `<p>Word number ${level + 2}</p>`, -3 + level * HOUR, parent);
  }
  const long = write(forum, world, 'ada', 'Count the bubbles', '<p>One post for each bubble.</p>', -20);
  for (let number = 1; number <= 2000; number++) {
    const parent = long.posts[number % 3 ? number - 1 : 0].id;
    answer(long, world, people[number % 4], `<p>Bubble ${number}</p>`, -20 + number / 150, parent);
  }
}
