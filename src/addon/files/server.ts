import type { CoreSiteFile } from '@classes/attachment';

/** "private": the files that the user has put on the site. "site": those that the site has for everybody. */
export type AddonFilesArea = 'private' | 'site';

/** A folder, by its name, or a file. */
export type AddonFilesRecord = { isdir: true; filename: string } | (CoreSiteFile & { isdir: false; contextid: number });

export interface AddonFilesPrivateInfoRecord {
  filecount: number;
  /** What they take up, in bytes. */
  filesize: number;
}

declare module '@classes/server' {
  interface ServerFunctions {
    /** What lies in one folder of an area: "/" or "/Lab reports/2026/". */
    core_files_get_files: { params: { area: AddonFilesArea; path: string }; answer: { files: AddonFilesRecord[] } };
    core_files_get_private_files_info: { params: {}; answer: AddonFilesPrivateInfoRecord };
    /**
     * Adds what was sent to the user's private files, beside what lies there at that moment. A name that is taken gets a
     * number. Refuses what exceeds the quota (`quotaexceeded`).
     */
    core_files_add_private_files: { params: { itemid: number }; answer: { filenames: string[] } };
  }
}
