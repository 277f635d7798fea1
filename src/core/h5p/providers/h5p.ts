import { Injectable, inject } from '@angular/core';

import type { CoreSiteFile } from '@classes/attachment';
import { CoreError, isRefusal } from '@classes/errors';
import type { ServerParams } from '@classes/server';
import { CoreSite } from '@classes/site';
import { inParallel } from '@platform/files/web-files';
import { identify } from '@providers/filepool/identity';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreTextUtilsProvider } from '@providers/utils/text';
import { CoreUrlUtilsProvider } from '@providers/utils/url';
import { CoreUtilsProvider } from '@providers/utils/utils';

import type {} from '../server';

/** What is shown around a content, by the names that the player of the packages has for it. */
export type CoreH5PDisplayOptions = Partial<
  Record<'frame' | 'export' | 'embed' | 'copyright' | 'icon' | 'copy', boolean>
>;

/** What a site says about an option of all its contents. */
export enum CoreH5PDisplayOptionBehaviour {
  NEVER_SHOW = 0,
  CONTROLLED_BY_AUTHOR_DEFAULT_ON = 1,
  CONTROLLED_BY_AUTHOR_DEFAULT_OFF = 2,
  ALWAYS_SHOW = 3,
  CONTROLLED_BY_PERMISSIONS = 4,
}

/** What a site may let its users do with contents, by the names of its advanced features. */
export enum CoreH5PPermission {
  EMBED_H5P = 'h5p_embed',
  COPY_H5P = 'h5p_copy',
}

/** Nobody answers for the scripts of a package. The site may show it all the same, on pages of its own. */
class UntrustedPackageError extends CoreError {}

const TRUSTED_FILE = 'core_h5p_get_trusted_h5p_file';

/** Knows the packages that the texts of a site embed, and whose scripts the site answers for. */
@Injectable({ providedIn: 'root' })
export class CoreH5PProvider {
  static readonly DISPLAY_OPTION_FRAME = 'frame';
  static readonly DISPLAY_OPTION_DOWNLOAD = 'export';
  static readonly DISPLAY_OPTION_EMBED = 'embed';
  static readonly DISPLAY_OPTION_COPYRIGHT = 'copyright';
  static readonly DISPLAY_OPTION_ABOUT = 'icon';
  static readonly DISPLAY_OPTION_COPY = 'copy';

  private readonly sites = inject(CoreSitesProvider);
  private readonly textUtils = inject(CoreTextUtilsProvider);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly urlUtils = inject(CoreUrlUtilsProvider);
  private readonly utils = inject(CoreUtilsProvider);

  /** Older sites can't say which packages they answer for. Theirs only play online. */
  canGetTrustedH5PFileInSite(site = this.sites.getCurrentSite()): boolean {
    return !!site?.wsAvailable(TRUSTED_FILE);
  }

  /** Whether a content can be kept on the device. Its package may lie elsewhere than the page that shows it. */
  canBeStored(src: string, site: CoreSite): boolean {
    return (
      site.canDownloadFiles() &&
      this.canGetTrustedH5PFileInSite(site) &&
      site.containsUrl(src) &&
      site.containsUrl(this.urlUtils.extractUrlParams(src)['url'] ?? '')
    );
  }

  /**
   * The file of a package, which may hold scripts: the site answers for it.
   *
   * @param src The address at which a text embeds the package.
   * @param ignoreCache Somebody may have replaced the package a moment ago.
   */
  async getTrustedH5PFile(src: string, ignoreCache = false, siteId?: string): Promise<CoreSiteFile> {
    const site = await this.sites.getSite(siteId);
    const { files, warnings } = await site.read(TRUSTED_FILE, this.requestOf(src, site), {
      updateFrequency: CoreSite.FREQUENCY_RARELY,
      ...(ignoreCache && { getFromCache: false, emergencyCache: false }),
    });
    if (warnings?.length || !files?.[0]?.fileurl || !site.containsUrl(files[0].fileurl)) {
      throw new UntrustedPackageError(warnings?.[0]?.message ?? this.translate.instant('core.h5p.onlyonline'));
    }

    return files[0];
  }

  /** What the site has said of a package before. It isn't asked. */
  async getKnownFile(src: string, siteId?: string): Promise<CoreSiteFile | undefined> {
    const site = await this.sites.getSite(siteId);
    const answer = await site.getStoredAnswer(TRUSTED_FILE, this.requestOf(src, site));

    return answer?.warnings?.length ? undefined : answer?.files?.[0];
  }

  /** Whether the site answers for the scripts in a file. */
  async isTrusted(fileUrl: string, siteId: string): Promise<boolean> {
    const site = await this.sites.getSite(siteId);
    const { id } = await identify(site, fileUrl);
    const answers = await site.getStoredAnswers(TRUSTED_FILE);
    const trusted = answers.filter(({ warnings, files }) => !warnings?.length && files?.[0]?.fileurl);
    const ids = await Promise.all(trusted.map(({ files }) => identify(site, files[0].fileurl!)));

    return ids.some((known) => known.id === id);
  }

