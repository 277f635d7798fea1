import type { PracticeSite } from '@site/server';
import type { PracticeWorld } from '@site/world';

import { HERE, addAssignment, openSubmission } from './assignments';

const STATEMENT = 'This is my own work, and I have named everybody who helped me.';
const OUTLINE = `<p>Write the outline of your essay on the Hanseatic League: one question, three steps, two sources.</p>
<p>300 to 500 words. Bring it to the seminar on Friday; we read each other’s outlines there and decide together which questions carry a whole essay.</p>`;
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

  addAssignment(
    world,
    id,
    1,
    'Essay outline',
    {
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

  const diary = addAssignment(world, id, 1, 'Reading diary', { plugins: { onlinetext: {}, file } });
  openSubmission(world.getUser('mina')!.id, diary, world, {
    status: 'submitted',
    timemodified: world.inDays(-1),
    text: `<p>The cog carried more than any ship before it:</p><p><img src="${HERE}mod_assign/diary/cog.svg" alt="A cog under sail"></p>`,
  });

  const second = addAssignment(world, id, 1, 'Portrait of a town', {
    plugins: { onlinetext: {}, file },
    submissiondrafts: true,
    maxattempts: 2,
    attemptreopenmethod: 'manual',
  });
  for (const username of ['mina', 'omar']) {
    openSubmission(world.getUser(username)!.id, second, world, {
      status: 'submitted',
      timemodified: world.inDays(-6),
      text: `<p>Lübeck lies on an island in the Trave.</p><p><img src="${HERE}mod_assign/diary/cog.svg" alt="A cog under sail"></p>`,
    });
    openSubmission(world.getUser(username)!.id, second, world, {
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
  addAssignment(world, id, 3, 'Not yet open', {
    plugins: { onlinetext: {} },
    allowsubmissionsfromdate: world.inDays(2),
    duedate: world.inDays(9),
  });
  addAssignment(world, id, 3, 'Read a poem aloud', { plugins: { onlinetext: {}, recording: {} } });
}
