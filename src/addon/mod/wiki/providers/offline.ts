import { Injectable } from '@angular/core';

import { CoreOfflineBaseProvider } from '@providers/offline/offline-base';

import type { AddonModWikiPageContents, AddonModWikiPlace } from '../server';
import { AddonModWikiProvider } from './wiki';

/** A page that somebody writes. */
export interface AddonModWikiWork extends AddonModWikiPlace {
  cmid: number;
  /** Of a page that the site has. */
  pageid?: number;
  /** Only this section of it. */
  section?: string;
  title: string;
  content: string;
}

@Injectable({ providedIn: 'root' })
export class AddonModWikiOfflineProvider extends CoreOfflineBaseProvider<
  AddonModWikiWork,
  number,
  { page: AddonModWikiPageContents }
> {
  readonly component = AddonModWikiProvider.COMPONENT;
  protected syncIdOf = ({ wikiid }: AddonModWikiWork): number => wikiid;
  // A page that the site has is there once. New ones are told apart by themselves.
  protected override keyOf = ({ pageid, section }: AddonModWikiWork): string | undefined =>
    pageid ? `${pageid} ${section ?? ''}` : undefined;
}
