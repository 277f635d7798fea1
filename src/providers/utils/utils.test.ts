import { beforeEach, describe, expect, it, vi } from 'vitest';

import { createServices } from '../../testing/services';
import { CoreUtilsProvider } from './utils';

describe('CoreUtilsProvider', () => {
  let utils: CoreUtilsProvider;

  beforeEach(() => {
    utils = createServices().get(CoreUtilsProvider);
  });

  it('waits for every promise before it tells of a failure', async () => {
    const slow = utils.promiseDefer();
    const settled = vi.fn();
    const all = utils.allPromises([Promise.reject(new Error('first')), slow.promise]);
    all.catch(settled);
    await new Promise((resolve) => setTimeout(resolve));
    expect(settled).not.toHaveBeenCalled();

    slow.resolve();
    await expect(all).rejects.toThrow('first');
    await utils.allPromises([]);
  });

  it('copies records at every level and leaves other objects what they are', () => {
    const file = new Blob(['x']);
    const source = { list: [{ name: 'a' }], date: new Date(5), file };
    const copy = utils.clone(source);
    copy.list[0].name = 'b';
    copy.date.setTime(9);
    expect(source).toEqual({ list: [{ name: 'a' }], date: new Date(5), file });
    expect(copy.file).toBe(file);
  });

  it.each([
    [{ a: 1 }, { a: '1', b: 2 }, 0, true],
    [{ a: 1 }, { b: 2 }, 0, false],
    [{ a: undefined }, {}, 0, false],
    [{ a: { b: [1, 2] } }, { a: { b: ['1', 2], c: 3 } }, 3, true],
    [{ a: { b: [1, 2] } }, { a: { b: [1, 3] } }, 3, false],
    [{ a: { b: 1 } }, { a: 'b' }, 3, false],
    [{ a: '' }, { a: 0 }, 0, false],
  ])('compares %j with %j, %d levels deep', (first, second, depth, expected) => {
    expect(utils.basicLeftCompare(first, second, depth)).toBe(expected);
  });
});
