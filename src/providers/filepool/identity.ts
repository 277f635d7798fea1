import type { CoreEvent } from '@classes/events';
import { hashText } from '@classes/hash';
import type { CoreSite } from '@classes/site';
import { decodePath, shortName } from '@platform/files/addresses';

import type { CoreFileEventData } from './types';

/** Parameters that say how a file is to be sent, and not which one it is. */
const PASSING_PARAMETERS = ['filekey', 'forcedownload', 'token'];

/** A file as the pool knows it, whatever else its address carries. */
export interface FileIdentity {
  id: string;
  /** Without keys, and with the protocol of the site for its own files. */
  url: string;
}

/** Rejects for what is no address of the web. */
export async function identify(site: CoreSite, fileUrl: string): Promise<FileIdentity> {
  const address = new URL(fileUrl);
  if (!/^https?:$/.test(address.protocol)) {
    throw new TypeError(`This can't be downloaded: ${address.protocol}`);
  }
  address.hash = '';
  if (site.containsUrl(address.href)) {
    address.protocol = new URL(site.getURL()).protocol;
    PASSING_PARAMETERS.forEach((name) => address.searchParams.delete(name));
  }

  return { url: address.href, id: (await hashText(address.href)).slice(0, 32) };
}

export function fileEventName(siteId: string, fileId: string): CoreEvent<CoreFileEventData> {
  return `filepool_file:${siteId}:${fileId}` as CoreEvent<CoreFileEventData>;
}

/** The name that an address ends in, as far as file systems take it. */
export function nameInUrl(url: string): string {
  return safeName(decodePath(new URL(url).pathname.split('/').pop() ?? ''));
}

export function safeName(name: string): string {
  return shortName(name.replace(/[\p{Cc}\\/:*?"<>|%#]+/gu, '_').replace(/^\.+|[. ]+$/g, '')) || 'file';
}
