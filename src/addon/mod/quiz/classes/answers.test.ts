import { expect, it } from 'vitest';

import { isSameAnswer, mergeAnswers, refreshAnswers, withTime, withoutSent } from './answers';

const question = (slot: number, answer: string, time: number, sequence = 1) =>
  withTime(`q7:${slot}_`, { [`q7:${slot}_:sequencecheck`]: String(sequence), [`q7:${slot}_answer`]: answer }, time);

it('of two devices the newer answer to each question counts', () => {
  const phone = { ...question(1, 'old', 10), ...question(2, 'new', 30) };
  const tablet = { ...question(1, 'newer', 20), ...question(2, 'older', 20) };
  const expected = { ...question(1, 'newer', 20), ...question(2, 'new', 30) };

  expect(mergeAnswers(phone, tablet)).toEqual(expected);
  expect(mergeAnswers(tablet, phone)).toEqual(expected);
});

it('what was typed while the answers were under way is still to be sent', () => {
  const sent = { ...question(1, 'a', 10), ...question(2, 'b', 10) };

  expect(withoutSent({ ...sent, ...question(1, 'ab', 20) }, sent)).toEqual(question(1, 'ab', 20));
});

it('after the attempt went on elsewhere only newer answers are sent, with the checks that the site expects', () => {
  const answers = { ...question(1, 'mine', 20), ...question(2, 'mine', 20), ...question(11, 'mine', 20) };
  const check = (slot: number, value: number) => ({ name: `q7:${slot}_:sequencecheck`, value: String(value) });

  expect(
    refreshAnswers(answers, [
      { answered: 15, sequencecheck: check(1, 4) },
      { answered: 25, sequencecheck: check(2, 3) },
      { answered: 20, sequencecheck: check(11, 3) },
    ]),
  ).toEqual(question(1, 'mine', 20, 4));
});

it.each([
  [{ 'q7:1_answer': 'a' }, { 'q7:1_answer': 'b' }, false],
  [{ 'q7:1_answer': 'a' }, {}, false],
  [{}, { 'q7:1_answer': 'a' }, false],
  [{ 'q7:1_answer': '' }, {}, true],
  [{ 'q7:1_:sequencecheck': '1', 'q7:1_-seen': '1' }, { 'q7:1_:sequencecheck': '2' }, true],
])('%j and %j are the same answer: %s', (first, second, isSame) => {
  expect(isSameAnswer(first, second)).toBe(isSame);
});
