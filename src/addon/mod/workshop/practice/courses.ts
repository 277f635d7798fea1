import type { PracticeCourse, PracticeModule, PracticeWorld } from '@site/world';

import { type PracticeCriterion, judge } from './strategies';
import {
  ASSESSMENT,
  CLOSED,
  GRADING,
  type PracticeAssessment,
  type PracticeWorkshop,
  SETUP,
  SUBMISSION,
} from './workshops';

interface Work {
  title: string;
  content?: string;
  published?: boolean;
  feedback?: string;
  /** A picture that its author has added. */
  picture?: boolean;
}

interface Contents {
  /** By the name of the user. */
  works?: Record<string, Work>;
  /** Who assesses whom, with the answers of those who are done. */
  reviews?: [reviewer: string, author: string, answers?: Record<string, any>, feedback?: string][];
  description?: string;
  groupmode?: 0 | 1 | 2;
}

const PICTURE =
  '<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 80 60"><rect width="80" height="60" fill="#0f6f61"/><circle cx="40" cy="30" r="18" fill="#fff"/></svg>';

const STORY =
  '<p>The cat had been counting ships for eleven years, and nobody had ever asked her for the number. On the evening when this story begins, there was one too many. It carried no lights, and it was not moving.</p><p>“That one is not on the list,” said the keeper, who read the list aloud every evening, as if the sea could hear him.</p>';

/** What is left out has a usual value. */
export function addWorkshop(
  course: PracticeCourse,
  world: PracticeWorld,
  name: string,
  data: Partial<PracticeWorkshop> & Pick<PracticeWorkshop, 'phase' | 'strategy' | 'criteria'>,
  { works = {}, reviews = [], description, groupmode }: Contents = {},
): PracticeModule {
  const workshop: PracticeWorkshop = {
    grade: 80,
    gradinggrade: 20,
    text: 'required',
    files: 'no',
    feedback: 'optional',
    feedbackfiles: 0,
    submissionend: 0,
    assessmentend: 0,
    reviews: 2,
    ...data,
    submissions: [],
    assessments: [],
  };
  const module = world.addModule(course.id, 1, {
    modname: 'workshop',
    name,
    description,
    groupmode,
    completion: 2,
    data: workshop,
  });
  const ids = new Map<string, number>();
  for (const [username, { title, content = '', published, feedback, picture }] of Object.entries(works)) {
    const id = world.nextId();
    const path = `mod_workshop/submission-${id}/sketch.svg`;
    if (picture) {
      world.addFile(path, PICTURE, 'image/svg+xml', { cmid: module.id });
    }
    ids.set(username, id);
    workshop.submissions.push({
      id,
      user: world.getUser(username)!.id,
      title,
      content,
      files: picture
        ? [{ filename: 'sketch.svg', fileurl: path, mimetype: 'image/svg+xml', filesize: PICTURE.length }]
        : [],
      timemodified: world.inDays(-2),
      published,
      ...(feedback && { feedback, feedbackby: world.getUser('ada')!.id }),
    });
  }
  reviews.forEach(([reviewer, author, answers, feedback]) => {
    const assessment: PracticeAssessment = {
      id: world.nextId(),
      submission: ids.get(author)!,
      reviewer: world.getUser(reviewer)!.id,
      weight: 1,
      data: answers ?? {},
      share: answers && judge(workshop.strategy, workshop.criteria, answers),
      feedback,
      files: [],
    };
    workshop.assessments.push(assessment);
  });

  return module;
}

