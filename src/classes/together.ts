/** In milliseconds. Nobody sees such a delay, and a page draws its parts within it. */
const MOMENT = 5;

/**
 * Does at once for many what is asked for one by one in the same moment, as a long list does for each of its rows.
 *
 * @returns Takes one, and gives the result of all.
 */
export function together<Item, Result>(work: (items: Item[]) => Promise<Result>): (item: Item) => Promise<Result> {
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
