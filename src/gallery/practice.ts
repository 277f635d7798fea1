/*
 * Supplies the practice site with what the gallery's pages ask for: functions, a course with a
 * workshop, ratings, comments and files. The content step adds the workshop that a function later
 * finds by its name. The setup step allows ratings and comments on the board and enters the
 * ratings of the answers, which another function then reports together with their texts. The board
 * and the answers at the top are the link between these steps.
 */
import { allowComments } from '@core/comments/practice';
import { addRating, allowRatings, ratingInfoOf } from '@core/rating/practice';
import { PracticeError, definePractice } from '@site/practice';

import { addWorkshop } from '../addon/mod/workshop/practice/courses';
import { STRATEGIES } from '../addon/mod/workshop/practice/strategies';
import type {} from './pages/ratings';
import type {} from './pages/strategy';

/**
 * One blank page, 200 points wide and high.
 */
const PDF = `%PDF-1.4
1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj
2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj
3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 200 200]>>endobj
trailer<</Root 1 0 R>>
`;
const PICTURE = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 640 360" width="640" height="360">
  <rect width="640" height="360" fill="#bfe3d0"/><circle cx="320" cy="180" r="120" fill="#2f7d5b"/></svg>`;
/**
 * The link aims at the top window, so following it from within a frame is an attempt to replace
 * the whole application and not just the frame.
 */
const PAGE = `<!doctype html><html lang="en"><title>A page of the site</title><meta name="viewport" content="width=device-width">
  <body style="font: 1rem sans-serif; padding: 1rem"><h1>A page of the site</h1><p>It stands in a frame.</p><a href="/" target="_top">Leave the application</a>`;
/**
 * The style and the script are named relative to the page, so they must lie in the same folder
 * under just these names. The script comes after the button, which it looks up as soon as it runs.
 */
const GAME = `<!doctype html><html lang="en"><title>Game</title><link rel="stylesheet" href="style.css">
  <body><button>0</button><script src="script.js"></script>`;
/**
 * Its script looks up the output and the button, so both have to stay, and stay ahead of the
 * script.
 */
const LESSON = `<!doctype html><html lang="en"><title>Lesson</title><link rel="stylesheet" href="style.css">
  <body><output></output> <button>Next page</button><script src="script.js"></script>`;
const STYLE = 'body { font: 1rem sans-serif; padding: 1rem; color: rgb(1, 2, 3) }';
/**
 * The increment turns the text into a number and writes it back, so '0' becomes 1 with the first
 * click.
 */
const COUNT = `document.querySelector('button').onclick = ({ target }) => target.textContent++;`;
/** Looks for its \`API\` as learning packages do. */
const LEARN = `let found = window;
  while (!found.API && found.parent !== found) found = found.parent;
  const { API } = found;
  const show = () => (document.querySelector('output').value = 'Page ' + (API.LMSGetValue('cmi.core.lesson_location') || 1));
  API.LMSInitialize('');
  show();
  document.querySelector('button').onclick = () => {
    API.LMSSetValue('cmi.core.lesson_location', Number(API.LMSGetValue('cmi.core.lesson_location') || 1) + 1);
    API.LMSCommit('');
    show();
    window.committed?.();
  };`;

/**
 * Says where the ratings belong. Allowing, adding and reporting them all go by these values, so
 * they must agree; the id of the single answer is added where a rating is entered.
 */
const BOARD = { contextlevel: 'module', instanceid: 1, component: 'gallery', area: 'answer' };
/**
 * Authors and the keys of ratings are names of users, and the practice world must know every one
 * of them, as the lookups below do not check. The third answer has no ratings, which gives the
 * page an unrated one to show.
 */
const ANSWERS = [
  { id: 1, author: 'omar', text: 'Water goes where there is more salt.', ratings: { lea: 3, ada: 2 } },
  { id: 2, author: 'mina', text: 'The potato gets soft.', ratings: { lea: 3 } },
  { id: 3, author: 'lea', text: 'Nothing happens at all.', ratings: {} },
];

/** Files that the gallery shows, a board for its notes, and answers to rate. */
export default definePractice({
  functions: {
    // A text such as 'Well done!' is refused with a code and a message. Any other text is accepted
    // with null and kept nowhere.
    gallery_add_note: ({ text }) => {
      if (text.includes('!')) {
        throw new PracticeError('gallery_loud', 'Notes on this board have no exclamation marks.');
      }

      return null;
    },
    // Depends on the workshop that content() adds as 'Stars'. Without it find() gives undefined
    // and taking it apart throws, so the name has to be the same in both places.
    gallery_get_workshop: (_params, { world }) => {
      const { id: cmid, data } = world.getModules('workshop').find(({ name }) => name === 'Stars')!;

      return { cmid, assessmentid: data.assessments[0].id };
    },

    gallery_get_answers: (_params, context) => ({
      answers: ANSWERS.map(({ id, author, text }) => {
        // Turns the name of the author into the numeric id and full name that go into the answer.
        const { id: userid, firstname, lastname } = context.world.getUser(author)!;

        // The site would count none: the number comes with the list.
        return { id, text, userid, userfullname: `${firstname} ${lastname}`, commentscount: 7 };
      }),
      ratinginfo: ratingInfoOf(
        BOARD,
        ANSWERS.map(({ id }) => id),
        context,
      ),
    }),
  },
  // The strategy is registered under the same name that the workshop is given, and before the
  // workshop is added.
  content(world) {
    STRATEGIES.set('stars', {
      describe: () => ({}),
      // Gives the share of three stars: 2 stars are about 0.67 and 3 are 1. A missing answer makes
      // NaN, and none at all makes 0; both count as false, so undefined is returned for them.
      judge: (answers, index) => Number(answers[`stars_${index}`]) / 3 || undefined,
    });
    addWorkshop(
      world.addCourse({ fullname: 'Gallery' }),
      world,
      'Stars',
      { phase: 3, strategy: 'stars', criteria: [{ title: 'Idea' }, { title: 'Colours' }], feedback: 'no' },
      { works: { omar: { title: 'A leaf', content: '<p>Green.</p>' } }, reviews: [['mina', 'omar']] },
    );
  },
  setup(world) {
    // The function works out the rules for one answer by its id: for 2 it finds the answer of
    // 'mina' and gives her user id as author. An id that is not in ANSWERS would throw.
    allowRatings(BOARD.component, BOARD.area, ({ itemid }, { world }) => ({
      author: world.getUser(ANSWERS.find(({ id }) => id === itemid)!.author)!.id,
      assessed: 1,
      scale: -2,
      rate: true,
      viewAggregate: true,
      viewAll: true,
    }));
    allowComments(BOARD.component, BOARD.area, () => ({ post: true, moderate: false }));
    // Enters three ratings in all: two for the first answer, one for the second and none for the
    // third.
    for (const { id, ratings } of ANSWERS) {
      Object.entries(ratings).forEach(([name, rating]) =>
        addRating(world, { ...BOARD, itemid: id }, world.getUser(name)!.id, rating),
      );
    }
    world.addFile('gallery/notes.pdf', PDF, 'application/pdf');
    world.addFile('gallery/leaf.svg', PICTURE, 'image/svg+xml');
    world.addFile('gallery/page.html', PAGE, 'text/html; charset=utf-8', { isPublic: true });
    // Both packages use the same file names, and their pages refer to them relatively, so each
    // folder gets its own four files.
    for (const [name, page, script] of [
      ['game', GAME, COUNT],
      ['lesson', LESSON, LEARN],
    ]) {
      world.addFile(`gallery/${name}/index.html`, page, 'text/html; charset=utf-8');
      world.addFile(`gallery/${name}/inner.html`, '', 'text/html; charset=utf-8');
      world.addFile(`gallery/${name}/script.js`, script, 'text/javascript; charset=utf-8');
      world.addFile(`gallery/${name}/style.css`, STYLE, 'text/css; charset=utf-8');
    }
  },
});
