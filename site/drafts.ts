import type { CoreSiteFile } from '@classes/attachment';

import { PracticeError } from './practice';
import type { PracticeSite } from './server';
import type { PracticeFile, PracticeUser } from './world';

export interface PracticeDraftFile {
  filename: string;
  content: Buffer;
  mimetype: string;
  timemodified: number;
}

interface Area {
  owner: number;
  files: Map<string, PracticeDraftFile>;
  /** Names given to uploads, by the id that the client made for each. */
  uploads: Map<string, string>;
}

/** Where the files that users send wait until a function of the site takes them. */
export class PracticeDrafts {
  private readonly areas = new Map<number, Area>();

  constructor(private readonly site: PracticeSite) {}

  create(user: PracticeUser): number {
    const itemid = this.site.world.nextId();
    this.areas.set(itemid, { owner: user.id, files: new Map(), uploads: new Map() });

    return itemid;
  }

  /** @returns The name that the file got: another one when its own was taken. */
  add(user: PracticeUser, itemid: number, file: PracticeDraftFile, uploadid = ''): string {
    const { files, uploads } = this.find(user, itemid);
    const known = uploads.get(uploadid);
    if (known) {
      return known;
    }
    const [, stem, extension] = /^(.*?)(\.[^.]*)?$/s.exec(file.filename)!;
    let filename = file.filename;
    for (let number = 1; files.has(filename); number++) {
      filename = `${stem} (${number})${extension ?? ''}`;
    }
    files.set(filename, { ...file, filename });
    uploads.set(uploadid || filename, filename);

    return filename;
  }

  list(user: PracticeUser, itemid: number): PracticeDraftFile[] {
    return [...this.find(user, itemid).files.values()];
  }

  /** Closes the area and gives what it holds, to a function that puts the files where they belong. */
  take(user: PracticeUser, itemid: number): PracticeDraftFile[] {
    const drafts = this.list(user, itemid);
    this.areas.delete(Number(itemid));

    return drafts;
  }

  /**
   * Moves the files to where the site serves them, in place of what lay there.
   *
   * @param itemid Nothing leaves the files as they are, because the caller hasn't changed them; 0 stands for no files.
   * @returns What functions answer of the files that are there now.
   */
  publish(
    user: PracticeUser,
    itemid: number | undefined,
    folder: string,
    options: Partial<PracticeFile> = {},
  ): CoreSiteFile[] {
    const { files } = this.site.world;
    const published = [...files.keys()].filter((path) => path.startsWith(`${folder}/`));
    if (itemid !== undefined) {
      const drafts = itemid ? this.take(user, itemid) : [];
      published.splice(0).forEach((path) => files.delete(path));
      for (const { filename, content, mimetype, timemodified } of drafts) {
        const path = `${folder}/${filename}`;
        files.set(path, { content, mimetype, timemodified, ...options });
        published.push(path);
      }
    }

    return published.map((path) => {
      const { content, mimetype, timemodified } = files.get(path)!;

      return {
        filename: path.slice(folder.length + 1),
        filepath: '/',
        filesize: (typeof content === 'function' ? content() : content).length,
        fileurl: this.site.fileUrl(path),
        timemodified,
        mimetype,
        isexternalfile: false,
      };
    });
  }

  private find(user: PracticeUser, itemid: number): Area {
    const area = this.areas.get(Number(itemid));
    if (area?.owner !== user.id) {
      throw new PracticeError('draftnotfound', 'The files are no longer there. Send them again.', false);
    }

    return area;
  }
}
