/*
 * Answers the lesson functions of a practice site from its world in memory, and serves a small
 * desk page for teachers. Each function finds the lesson through enterLesson or openLesson, checks
 * what the request needs, and leaves the building of the answer to the helpers in the practice
 * folder; a refusal is thrown as a PracticeError. The desk changes the same world, so a lesson can
 * get new pages or a deadline while attempts in it are open. That is why several functions tell
 * the current version of a lesson from the version an attempt began with.
 */
import type { IncomingMessage, ServerResponse } from 'node:http';

import { type PracticeContext, PracticeError, definePractice, may } from '@site/practice';
import { readBody } from '@site/server';

import { addLessons } from './practice/courses';
import {
  accessTo,
  changePages,
  changeSettings,
  contentsOf,
  enterLesson,
  findRetake,
  lessonRecord,
  openLesson,
  retakeRecord,
  retakesOf,
  takeSteps,
  takersOf,
} from './practice/lessons';
import { enterUser, headsFor, reportOf, userRecord, userRetake } from './practice/reports';

export default definePractice({
  rights: {
    'lesson:take': ['student'],
    'lesson:manage': ['teacher'],
    'lesson:viewreports': ['teacher', 'assistant'],
  },

  functions: {
    mod_lesson_get_lesson: ({ lessonid, password }, context) =>
      accessTo(enterLesson(lessonid, context, password), context),

    mod_lesson_download: ({ lessonid, password }, context) => {
      const place = openLesson(lessonid, context, password);
      const { allowoffline, version } = lessonRecord(place);
      if (!allowoffline) {
        throw new PracticeError('noofflineaccess', 'This lesson can only be taken with a connection.');
      }
      // The user's first attempt that isn't finished, or undefined, in which case the answer has
      // no retake.
      const open = retakesOf(place, context.user.id).find(({ finished }) => !finished);
      // An open attempt goes on with the pages it began with, so these are needed beside the
      // current ones. If the lesson is at version 3 and the attempt began at 2, both are sent; if
      // both are 3, or no attempt is open, the Set leaves one.
      const versions = new Set([version, open?.start.version ?? version]);

      return {
        access: accessTo(place, context),
        contents: [...versions].map((wanted) => ({
          version: wanted,
          pages: [...contentsOf(place, wanted).pages],
        })),
        retake: open && retakeRecord(open, place, context),
      };
    },

    mod_lesson_get_menu: ({ lessonid, retakeid }, context) => {
      const place = openLesson(lessonid, context);
      // With an attempt the menu lists the pages of that attempt, which can differ from those of
      // the current version.
      const { contents } = retakeid
        ? findRetake(place, context, retakeid)
        : { contents: contentsOf(place, lessonRecord(place).version) };

      if (!lessonRecord(place).displaymenu && !may('lesson:manage', place, context)) {
        throw new PracticeError('nomenu', 'This lesson has no menu.');
      }

      // Just these four fields leave the site, so the menu doesn't give away contents or answers.
      return {
        pages: contents.pages.map(({ id, title, display, displayinmenublock }) => ({
          id,
          title,
          display,
          displayinmenublock,
        })),
      };
    },

    mod_lesson_take: takeSteps,

    mod_lesson_discard_retake: ({ lessonid, retakeid }, context) => {
      const place = enterLesson(lessonid, context);
      const retake = findRetake(place, context, retakeid);
      // Only an attempt without any step may vanish; otherwise answers that were already stored
      // would be lost.
      if (retake.steps.length || retake.finished) {
        throw new PracticeError('retakebegun', 'What was answered in this attempt is on the site already.');
      }
      const { data } = place.module;
      // Compares the object itself, as findRetake returned it, and puts a new array in place of
      // the old one.
      data.retakes = data.retakes.filter((entry) => entry.retake !== retake);

      return null;
    },

    mod_lesson_get_retake: ({ lessonid, retakeid }, context) => {
      const place = openLesson(lessonid, context);

      return retakeRecord(findRetake(place, context, retakeid), place, context);
    },

    mod_lesson_get_review_page: ({ lessonid, retakeid, pageid }, context) => {
      const place = openLesson(lessonid, context);
      const retake = findRetake(place, context, retakeid);
      // Both conditions are needed: the attempt is over, and the lesson's settings allow a review.
      if (!retake.finished || !lessonRecord(place).review) {
        throw new PracticeError('noreview', 'You may not look at this attempt again.');
      }
      const page = retake.getReviewPage(pageid);
      if (!page) {
        throw new PracticeError('nosuchpage', 'The lesson has no such page.');
      }

      return page;
    },

    mod_lesson_get_report: ({ lessonid, groupid }, context) => {
      const place = enterLesson(lessonid, context);
      if (!may('lesson:viewreports', place, context)) {
        throw new PracticeError('nopermissions', 'You may not see the reports of this lesson.');
      }

      return { overview: reportOf(place, groupid, context) };
    },

    mod_lesson_get_user_retakes: ({ lessonid, userid }, context) => {
      const place = openLesson(lessonid, context);
      // Runs before any record of that user is built, here and in the function below.
      enterUser(place, userid, context);

      return {
        student: userRecord(place, userid, context),
        retakes: headsFor(place, userid, context.world.time),
      };
    },

    mod_lesson_get_user_retake: ({ lessonid, userid, retake }, context) => {
      const place = openLesson(lessonid, context);
      enterUser(place, userid, context);

      return userRetake(place, userid, retake, context);
    },
  },

  pages: { '/lesson/desk': showDesk },

  content: addLessons,
});

