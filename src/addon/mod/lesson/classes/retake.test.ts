import { expect, test } from 'vitest';

import { PracticeSite } from '@site/server';

import { addLesson } from '../practice/courses';
import type { AddonModLessonGiven, AddonModLessonPage, AddonModLessonShownPage, AddonModLessonStep } from '../server';
import { judge } from './judge';
import { AddonModLessonContents, AddonModLessonRetake } from './retake';

const WALKS = Number(process.env['LESSON_WALKS'] ?? 1000);

/** Numbers that look random and are the same each time. */
function randomFrom(seed: number): () => number {
  let state = seed;

  return () => (state = (state * 48271) % 2147483647) / 2147483647;
}

test('a device and the site make the same of every way through a lesson', async () => {
  const site = await PracticeSite.start({ content: ['addon/mod/lesson'] });
  const random = randomFrom(7);
  const pick = <T>(list: readonly T[]): T => list[Math.floor(random() * list.length)];
  const course = site.world.courses.find(({ fullname }) => fullname === 'Seamanship')!;
  const jumps = ['this', 'next', 'previous', 'end', 'page:1', 'page:3', 'page:6', undefined] as const;
  const types = ['content', 'truefalse', 'multichoice', 'shortanswer', 'numerical', 'matching', 'essay'] as const;
  let answered = 0;

  for (let walk = 0; walk < WALKS; walk++) {
    const outcome = () => ({
      jumpto: pick(jumps),
      score: pick([0, 0, 1, 0.1, 2]),
      response: pick([undefined, '<p>So</p>']),
    });
    const pages = Array.from({ length: 7 }, (_, index) => ({
      title: String(index),
      contents: `Page ${index}`,
      type: pick(types),
      multi: random() < 0.3,
      answers: ['1', '2:3', 'B*'].map((text) => ({ text, match: pick(['x', 'y']), ...outcome() })),
      right: outcome(),
      wrong: outcome(),
    }));
    const { instance: lessonid } = addLesson(site.world, course, `Walk ${walk}`, pages, {
      maxtries: pick([0, 1, 2]),
      tryagain: random() < 0.5,
      feedback: random() < 0.5,
      ongoing: true,
      displaymenu: random() < 0.5,
      minquestions: pick([0, 5]),
      timelimit: pick([0, 600]),
    });
    const { access, contents } = await site.callAs('mina', 'mod_lesson_download', { lessonid });
    const start = { id: `walk-${walk}`, version: 1, timestart: site.world.time };
    // As it comes over the network.
    const device = new AddonModLessonRetake(
      new AddonModLessonContents(access.lesson, JSON.parse(JSON.stringify(contents[0].pages))),
      start,
    );
    const take = (steps: AddonModLessonStep[], from: number, finish?: { time: number }) =>
      site.callAs('mina', 'mod_lesson_take', { lessonid, retake: start, from, steps, finish });
    const here = () => JSON.stringify({ ...device.getPlace(0, 1), timenow: 0 });
    const there = (place: object) => JSON.stringify({ ...place, timenow: 0 });
    await take([], 0);

    let waiting: AddonModLessonStep[] = [];
    let time = start.timestart * 1000;
    for (let step = 0; step < 12; step++) {
      const { page } = device.getPlace(0, 1);
      if (!page) {
        break;
      }
      time += pick([1000, 20000, 90000]);
      const mayJump = !!access.lesson.displaymenu && random() < 0.2;
      const next = { ...(mayJump ? { jump: pick(contents[0].pages).id } : give(page, pick)), pageid: page.id, time };
      device.take(next);
      waiting.push(next);
      answered++;
      if (random() < 0.4) {
        const from = device.steps.length - waiting.length;
        expect(there(await take(waiting, from))).toBe(here());
        // What the site has got already may come again.
        if (random() < 0.3) {
          expect(there(await take(waiting, from))).toBe(here());
        }
        waiting = [];
      }
    }
    device.finish({ time: Math.floor(time / 1000) });
    site.world.pass(time / 1000 - site.world.time + 1);
    const end = await take(waiting, device.steps.length - waiting.length, { time: Math.floor(time / 1000) });
    expect(there(end)).toBe(here());
    // The site would look through all of them each time.
    course.sections[1].modules.pop();
  }
  expect(answered).toBeGreaterThan(WALKS * 2);
  await site.stop();
});

function give({ type, answers, choices = [] }: AddonModLessonShownPage, pick: <T>(list: readonly T[]) => T) {
  const given: Partial<Record<string, AddonModLessonGiven>> = {
    content: { button: answers[0] && pick(answers).id },
    essay: { text: '<p>Words</p>' },
    shortanswer: { text: pick(['1', 'b', 'Because', 'A']) },
    numerical: { text: pick(['1', '2,5', '٣', 'many']) },
    matching: { pairs: Object.fromEntries(answers.map(({ id }) => [id, pick(choices)])) },
  };

  return given[type] ?? { answers: [pick(answers).id, pick(answers).id] };
}

test.each<[string, Partial<AddonModLessonPage>, string, boolean]>([
  ['any text for an asterisk', { answers: [{ id: 1, text: 'slack*', score: 1 }] }, ' Slack  Water ', true],
  ['text on both sides of it', { answers: [{ id: 1, text: 'a*b*a', score: 1 }] }, 'ab', false],
  ['capitals where they count', { usecase: true, answers: [{ id: 1, text: 'Rome', score: 1 }] }, 'rome', false],
  ['the comma of other languages', { type: 'numerical', answers: [{ id: 1, text: '2.6', score: 1 }] }, '2,60', true],
  ['Arabic digits, in a range', { type: 'numerical', answers: [{ id: 1, text: '3.5:3.7', score: 1 }] }, '٣٫٦', true],
  ['the minus of a formula', { type: 'numerical', answers: [{ id: 1, text: '-2.5', score: 1 }] }, '−۲،۵', true],
  ['no number for a word', { type: 'numerical', answers: [{ id: 1, text: '0', score: 1 }] }, 'none', false],
])('judges %s', (_, page, text, isRight) => {
  expect(judge({ type: 'shortanswer', ...page } as AddonModLessonPage, { text }).iscorrect).toBe(isRight);
});
