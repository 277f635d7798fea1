import { Injectable, inject } from '@angular/core';

import { CoreError } from '@classes/errors';
import type { SQLiteDBStatement } from '@classes/sqlitedb';
import { CoreFileProvider } from '@providers/file';
import { CoreLangProvider } from '@providers/lang';
import { CoreLoggerProvider } from '@providers/logger';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTextUtilsProvider } from '@providers/utils/text';

import { CoreH5PContentValidator } from '../classes/content-validator';
import { CONTENTS_LIBRARIES_TABLE, CONTENT_TABLE, LIBRARIES_TABLE } from '../classes/tables';
import type { CoreH5PContentRow, CoreH5PDependencyMap, CoreH5PLibraryRow } from '../classes/types';
import { CoreH5PLibraries } from './libraries';
import { CoreH5PUtilsProvider } from './utils';

/** Where the page finds the player of the packages, which the application brings. */
export const PLAYER = 'player';

/** Makes the page on which a stored content plays. */
@Injectable({ providedIn: 'root' })
export class CoreH5PIndexPage {
  private readonly file = inject(CoreFileProvider);
  private readonly lang = inject(CoreLangProvider);
  private readonly libraries = inject(CoreH5PLibraries);
  private readonly logger = inject(CoreLoggerProvider).getInstance('CoreH5PIndexPage');
  private readonly sites = inject(CoreSitesProvider);
  private readonly textUtils = inject(CoreTextUtilsProvider);
  private readonly utils = inject(CoreH5PUtilsProvider);

  constructor() {
    this.sites.registerSiteTableSchemas([CONTENT_TABLE, CONTENTS_LIBRARIES_TABLE]);
  }

  /**
   * Writes the page anew whenever a content is opened, so that it speaks the user's language and names the libraries that
   * are there by now. Rejects when the libraries can't play the content.
   *
   * @param folder Path of the content's folder.
   * @param embedUrl The address at which a text embeds the content.
   * @returns The folders of the libraries, by the paths at which the page looks for them.
   */
  async createContentIndex(
    content: CoreH5PContentRow,
    folder: string,
    embedUrl: string,
    siteId: string,
  ): Promise<Record<string, string>> {
    const site = await this.sites.getSite(siteId);
    const params = await this.filterParameters(content, siteId);
    if (!params) {
      throw new CoreError('The parameters of the content fit to none of its libraries');
    }
    const main = await site.getDb().getRecord<CoreH5PLibraryRow>(LIBRARIES_TABLE.name, { id: content.mainlibraryid });
    const used = (await this.libraries.loadContentDependencies(content.id, siteId)).filter(
      ({ dependencyType }) => dependencyType !== 'editor',
    );
    // Those that are loaded later, by another one, are asked for by the content itself.
    const preloaded = used.filter(({ dependencyType }) => dependencyType === 'preloaded');
    const scripts = preloaded.flatMap((library) => this.utils.getAssetsUrls(library, library.preloadedJs));
    const styles = preloaded
      .filter(({ dropCss }) => !dropCss)
      .flatMap((library) => this.utils.getAssetsUrls(library, library.preloadedCss));
    const attribute = this.textUtils.escapeHTML(embedUrl);

    const settings = {
      postUserStatistics: false,
      ajax: { xAPIResult: '', contentUserData: '' },
      saveFreq: false,
      siteUrl: site.getURL(),
      l10n: { H5P: this.utils.getLocalization() },
      user: [],
      hubIsEnabled: false,
      reportingIsEnabled: false,
      crossorigin: null,
      libraryConfig: null,
      pluginCacheBuster: '',
      core: { styles: [], scripts: [] },
      loadedJs: scripts,
      loadedCss: styles,
      contents: {
        [`cid-${content.id}`]: {
          library: `${main.machinename} ${main.majorversion}.${main.minorversion}`,
          jsonContent: params,
          fullScreen: main.fullscreen,
          exportUrl: '',
          embedCode: `<iframe src="${attribute}" width=":w" height=":h" allowfullscreen></iframe>`,
          resizeCode: '',
          title: this.utils.slugify(`${main.title}-${content.id}`),
          displayOptions: {},
          url: embedUrl,
          metadata: { license: 'U' },
          contentUserData: [{ state: '{}' }],
        },
      },
    };
    const tags = [
      ...[`${PLAYER}/styles/h5p.css`, ...styles].map((url) => `<link rel="stylesheet" href="${url}">`),
      // The dialog about embedding has room for a script that nobody needs.
      '<style>.h5p-expander, .h5p-expander-content { display: none }</style>',
      `<script>H5PIntegration = ${toScript(settings)};</script>`,
      ...[`${PLAYER}/tarnel/js/displayoptions.js`, `${PLAYER}/frame.bundle.js`, ...scripts].map(
        (url) => `<script src="${url}"></script>`,
      ),
    ];
    await this.file.writeFile(
      `${folder}/index.html`,
      `<!doctype html>
<html class="h5p-iframe" lang="${await this.lang.getCurrentLanguage()}">
<head><meta charset="utf-8"><meta name="viewport" content="width=device-width"><title>${this.textUtils.escapeHTML(main.title)}</title>
${tags.join('\n')}
</head>
<body><div class="h5p-content" dir="auto" data-content-id="${content.id}"></div></body>
</html>`,
    );

    return Object.fromEntries(
      used.map((library) => [
        `libraries/${this.utils.libraryToString(library, true)}`,
        this.libraries.getLibraryFolderPath(library.folderName, siteId),
      ]),
    );
  }

