import { Injectable, inject } from '@angular/core';

import type { CoreSiteWSPreSets } from '@classes/site';
import { CoreCourseProvider } from '@core/course/providers/course';
import type { CoreCourseModuleContentRecord, CoreCourseModuleRecord } from '@core/course/server';

/** A folder in the folder. Its page takes it for the activity, and so offers the download of the whole. */
export interface AddonModFolderSubfolder extends CoreCourseModuleRecord {
  type: 'folder';
  /** Its path in the activity, as in "/maps/old/". */
  filepath: string;
}

/** A file, with the owner of its copy on the device. */
export interface AddonModFolderFile extends CoreCourseModuleContentRecord {
  contextid: number;
}

export type AddonModFolderEntry = AddonModFolderSubfolder | AddonModFolderFile;

@Injectable({ providedIn: 'root' })
export class AddonModFolderProvider {
  static readonly COMPONENT = 'AddonModFolder';

  private readonly course = inject(CoreCourseProvider);

  getFolder(
    moduleId: number,
    courseId: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<CoreCourseModuleRecord> {
    return this.course.getModuleWithFiles(moduleId, courseId, siteId, preSets);
  }

  invalidateFolder(moduleId: number, siteId?: string): Promise<void> {
    return this.course.invalidateModule(moduleId, siteId);
  }

  /** What lies in one level of the folder: its folders first, each sort by name. */
  getEntries(folder: CoreCourseModuleRecord, path = '/'): AddonModFolderEntry[] {
    const subfolders = new Map<string, AddonModFolderSubfolder>();
    const files: AddonModFolderFile[] = [];

    for (const file of folder.contents ?? []) {
      const place = normalise(file.filepath);
      if (place === path) {
        files.push({ ...file, contextid: folder.id });
      } else if (place.startsWith(path)) {
        const [name] = place.slice(path.length).split('/');
        subfolders.set(name, { ...folder, name, type: 'folder', filepath: `${path}${name}/` });
      }
    }
    const { compare } = new Intl.Collator(undefined, { numeric: true });

    return [
      ...[...subfolders.values()].sort((one, other) => compare(one.name, other.name)),
      ...files.sort((one, other) => compare(one.filename, other.filename)),
    ];
  }
}

function normalise(path = ''): string {
  return `/${path
    .split('/')
    .filter(Boolean)
    .map((part) => `${part}/`)
    .join('')}`;
}
