import { Injectable } from '@angular/core';

/** Takes addresses apart and puts them together. */
@Injectable({ providedIn: 'root' })
export class CoreUrlUtilsProvider {
  /**
   * Adds parameters to an address, in front of its anchor. A value that is not set adds nothing.
   *
   * @param anchor Replaces the anchor of the address.
   * @param boolToNumber Writes true and false as 1 and 0.
   */
  addParamsToUrl(
    url: string,
    params?: Record<string, unknown> | null,
    anchor?: string | null,
    boolToNumber = false,
  ): string {
    const [, address, oldAnchor = ''] = /^([^#]*)(#.*)?$/s.exec(url ?? '')!;
    const query = Object.entries(params ?? {})
      .filter(([, value]) => value !== undefined && value !== null)
      .map(([name, value]) => {
        const text = boolToNumber && typeof value === 'boolean' ? Number(value) : value;

        return `${encodeURIComponent(name)}=${encodeURIComponent(String(text))}`;
      })
      .join('&');
    const separator = !query || /[?&]$/.test(address) ? '' : address.includes('?') ? '&' : '?';

    return address + separator + query + (anchor ? `#${anchor.replace(/^#/, '')}` : oldAnchor);
  }

  /** The parameters of an address by name; the last one counts when a name comes twice. */
  extractUrlParams(url: string | null | undefined): Record<string, string> {
    const [, query = ''] = /^[^?#]*\?([^#]*)/.exec(url ?? '') ?? [];

    return Object.fromEntries(new URLSearchParams(query));
  }

  removeProtocolAndWWW(url: string): string {
    return (url ?? '').replace(/^[a-z][a-z0-9+.-]*:\/\//i, '').replace(/^www\./i, '');
  }

  /** Whether an address stands for itself, whatever page it is on. */
  isAbsoluteURL(url: string): boolean {
    return /^[a-z][a-z0-9+.-]*:/i.test(url ?? '');
  }

  /** Whether an address is a file of a site, which the file pool can store. */
  isPluginFileUrl(url: string): boolean {
    return /^https?:\/\/[^?#]+\/pluginfile\//i.test(url ?? '');
  }
}

/** Where a web address leads that somebody has typed: many leave out "https://", and write "example.org". */
export function toWebAddress(typed: string): string {
  const address = typed.trim();

  // What follows the colon in "example.org:8080" is no address of a scheme.
  return !address || /^([/?#]|[a-z][a-z0-9+.-]*:(?!\d+([/?#]|$)))/i.test(address) ? address : `https://${address}`;
}
