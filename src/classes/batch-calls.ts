/**
 * How long calls are collected, in milliseconds. Nobody notices such a delay, and a page creates all its parts within
 * it.
 */
const MOMENT = 5;

/**
 * Makes one call of many that come within a moment, as from the rows of a long list.
 *
 * @param work Gets the items of all these calls.
 * @returns A function that takes one item, and gives the result for all of them.
 */
export function batchCalls<Item, Result>(work: (items: Item[]) => Promise<Result>): (item: Item) => Promise<Result> {
  let items: Item[] = [];
  let result: Promise<Result> | undefined;

  return (item) => {
    items.push(item);

    return (result ??= new Promise((resolve) => setTimeout(resolve, MOMENT)).then(() => {
      const all = items;
      items = [];
      result = undefined;

      return work(all);
    }));
  };
}
