import type { CoreSiteFile } from '@classes/attachment';
import type { CoreSite } from '@classes/site';
import { nameInUrl } from '@providers/filepool/identity';

/** The files of a site that one of its texts shows or links to. */
export function embeddedFiles(html: string | undefined, site: CoreSite): CoreSiteFile[] {
  const urls = Array.from((html ?? '').matchAll(/\b(?:src|href|poster)\s*=\s*(["'])(.*?)\1/gi), ([, , url]) =>
    url.replace(/&amp;/g, '&'),
  );

  return [...new Set(urls)]
    .filter((url) => url.includes('/pluginfile/') && site.containsUrl(url))
    .map((fileurl) => ({ fileurl, filename: nameInUrl(fileurl) }));
}
