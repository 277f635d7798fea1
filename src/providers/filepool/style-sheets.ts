const ADDRESS = /url\(\s*(["']?)([^"')]+)\1\s*\)/g;

/**
 * Leads a style sheet to other places for its pictures and fonts.
 *
 * @param place Gives the address under which one of them can be had.
 */
export async function moveAddresses(
  css: string,
  sheetUrl: string,
  place: (url: string) => Promise<string>,
): Promise<string> {
  const places = new Map<string, string>();
  for (const [, , named] of css.matchAll(ADDRESS)) {
    if (!places.has(named) && !/^(data|blob|#)/.test(named)) {
      places.set(named, await place(new URL(named, sheetUrl).href));
    }
  }

  return css.replace(ADDRESS, (whole, _quote, named: string) =>
    places.has(named) ? `url("${places.get(named)}")` : whole,
  );
}