/** Where a teacher changes a lesson while others take it. */
async function showDesk(
  request: IncomingMessage,
  response: ServerResponse,
  { site, world }: PracticeContext,
): Promise<void> {
  // Any request but a POST gives an empty form, so the page opens with the sign-in fields.
  const form = new URLSearchParams(request.method === 'POST' ? (await readBody(request)).toString() : '');
  const user = world.getUser(form.get('username') ?? '');
  const isKnown = !!user && user.password === form.get('password');
  // Without a valid sign-in the list is empty. As `chosen` is looked up in this list, nothing can
  // be changed then, nor in a lesson the user doesn't manage.
  const lessons = world
    .getModules('lesson')
    .filter(({ instance }) => isKnown && isManaged(instance, { site, world, user }));
  const chosen = lessons.find(({ id }) => String(id) === form.get('lesson'));
  const text = form.get('text') ?? '';
  if (chosen && form.get('do') === 'add') {
    changePages(world, chosen, (pages) => [
      ...pages,
      {
        id: world.nextId(),
        type: 'content',
        title: text,
        contents: `<p>${escape(text)}</p>`,
        answers: [{ id: world.nextId(), text: 'Continue' }],
        display: true,
        displayinmenublock: true,
      },
    ]);
  } else if (chosen && form.get('do') === 'remove') {
    // A lesson without pages stays empty, as slice takes nothing from an empty list.
    changePages(world, chosen, (pages) => pages.slice(0, -1));
  } else if (chosen) {
    // Closing sets the deadline to this moment. Every other value of `do` arrives here as well and
    // sets it to 0, which is what the Open button uses.
    changeSettings(world, chosen, { deadline: form.get('do') === 'close' ? world.time : 0 });
  }
  // No session is kept: the hidden username and password travel with each form. After a failed
  // sign-in the values are left out, and the visible fields start empty.
  const field = (name: string, type = 'hidden'): string =>
    `<input type="${type}" name="${name}" placeholder="${name}" value="${isKnown ? escape(form.get(name)) : ''}">`;
  const rows = lessons.map((module) => {
    const takers = takersOf(world, module).map(({ firstname }) => escape(firstname));

    return `<form method="post">${field('username')}${field('password')}
      <input type="hidden" name="lesson" value="${module.id}"> <b>${escape(module.name)}</b> ${takers.join(', ')}<br>
      <input name="text" placeholder="A new page at the end"> <button name="do" value="add">Add</button>
      <button name="do" value="remove">Remove the last page</button>
      <button name="do" value="close">Close</button> <button name="do" value="open">Open</button></form>`;
  });

  response.writeHead(200, { 'Content-Type': 'text/html; charset=utf-8' });
  response.end(`<!doctype html><title>Lessons</title><h1>Lessons that are being taken</h1>
    ${rows.join('')}
    <form method="post">${field('username', isKnown ? 'hidden' : 'text')} ${field('password', isKnown ? 'hidden' : 'password')}
    <button>${isKnown ? 'Look again' : 'Sign in'}</button></form>`);
}

/**
 * An error from enterLesson counts as no. Without the catch, one lesson that the user can't enter
 * would stop the whole desk from being shown.
 */
function isManaged(instance: number, context: PracticeContext): boolean {
  try {
    return may('lesson:manage', enterLesson(instance, context), context);
  } catch {
    return false;
  }
}

/**
 * Replaces all four characters in one pass, so the `&` of a new entity isn't replaced again: `<b>`
 * becomes `&#60;b&#62;`. Null gives an empty text. The results go into text or double-quoted
 * attributes, so single quotes stay as they are.
 */
function escape(text: string | null): string {
  return (text ?? '').replace(/[&<>"]/g, (character) => `&#${character.charCodeAt(0)};`);
}
