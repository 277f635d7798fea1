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

/** Finds the addresses from which the web view shows pictures and other media. */
@Injectable({ providedIn: 'root' })
export class CoreSiteMedia {
  private readonly filepool = inject(CoreFilepoolProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly urlUtils = inject(CoreUrlUtilsProvider);

  /** Of the stored copy for a file of the site that has one; everything else keeps its address. */
  async getSource(url: string, { siteId, component, componentId }: CoreMediaOwner = {}): Promise<string> {
    const site = this.urlUtils.isPluginFileUrl(url)
      ? await this.sites.getSite(siteId ?? undefined).catch(() => undefined)
      : undefined;

    return site?.containsUrl(url)
      ? this.filepool.getSrcByUrl(site.getId(), url, component ?? undefined, componentId ?? undefined)
      : url;
  }
}
