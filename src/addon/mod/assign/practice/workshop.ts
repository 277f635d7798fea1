import type { PracticeSite } from '@site/server';
import type { PracticeWorld } from '@site/world';

import { HERE, addAssignment, openSubmission } from './assignments';
import { addGrade } from './grades';
import { annotatedPdf } from './pdf';

const STATEMENT = 'This is my own work, and I have named everybody who helped me.';
const OUTLINE = `<p>Write the outline of your essay on the Hanseatic League: one question, three steps, two sources.</p>
<p>300 to 500 words. Bring it to the seminar on Friday; we read each other’s outlines there and decide together which questions carry a whole essay.</p>`;
const OMAR = `<p><b>Question.</b> Did the Hanseatic League fall because of its rivals, or because of itself?</p>
<p>First I show how the towns lost the herring trade. Then I compare what Lübeck and Danzig did about it: one closed its market, the other opened it to the Dutch. Last I ask why the diet of 1669 was the last one.</p>`;
const LEA = '<p>Who paid for the cogs? I follow one ship from the first plank to its last storm.</p>';
const SKETCH = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 300 120" width="300" height="120">
  <rect width="300" height="120" fill="#dcecf5"/><path d="M0 90 Q75 60 150 88 T300 80 V120 H0Z" fill="#3d7a9e"/>
  <path d="M110 78h70l-14 18h-42z" fill="#7a4b23"/><path d="M144 30v46M146 34l26 38h-26z" fill="#f7f2e6" stroke="#7a4b23" stroke-width="3"/></svg>`;
const HOUR = 3600;

/** Assignments from the usual one to those that nobody hopes for. */
export function addWorkshop(world: PracticeWorld, _site: PracticeSite): void {
  const { id } = world.addCourse({
    fullname: 'Writing workshop',
    summary: '<p>Essays, reports and what others say about them.</p>',
    sections: ['General', 'Essays', 'In teams', 'What can go wrong'],
    groups: { 'Morning group': ['mina', 'lea'], 'Evening group': ['omar'] },
  });
  const file = { maxfilesubmissions: 3, maxsubmissionsizebytes: 5242880, filetypeslist: '' };
  world.addFile(
    'mod_assign/outline/How I mark outlines.txt',
    'One question. Three steps. Two sources.\n',
    'text/plain',
  );
  world.addFile('mod_assign/diary/cog.svg', SKETCH, 'image/svg+xml');

  const outline = addAssignment(
    world,
    id,
    1,
    'Essay outline',
    {
      grade: 20,
      feedback: ['comments', 'editpdf', 'file'],
      plugins: { onlinetext: { wordlimitenabled: 1, wordlimit: 500 }, file, comments: {} },
      attachments: ['mod_assign/outline/How I mark outlines.txt'],
      submissiondrafts: true,
      requiresubmissionstatement: true,
      submissionstatement: STATEMENT,
      duedate: world.now + 28 * HOUR,
      cutoffdate: world.inDays(4),
      maxattempts: 3,
      attemptreopenmethod: 'manual',
    },
    { description: OUTLINE },
  );

  const [mina, omar, lea] = ['mina', 'omar', 'lea'].map((name) => world.getUser(name)!.id);
  openSubmission(omar, outline, world, {
    status: 'submitted',
    timemodified: world.inDays(-1),
    text: OMAR,
  });
  openSubmission(lea, outline, world, { status: 'submitted', timemodified: world.inDays(-2), text: LEA });
  world.addFile('mod_assign/outline/Outline with notes.pdf', annotatedPdf(), 'application/pdf');
  addGrade(lea, outline, world, {
    grade: 17,
    timemodified: world.inDays(-1),
    comment: '<p>A question that carries the whole essay. Name the pages of Dollinger, then it is a 19.</p>',
    files: [
      {
        filename: 'Outline with notes.pdf',
        fileurl: 'mod_assign/outline/Outline with notes.pdf',
        filesize: annotatedPdf().length,
        mimetype: 'application/pdf',
        timemodified: world.inDays(-1),
      },
    ],
  });

  const diary = addAssignment(world, id, 1, 'Reading diary', { plugins: { onlinetext: {}, file } });
  openSubmission(mina, diary, world, {
    status: 'submitted',
    timemodified: world.inDays(-1),
    text: `<p>The cog carried more than any ship before it:</p><p><img src="pluginfile:/cog.svg" alt="A cog under sail"></p>`,
  });

  const second = addAssignment(world, id, 1, 'Portrait of a town', {
    plugins: { onlinetext: {}, file },
    submissiondrafts: true,
    maxattempts: 2,
    attemptreopenmethod: 'manual',
  });
  for (const user of [mina, omar]) {
    openSubmission(user, second, world, {
      status: 'submitted',
      timemodified: world.inDays(-6),
      text: `<p>Lübeck lies on an island in the Trave.</p><p><img src="${HERE}mod_assign/diary/cog.svg" alt="A cog under sail"></p>`,
    });
    openSubmission(user, second, world, {
      status: 'reopened',
      timemodified: world.inDays(-2),
    });
  }

  addAssignment(
    world,
    id,
    2,
    'Guide through the harbour',
    {
      plugins: { onlinetext: {}, file },
      teamsubmission: true,
      requireall: true,
      submissiondrafts: true,
      preventsubmissionnotingroup: true,
      duedate: world.inDays(7),
    },
    { groupmode: 1 },
  );

  addAssignment(world, id, 3, 'Until noon', {
    plugins: { onlinetext: {}, file },
    duedate: world.now + 300,
    cutoffdate: world.now + 900,
  });
  addAssignment(world, id, 3, 'A talk in the museum', { plugins: {} });
  addAssignment(world, id, 3, 'Not yet open', {
    plugins: { onlinetext: {} },
    allowsubmissionsfromdate: world.inDays(2),
    duedate: world.inDays(9),
  });
  const poem = addAssignment(world, id, 3, 'Read a poem aloud', { plugins: { onlinetext: {}, recording: {} } });
  openSubmission(omar, poem, world, {
    status: 'submitted',
    timemodified: world.inDays(-1),
    others: { recording: '<p>Recorded in one go: 2 minutes 10 seconds.</p>' },
  });
  const past = addAssignment(
    world,
    id,
    3,
    'Last year’s reports',
    { plugins: { onlinetext: {} } },
    { rights: { 'assign:savegrade': [] } },
  );
  openSubmission(omar, past, world, { status: 'submitted', timemodified: world.inDays(-300), text: OMAR });
  addGrade(omar, past, world, { grade: 81, timemodified: world.inDays(-290), comment: '<p>Well told.</p>' });

  const critique = addAssignment(world, id, 1, 'Critique without names', {
    plugins: { onlinetext: {} },
    blindmarking: true,
    scale: ['Begin again', 'On the way', 'Convincing'],
    outcomes: [{ name: 'Names its sources', options: ['Not yet', 'Mostly', 'Always'] }],
    workflow: true,
    hidegrader: true,
  });
  const speech = addAssignment(world, id, 1, 'Speech before the council', {
    plugins: { onlinetext: {} },
    rubric: true,
  });
  const locked = addAssignment(world, id, 3, 'Set in the course’s grades', {
    plugins: { onlinetext: {} },
    overridden: { [omar]: 55 },
  });
  for (const place of [critique, speech, locked]) {
    for (const user of [mina, omar]) {
      openSubmission(user, place, world, { status: 'submitted', timemodified: world.inDays(-1), text: OMAR });
    }
  }
  addGrade(mina, speech, world, {
    grade: 60,
    timemodified: world.inDays(-1),
    rubric: {
      criteria: [
        { name: 'Voice', level: 'Clear to the last row', score: 4 },
        { name: 'Order', level: 'Two of three steps', score: 2, remark: 'Where did the third one go?' },
      ],
    },
  });
}