/** One workshop in each phase and with each strategy. */
export function addWorkshops(world: PracticeWorld): void {
  const course = world.addCourse({
    fullname: 'Short stories',
    summary: '<p>One page each, and two readers for it.</p>',
    groups: { Morning: ['mina', 'lea'], Evening: ['omar', 'lea'] },
  });
  const level = (text: string) => ({ id: world.nextId(), text });
  const beginning: PracticeCriterion[] = [
    {
      title: 'Beginning',
      description: '<p>Does the first sentence make you read the second?</p>',
      levels: ['I would have stopped there', 'I read on, but it took an effort', 'I wanted to know what happens'].map(
        level,
      ),
    },
    {
      title: 'Language',
      description: '<p>Are the words exact, and is none of them too many?</p>',
      levels: [
        'I lost the thread more than once',
        'Clear, with a few words too many',
        'Every word is where it belongs',
      ].map(level),
    },
  ];
  const [first, second] = beginning.map(({ levels }) => levels!.map(({ id }) => id));
  const voice: PracticeCriterion[] = [
    { title: 'Voice', description: '<p>Do you hear somebody speak?</p>' },
    { title: 'Place', description: '<p>Could you draw where it happens?</p>' },
  ];

  addWorkshop(
    course,
    world,
    'Page one',
    {
      phase: SUBMISSION,
      strategy: 'rubric',
      criteria: beginning,
      files: 'optional',
      submissionend: world.inDays(1.2),
      instructauthors:
        '<p>Write the first page of a story, and only that: 200 to 400 words. Leave your name out of the text. After the holidays two of you will read it.</p>',
      instructreviewers: '<p>Say first what you liked, then what you would change.</p>',
    },
    { works: { omar: { title: 'Uncle Teodor buys a mountain', content: '<p>He paid in cash.</p>' } } },
  );
  addWorkshop(
    course,
    world,
    'A letter to nobody',
    {
      phase: ASSESSMENT,
      strategy: 'accumulative',
      criteria: voice,
      files: 'optional',
      feedback: 'required',
      feedbackfiles: 1,
      assessmentend: world.inDays(2.5),
      instructreviewers: '<p>Say first what you liked, then what you would change.</p>',
      filter: { clock: '<a href="https://example.org/words/clock">clock</a>' },
    },
    {
      works: {
        mina: {
          title: 'Letters to a broken clock',
          content:
            '<p>Dear clock, today it was ten past four again, all day long.</p><p>At ten past four the baker closed.</p>',
        },
        omar: { title: 'The lighthouse keeper’s cat', content: STORY, picture: true },
        lea: { title: 'A suitcase full of snow', content: '<p>It weighed more in the evening.</p>' },
      },
      reviews: [
        ['mina', 'omar'],
        ['mina', 'lea'],
        ['omar', 'mina'],
        [
          'omar',
          'lea',
          { grade_0: 8, peercomment_0: 'I heard the grandmother.', grade_1: 0, peercomment_1: '' },
          '<p>More!</p>',
        ],
        [
          'lea',
          'omar',
          { grade_0: 9, peercomment_0: 'Only a &lt; b<br>is missing.', grade_1: 7, peercomment_1: '' },
          '<p>Good.</p>',
        ],
        ['ada', 'mina'],
      ],
    },
  );
  addWorkshop(
    course,
    world,
    'Posters without names',
    {
      phase: ASSESSMENT,
      strategy: 'numerrors',
      criteria: [
        { title: 'Date', description: '<p>Is the day on it?</p>', answers: ['Missing', 'Given'] },
        { title: 'Size', answers: ['Too small to read', 'Can be read from afar'] },
      ],
      text: 'no',
      files: 'required',
      filetypes: '.svg .png .jpg',
      hidesauthors: true,
      hidesreviewers: true,
    },
    {
      works: {
        omar: { title: 'Concert in the hall', picture: true },
        mina: { title: 'Bring your own chair', picture: true },
      },
      reviews: [
        ['mina', 'omar'],
        ['omar', 'mina', { grade_0: 1, peercomment_0: '', grade_1: -1, peercomment_1: 'Use a larger one.' }],
      ],
    },
  );
  addWorkshop(
    course,
    world,
    'One thing at a time',
    { phase: ASSESSMENT, strategy: 'comments', criteria: [{ title: 'What stays with you?' }], feedback: 'no' },
    {
      works: { omar: { title: 'The last tram to Ostvik', content: '<p>It never came.</p>' } },
      reviews: [['mina', 'omar']],
    },
  );
  addWorkshop(
    course,
    world,
    'Dialogues',
    { phase: SETUP, strategy: 'rubric', criteria: [], examples: true },
    { description: '<p>Two people, one table. We begin in January.</p>' },
  );
  addWorkshop(course, world, 'Practice with examples', {
    phase: SUBMISSION,
    strategy: 'comments',
    criteria: [{ title: 'Ending' }],
    examples: true,
    late: true,
  });
  addWorkshop(
    course,
    world,
    'Eleven umbrellas',
    { phase: GRADING, strategy: 'rubric', criteria: beginning },
    {
      groupmode: 1,
      works: {
        mina: { title: 'What the bridge said', content: '<p>Nothing, at first.</p>' },
        omar: { title: 'Uncle Teodor sells a mountain', content: '<p>He took no cash.</p>' },
      },
      reviews: [
        ['lea', 'mina', { chosenlevelid_0: first[2], chosenlevelid_1: second[1] }, '<p>I wanted more.</p>'],
        ['lea', 'omar', { chosenlevelid_0: first[1], chosenlevelid_1: second[1] }],
      ],
    },
  );
  addWorkshop(
    course,
    world,
    'Endings',
    {
      phase: CLOSED,
      strategy: 'accumulative',
      criteria: voice,
      conclusion: '<p>Three endings, and I would like to read on behind every one of them.</p>',
    },
    {
      works: {
        mina: {
          title: 'And then it rained',
          content: '<p>Nobody minded.</p>',
          published: true,
          feedback: '<p>Two of three readers laughed at the shoes. So did I.</p>',
        },
        omar: {
          title: 'قطة حارس المنارة',
          content: '<p dir="rtl">كانت القطة تعدّ السفن (٤٠٠ سفينة).</p>',
          published: true,
        },
        lea: {
          title: 'Fish &amp; chips &lt;b&gt;hot&lt;/b&gt;<img src="x" onerror="document.title=1">',
          content: `<script>document.title = 'script'</script><img src="x" onerror="document.title = 'image'"><style>* { display: none }</style><p>${'Donaudampfschifffahrt'.repeat(20)}</p>`,
          published: true,
        },
      },
      reviews: [
        [
          'omar',
          'mina',
          { grade_0: 9, peercomment_0: 'Yes.', grade_1: 8, peercomment_1: '' },
          '<p>I could hear the rain.</p>',
        ],
        ['lea', 'mina', { grade_0: 7, peercomment_0: '', grade_1: 10, peercomment_1: '' }],
        ['mina', 'omar', { grade_0: 10, peercomment_0: 'I liked the numbers.', grade_1: 6, peercomment_1: '' }],
      ],
    },
  );
  const many = (count: number): PracticeCriterion[] =>
    Array.from({ length: count }, (_, index) => ({ title: `Question ${index + 1}`, maximum: 100 }));
  for (const count of [5, 50]) {
    addWorkshop(
      course,
      world,
      `Questions: ${count}`,
      { phase: ASSESSMENT, strategy: 'accumulative', criteria: many(count), feedback: 'no' },
      { works: { omar: { title: 'A long list', content: STORY } }, reviews: [['mina', 'omar']] },
    );
  }
  addCrowd(world);
}

function addCrowd(world: PracticeWorld): void {
  const names = world.users.filter(({ username }) => /^student\d+$/.test(username)).map(({ username }) => username);
  const crowd = world.addCourse({ fullname: 'A thousand stories', students: ['mina', ...names] });
  addWorkshop(
    crowd,
    world,
    'Everybody writes',
    { phase: CLOSED, strategy: 'accumulative', criteria: [{ title: 'Story' }] },
    {
      works: Object.fromEntries(
        names.map((name, index) => [
          name,
          { title: `Story ${index + 1}`, content: `<p>Story number ${index + 1}.</p>`, published: index % 2 === 0 },
        ]),
      ),
      reviews: names.flatMap((name, index): NonNullable<Contents['reviews']> => [
        [name, names[(index + 1) % names.length], { grade_0: index % 11, peercomment_0: '' }],
        [name, names[(index + 2) % names.length], { grade_0: (index + 3) % 11, peercomment_0: '' }],
      ]),
    },
  );
}
