import { Injectable, inject } from '@angular/core';

import type { CoreSite } from '@classes/site';
import type { CoreNavController } from '@providers/nav/nav-controller';
import { CoreIframeUtilsProvider } from '@providers/utils/iframe';
import { CoreLinkOpener } from '@providers/utils/link-opener';
import { type CoreEmbedType, CoreMimetypeUtilsProvider } from '@providers/utils/mimetype';
import { CoreUrlUtilsProvider } from '@providers/utils/url';

import type { AddonModUrlRecord } from '../server';

/** How an address is shown. Whatever can't be shown here is opened by the user. */
export interface AddonModUrlView {
  shouldIframe: boolean;
  shouldEmbed: boolean;
  /** Nothing for a page, and for what the application doesn't know. */
  kind?: CoreEmbedType;
  mimetype: string;
}

@Injectable({ providedIn: 'root' })
export class AddonModUrlHelperProvider {
  private readonly iframeUtils = inject(CoreIframeUtilsProvider);
  private readonly mimetypeUtils = inject(CoreMimetypeUtilsProvider);
  private readonly opener = inject(CoreLinkOpener);
  private readonly urlUtils = inject(CoreUrlUtilsProvider);

  getView(record: AddonModUrlRecord, site: CoreSite | undefined): AddonModUrlView {
    const { externalurl: url, display } = record;
    const name = URL.canParse(url) ? new URL(url).pathname : '';
    const kind = this.mimetypeUtils.getEmbedTypeForFile(name, record.mimetype);
    const mimetype = record.mimetype || this.mimetypeUtils.getMimetype(name) || '';
    const isReachable = isAllowedHere(url);

    return {
      kind,
      mimetype,
      shouldIframe: display === 'frame' && isReachable && this.fitsInFrame(record, site, mimetype),
      shouldEmbed: display === 'embed' && isReachable && (!!kind || this.fitsInFrame(record, site, mimetype)),
    };
  }

  /** An address that the application knows opens in it. */
  open(url: string, nav?: CoreNavController): Promise<void> {
    return this.opener.open(url, { capture: true, nav });
  }

  /** A frame that stays empty helps nobody. */
  private fitsInFrame(
    { externalurl: url, refusesframes }: AddonModUrlRecord,
    site: CoreSite | undefined,
    mimetype: string,
  ): boolean {
    const isDocument = mimetype === 'application/pdf';
    // Pages of the site would ask the user to sign in.
    const asksForLogin = !!site?.containsUrl(url) && !this.urlUtils.isPluginFileUrl(url);

    return (
      !refusesframes &&
      !asksForLogin &&
      !(isDocument && !navigator.pdfViewerEnabled) &&
      !this.iframeUtils.isForeignDocument(url, site)
    );
  }
}

/** A page that came safely shows nothing that doesn't. */
function isAllowedHere(url: string): boolean {
  const { protocol } = URL.canParse(url) ? new URL(url) : { protocol: '' };

  return protocol === 'https:' || (protocol === 'http:' && location.protocol !== 'https:');
}
