import { isRefusal } from '@classes/errors';

/**
 * Whether a profile needs a way to a list of the user's things: none to an empty one, and none to what the site doesn't
 * show. When the site can't be asked, one's own may still be there.
 */
export function hasSomething(list: Promise<unknown[]>, isOwn: boolean): Promise<boolean> {
  return list.then(
    ({ length }) => length > 0,
    (error) => isOwn && !isRefusal(error),
  );
}
