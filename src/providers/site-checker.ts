import { Injectable, inject } from '@angular/core';

import { CoreError, CoreNetworkError } from '@classes/errors';
import type { CoreSitePublicConfigRecord } from '@classes/server';
import { comparableUrl } from '@classes/site';

import { CoreTranslateProvider } from './translate';
import { CoreWSProvider } from './ws';

/** How the users of a site sign in. */
export enum CoreLoginType {
  /** With name and password, in the application. */
  Credentials = 1,
  /** On a page of the site, in the system's browser. */
  Browser = 2,
  /** On a page of the site, in an embedded browser. */
  EmbeddedBrowser = 3,
}

export interface CoreCheckedSite {
  siteUrl: string;
  code: CoreLoginType;
  config?: CoreSitePublicConfigRecord;
  /** A translation key. */
  warning?: string;
}

const CHECK_TIMEOUT = 12000;

/** Finds out whether there is a usable site at an address, and how its users sign in. */
@Injectable({ providedIn: 'root' })
export class CoreSiteChecker {
  private readonly translate = inject(CoreTranslateProvider);
  private readonly ws = inject(CoreWSProvider);

  /**
   * @param protocol Tried alone. Without it the safe one is tried first, and the other one only for an address that
   *   doesn't name the safe one.
   */
  async check(url: string, protocol?: string): Promise<CoreCheckedSite> {
    const address = url
      .trim()
      .replace(/[?#].*$/, '')
      .replace(/\/+$/, '');
    const bare = address.replace(/^https?:\/\//i, '');

    if (!isWebAddress(bare, bare !== address)) {
      throw new CoreError(this.translate.instant('core.login.invalidsite'));
    }

    const protocols = protocol ? [protocol] : /^https:/i.test(address) ? ['https://'] : ['https://', 'http://'];
    // Asked side by side, a site that ignores one of them costs no more time than one that answers neither.
    const checks = protocols.map((candidate) => this.checkUpwards(candidate + bare));
    checks.forEach((check) => check.catch(() => undefined));
    let error: unknown;

    for (const check of checks) {
      try {
        return await check;
      } catch (reason) {
        if (!(reason instanceof CoreNetworkError)) {
          throw reason;
        }
        // If something else answers at the address, that error says more than a missing answer.
        error = isNoSite(reason) ? reason : (error ?? reason);
      }
    }

    throw error;
  }

  /** People copy the address of a page: the site is then one of the folders above it. */
  private async checkUpwards(address: string): Promise<CoreCheckedSite> {
    try {
      return await this.checkAddress(address);
    } catch (error) {
      const parent = /^(https?:\/\/[^/]+.*)\/[^/]+$/.exec(address)?.[1];
      if (!parent || !isNoSite(error)) {
        throw error;
      }

      return this.checkUpwards(parent).catch(() => Promise.reject(error));
    }
  }

  private async checkAddress(siteUrl: string): Promise<CoreCheckedSite> {
    const config = await this.ws
      .callAjax('tool_mobile_get_public_config', {}, { siteUrl, timeout: CHECK_TIMEOUT })
      .then((answer) => answer ?? Promise.reject(this.ws.invalidAnswer()));

    if (Number(config.maintenanceenabled)) {
      throw new CoreError(config.maintenancemessage || this.translate.instant('core.sitemaintenance'));
    }
    if (config.enablewebservices !== undefined && !Number(config.enablewebservices)) {
      throw new CoreError(this.translate.instant('core.login.webservicesnotenabled'));
    }

    return {
      // A site may answer at several addresses; the one that it names itself is the one of its links and files.
      siteUrl: isBetterAddress(config.wwwroot, siteUrl) ? config.wwwroot! : siteUrl,
      code: Number(config.typeoflogin ?? CoreLoginType.Credentials),
      config,
      warning: siteUrl.startsWith('http://') && !isLoopback(siteUrl) ? 'core.login.sitehasnohttps' : undefined,
    };
  }
}

/** Whether the error means that something answers which isn't a site. */
function isNoSite(error: unknown): boolean {
  return error instanceof CoreNetworkError && error.errorcode === 'invalidresponse';
}

/** @param named The user has written "https://" or "http://", so a name without dots is one of the user's own network. */
function isWebAddress(text: string, named: boolean): boolean {
  try {
    const { hostname, username, password } = new URL(`https://${text}`);

    return !!hostname && !username && !password && !/\s/.test(text) && (named || /[.[]|^localhost$/.test(hostname));
  } catch {
    return false;
  }
}

/** Whether the address that the site names is better: it belongs to the same site and isn't less protected. */
function isBetterAddress(named: string | undefined, used: string): boolean {
  const protocol = /^https?:/.exec(named ?? '')?.[0];

  return (
    (protocol === 'https:' || (!!protocol && used.startsWith(protocol))) &&
    comparableUrl(named!) === comparableUrl(used)
  );
}

function isLoopback(url: string): boolean {
  return /^(localhost|127\.\d+\.\d+\.\d+|\[::1\])$/.test(new URL(url).hostname);
}
