import { Injectable, inject } from '@angular/core';

import { type CoreComponentId, CoreFilepoolProvider } from './filepool';
import { CoreSitesProvider } from './sites';
import { CoreUrlUtilsProvider } from './utils/url';

export interface CoreMediaOwner {
  /** The current site when there is none. */
  siteId?: string | null;
  /** Stored copies belong to this pair. */
  component?: string | null;
  componentId?: CoreComponentId | null;
}

/** Gives the addresses from which the web view shows pictures and other media. */
@Injectable({ providedIn: 'root' })
export class CoreSiteMedia {
  private readonly filepool = inject(CoreFilepoolProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly urlUtils = inject(CoreUrlUtilsProvider);

  /**
   * Gives the address of the stored copy of a file, if it has one. Any other address stays as it is.
   *
   * @param timemodified When the file was changed on the site, if that is known, in seconds.
   */
  async getSource(
    url: string,
    { siteId, component, componentId }: CoreMediaOwner = {},
    timemodified?: number,
  ): Promise<string> {
    const site = this.urlUtils.isPluginFileUrl(url)
      ? await this.sites.getSite(siteId ?? undefined).catch(() => undefined)
      : undefined;

    return site?.containsUrl(url)
      ? this.filepool.getSrcByUrl(site.getId(), url, component ?? undefined, componentId ?? undefined, timemodified)
      : url;
  }

  /**
   * Asks the site whether it has replaced a file that is shown from its stored copy.
   *
   * @returns The address of the new copy; nothing while the old one is right.
   */
  async fetchNewer(url: string, { siteId, component, componentId }: CoreMediaOwner): Promise<string | undefined> {
    const { filepool } = this;
    const id = (await this.sites.getSite(siteId ?? undefined)).getId();
    const before = await filepool.getFileRecordByUrl(id, url);
    const options = { force: true };
    const address = await filepool.downloadFile(id, url, component ?? undefined, componentId ?? undefined, options);
    const { tag } = await filepool.getFileRecordByUrl(id, url);

    // The web view has cached the old file under its address.
    return tag && tag !== before.tag ? `${address}?${encodeURIComponent(tag)}` : undefined;
  }
}