  /** The packages that a text embeds, as the site has them now. Those that it doesn't answer for only play online. */
  async getFilesInText(text: string, siteId: string): Promise<CoreSiteFile[]> {
    const site = await this.sites.getSite(siteId);
    const frames = Array.from(text.matchAll(/<iframe\b[^>]*?\ssrc\s*=\s*(["'])(.*?)\1/gi), ([, , src]) =>
      this.textUtils.decodeHTMLEntities(src),
    );
    const files = new Map<string, CoreSiteFile>();
    await inParallel(
      [...new Set(frames)].filter((src) => this.canBeStored(src, site)),
      async (src) => {
        try {
          const file = await this.getTrustedH5PFile(src, true, siteId);
          files.set(file.fileurl!, file);
        } catch (error) {
          if (!isRefusal(error) && !(error instanceof UntrustedPackageError)) {
            throw error;
          }
        }
      },
      4,
    );

    return [...files.values()];
  }

  getDisplayOptionsFromUrlParams(params?: Record<string, string>, site?: CoreSite): CoreH5PDisplayOptions {
    if (!params) {
      return {};
    }
    const [download, embed, copyright] = [
      CoreH5PProvider.DISPLAY_OPTION_DOWNLOAD,
      CoreH5PProvider.DISPLAY_OPTION_EMBED,
      CoreH5PProvider.DISPLAY_OPTION_COPYRIGHT,
    ].map((name) => this.utils.isTrueOrOne(params[name]));

    return {
      export: download,
      embed,
      copyright,
      frame: download || embed || copyright,
      icon: !!this.getOption(CoreH5PProvider.DISPLAY_OPTION_ABOUT, true, site),
    };
  }

  /** What the site and the application have to say about the wishes of a text. */
  fixDisplayOptions(options: CoreH5PDisplayOptions, site?: CoreSite): CoreH5PDisplayOptions {
    // The application has ways of its own to keep a content.
    options.export = false;
    const behaviour = this.getOption(
      CoreH5PProvider.DISPLAY_OPTION_EMBED,
      CoreH5PDisplayOptionBehaviour.ALWAYS_SHOW,
      site,
    );
    options.embed = this.decide(Number(behaviour), !!options.embed, CoreH5PPermission.EMBED_H5P, site);
    if (!this.getOption(CoreH5PProvider.DISPLAY_OPTION_FRAME, true, site)) {
      options.frame = false;
    } else if (!this.getOption(CoreH5PProvider.DISPLAY_OPTION_COPYRIGHT, true, site)) {
      options.copyright = false;
    }
    options.copy = this.hasPermission(CoreH5PPermission.COPY_H5P, site);

    return options;
  }

  private decide(
    behaviour: CoreH5PDisplayOptionBehaviour,
    wish: boolean,
    permission: CoreH5PPermission,
    site?: CoreSite,
  ): boolean {
    switch (behaviour) {
      case CoreH5PDisplayOptionBehaviour.NEVER_SHOW:
        return false;
      case CoreH5PDisplayOptionBehaviour.ALWAYS_SHOW:
        return true;
      case CoreH5PDisplayOptionBehaviour.CONTROLLED_BY_PERMISSIONS:
        return this.hasPermission(permission, site);
      default:
        return wish;
    }
  }

  /** What the site has set for all its contents. */
  private getOption(
    name: string,
    defaultValue: number | boolean,
    site = this.sites.getCurrentSite(),
  ): number | boolean {
    const config = site?.getStoredConfig();
    const value = config ? (config as Record<string, unknown>)[`h5p_${name}`] : undefined;

    return value === undefined ? defaultValue : Number(value);
  }

  private hasPermission(permission: CoreH5PPermission, site = this.sites.getCurrentSite()): boolean {
    return !!site?.canUseAdvancedFeature(permission, false);
  }

  private requestOf(src: string, site: CoreSite): ServerParams<typeof TRUSTED_FILE> {
    const params = this.urlUtils.extractUrlParams(src);
    const flag = (name: string): 0 | 1 => (this.utils.isTrueOrOne(params[name]) ? 1 : 0);

    return {
      url: this.treatH5PUrl(src, site.getURL()),
      frame: flag(CoreH5PProvider.DISPLAY_OPTION_FRAME),
      export: flag(CoreH5PProvider.DISPLAY_OPTION_DOWNLOAD),
      embed: flag(CoreH5PProvider.DISPLAY_OPTION_EMBED),
      copyright: flag(CoreH5PProvider.DISPLAY_OPTION_COPYRIGHT),
    };
  }

  /** As the site itself writes the address: texts keep the protocol that it once had. */
  private treatH5PUrl(src: string, siteUrl: string): string {
    const url = new URL(src, `${siteUrl}/`);
    url.protocol = new URL(siteUrl).protocol;
    url.hash = '';

    return url.href;
  }
}