  /** The parameters as the libraries describe them, as JSON; nothing when the content can't be played. */
  async filterParameters(content: CoreH5PContentRow, siteId: string): Promise<string | null> {
    if (content.filtered) {
      return content.filtered;
    }
    try {
      const db = await this.sites.getSiteDb(siteId);
      const main = await db.getRecord<CoreH5PLibraryRow>(LIBRARIES_TABLE.name, { id: content.mainlibraryid });
      const validator = new CoreH5PContentValidator(this.libraries.sourceFor(siteId));
      const value = {
        library: `${main.machinename} ${main.majorversion}.${main.minorversion}`,
        params: JSON.parse(content.jsoncontent),
      };
      await validator.validateLibrary(value);
      for (const addon of await this.libraries.loadAddons(siteId)) {
        for (const { text } of addon.addTo.content?.types ?? []) {
          if (text?.regex && (await this.utils.textAddonMatches(value.params, text.regex))) {
            await validator.addon(addon);
            break;
          }
        }
      }
      const filtered = JSON.stringify(value.params);
      await db.executeBatch([
        ...this.usageOf(content.id, validator.getDependencies()),
        [`UPDATE ${CONTENT_TABLE.name} SET filtered = ? WHERE id = ?`, [filtered, content.id]],
      ]);

      return filtered;
    } catch (error) {
      this.logger.warn('A content can not be played', error);

      return null;
    }
  }

  private usageOf(id: number, dependencies: CoreH5PDependencyMap): SQLiteDBStatement[] {
    const entries = [...dependencies.values()];
    const dropped = new Set(entries.flatMap(({ library }) => (library.dropLibraryCss || '').split(', ')));

    return [
      [`DELETE FROM ${CONTENTS_LIBRARIES_TABLE.name} WHERE h5pid = ?`, [id]],
      ...entries.map(({ library, type, weight }): SQLiteDBStatement => [
        `INSERT OR REPLACE INTO ${CONTENTS_LIBRARIES_TABLE.name} (h5pid, libraryid, dependencytype, dropcss, weight)
          VALUES (?, ?, ?, ?, ?)`,
        [id, library.libraryId, type, Number(dropped.has(library.machineName)), weight],
      ]),
    ];
  }
}

/** No text in it can end the script, or begin something that hides the rest of the page. */
function toScript(value: unknown): string {
  return JSON.stringify(value).replace(/</g, '\\u003c').replace(/\//g, '\\/');
}
