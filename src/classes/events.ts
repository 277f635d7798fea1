declare const CARRIED: unique symbol;

/**
 * The name of an event, with what it carries:
 *
 *     static readonly LANGUAGE_CHANGED = 'language_changed' as CoreEvent<string>;
 *
 * A name that is only known at run time is turned into one in the same way.
 */
export type CoreEvent<Data = void, Sent extends unknown[] = [data: Data]> = string & {
  readonly [CARRIED]: { data: Data; sent: Sent };
};

/** An event of one site. Those who listen get the site's id with the data, as `siteId`. */
export type CoreSiteEvent<Data = {}> = CoreEvent<Data & { siteId: string }, [data: Data, siteId: string]>;
