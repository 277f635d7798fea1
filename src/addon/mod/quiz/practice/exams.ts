/*
 * Fills a practice site with two courses of quizzes, one of ordinary settings and one of awkward
 * cases. The questions are built once when the module loads and shared between the quizzes, so a
 * change to one shows wherever it is used. addExams hands the settings on to addQuiz; tests find a
 * quiz by its name and count on its slots and times.
 */
import { type PracticeQuestion, exampleQuestions } from '@core/question/practice/questions';
import type { PracticeWorld } from '@site/world';

import { type PracticeQuiz, addQuiz } from './quizzes';

/**
 * The right option is given by its index from 0: in CARRIER 1 means Oxygen, which gets fraction 1
 * while the others get 0. Whatever is in more comes last and may replace any field.
 */
const choice = (text: string, options: string[], right: number, more: object = {}): PracticeQuestion => ({
  type: 'multichoice',
  text: `<p>${text}</p>`,
  options: options.map((option, index) => ({ text: option, fraction: index === right ? 1 : 0 })),
  ...more,
});
const short = (text: string, ...answers: string[]): PracticeQuestion => ({
  type: 'shortanswer',
  text: `<p>${text}</p>`,
  answers,
});

const CARRIER = choice(
  'Which molecules cross the membrane <b>without</b> a carrier?',
  ['Glucose', 'Oxygen', 'Sodium ions', 'Proteins'],
  1,
  {
    feedback: '<p>Small molecules without a charge slip through the fat of the membrane.</p>',
  },
);
// choice gives an option only a text and a fraction, so feedback for a single option, here
// Glucose, is added afterwards.
CARRIER['options'][0].feedback = 'It is small, but it needs a carrier.';
const OSMOSIS = short('What is the movement of water through a membrane called?', 'Osmosis');
const LAYERS = short('How many layers of fat has a membrane?', '2', 'two');
const SALT = choice('A cell lies in salt water. What happens to it?', ['It swells', 'It shrinks', 'Nothing'], 1);

/**
 * Shaped as a mapper for Array.from, which passes the index second. An odd index gives a short
 * answer, as 3 asks for 3 and 3 and expects 6. An even one gives a choice, as 4 offers 4, 8 and
 * 13, where 8 is right.
 */
const sum = (_: unknown, index: number): PracticeQuestion =>
  index % 2
    ? short(`How much is ${index} and ${index}?`, String(2 * index))
    : choice(`Which of these is ${index} times two?`, [index, 2 * index, 3 * index + 1].map(String), 1);

export const BEHAVIOURS: [behaviour: string, name: string][] = [
  ['immediatefeedback', 'Hear at once what was right'],
  ['interactive', 'Three tries for each question'],
  ['adaptive', 'Try until it is right'],
  ['adaptivenopenalty', 'Try until it is right, at no cost'],
  ['deferredcbm', 'How sure are you?'],
  ['immediatecbm', 'How sure are you? Hear at once'],
];

/** Quizzes to sit, from the usual one to those that nobody hopes for. */
export function addExams(world: PracticeWorld): void {
  const { id } = world.addCourse({
    fullname: 'Exams without fear',
    sections: ['General', 'Ways to answer', 'Against the clock'],
  });
  const awkward = world.addCourse({ fullname: 'Exams that nobody hopes for' });
  // Sections count from 0 in the order given above.
  const add = (section: number, name: string, data: PracticeQuiz, description?: string) =>
    addQuiz(world, id, section, name, data, { description });
  const addAwkward = (name: string, data: PracticeQuiz) => addQuiz(world, awkward.id, 0, name, data);

  // The description takes slot 1 but no number and no mark, so OSMOSIS is slot 3, LAYERS is slot
  // 5, and the marks add up to 4. The feedback must be sorted from the best down, because the
  // first limit reached wins: 3 of 4 marks is 0.75 and gets the second text.
  add(
    0,
    'Quiz: membranes',
    {
      timelimit: 1200,
      attempts: 3,
      autosaveperiod: 30,
      feedback: [
        [0.8, '<p>Nothing gets past you.</p>'],
        [0, '<p>Have another look at figure 4.</p>'],
      ],
      pages: [
        [{ type: 'description', text: '<p>Everything here is about the <b>cell membrane</b>.</p>' }, CARRIER, OSMOSIS],
        [SALT, LAYERS],
      ],
    },
    '<p>Ten minutes of reading, twenty minutes of questions. Have a look at figure 4 again before you begin.</p>',
  );
  add(0, 'Every kind of question', { pages: exampleQuestions().map((question) => [question]) });

  // The same questions each time, so that the quizzes differ only in their behaviour.
  BEHAVIOURS.forEach(([preferredbehaviour, name]) =>
    add(1, name, { preferredbehaviour, pages: [[CARRIER, OSMOSIS], [LAYERS]] }),
  );

  // An attempt that nobody hands in is closed an hour after its end, not after the usual 60
  // seconds, and its finish is still set to the end.
  add(2, 'Five minutes', { timelimit: 300, grace: 3600, autosaveperiod: 10, pages: [[CARRIER, OSMOSIS], [LAYERS]] });
  add(2, 'Page by page', { navmethod: 'sequential', attempts: 1, pages: [[CARRIER], [OSMOSIS], [LAYERS]] });
  add(2, 'Behind a password', { password: 'nucleus', pages: [[CARRIER], [OSMOSIS]] });
  add(2, 'For the train', {
    allowofflineattempts: true,
    pages: [
      [CARRIER, OSMOSIS],
      [SALT, LAYERS],
    ],
  });
  add(2, 'Closed since yesterday', { timeclose: world.inDays(-1), pages: [[CARRIER]] });

  const crossword: PracticeQuestion = { type: 'crossword', text: '<p>Seven down: a wall that lets things in.</p>' };
  addAwkward('A crossword among the questions', { pages: [[CARRIER, crossword], [OSMOSIS]] });
  addAwkward('Nothing but crosswords', { pages: [[crossword]] });
  // The rule is only named to the client. Without a checkPreflight nothing on this site holds up
  // the start.
  addAwkward('In front of a camera', { rules: ['quizaccess_camera'], pages: [[CARRIER]] });
  addAwkward('Answered aloud', { preferredbehaviour: 'spoken', pages: [[CARRIER]] });
  // The const assertion keeps each entry a pair, so that name is a string and count a number.
  for (const [name, count] of [
    ['Five questions', 5],
    ['A hundred questions', 100],
  ] as const) {
    addAwkward(name, { autosaveperiod: 30, pages: [Array.from({ length: count }, sum)] });
  }
  // short wraps its text in a paragraph, so this text closes the first one itself and leaves the
  // last one open. 13500 repeats of 81 characters make about 1.09 million.
  addAwkward('A text of a megabyte', {
    pages: [
      [
        short(
          `Read this. How does it end?</p>${'<p>The membrane decides what comes in and what goes out, and it never sleeps.</p>'.repeat(13500)}<p>The end.`,
          'The end',
        ),
      ],
    ],
  });
  // With no pages the marks add up to 0, which attemptRecord replaces by 1 before it divides, and
  // any page asked for is refused.
  addAwkward('Without questions', { pages: [] });
}
