import type { CoreTagAreaHandler } from './providers/area-delegate';

/** One thing that carries a tag, as a link with a few words about it. */
export interface CoreTagFeedItem {
  url: string;
  /** Picture of a user. */
  avatarUrl?: string;
  iconUrl?: string;
  /** Plain text, as are the details. */
  heading: string;
  details: string[];
}

/** The same from a site, for kinds that need no more. */
export interface CoreTagFeedRecord {
  id: number;
  url: string;
  userpictureurl?: string;
  iconurl?: string;
  heading: string;
  details?: string[];
}

/** The handler of a kind of thing that a link says enough about: posts, entries, chapters, pages. */
export function feedArea(component: string, itemType: string, nameKey: string): CoreTagAreaHandler {
  return {
    name: `${component}/${itemType}`,
    component,
    itemType,
    nameKey,
    parseContent: (items: CoreTagFeedRecord[]): CoreTagFeedItem[] =>
      items.map(({ url, userpictureurl, iconurl, heading, details = [] }) => ({
        url,
        avatarUrl: userpictureurl,
        iconUrl: iconurl,
        heading,
        details,
      })),
    getComponent: () => import('./components/feed/feed').then((m) => m.CoreTagFeedComponent),
  };
}
