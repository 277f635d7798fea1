import { isRefusal } from '@classes/errors';

/**
 * Whether a profile should lead to a list of the user's things. It shouldn't when the list is empty, or when the site
 * doesn't show it. When the site can't be asked, it still leads to the user's own list.
 */
export function hasSomething(list: Promise<unknown[]>, isOwn: boolean): Promise<boolean> {
  return list.then(
    ({ length }) => length > 0,
    (error) => isOwn && !isRefusal(error),
  );
}
