import type { CoreSiteFile } from '@classes/attachment';
import type { CoreWSWarning } from '@classes/server';

declare module '@classes/server' {
  interface ServerFunctions {
    /**
     * The file of a package whose scripts the site answers for, by the address at which a text embeds it. A package that
     * nobody answers for has a warning in its place. The others say what the text wants to show around the content.
     */
    core_h5p_get_trusted_h5p_file: {
      params: { url: string; frame: 0 | 1; export: 0 | 1; embed: 0 | 1; copyright: 0 | 1 };
      answer: { files: CoreSiteFile[]; warnings: CoreWSWarning[] };
    };
  }
}
