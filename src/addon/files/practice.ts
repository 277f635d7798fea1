/*
 * Answers the site's file functions out of a practice world and fills that world with users and
 * files to try them on. The files of both areas lie in one flat map whose keys are whole paths, so
 * folders exist only as parts of those keys. The functions get their key prefix from `enterArea`,
 * which also refuses an area that is closed to the user, before they read or add anything.
 * `content` sets the rights, the quota and the files that these checks meet.
 */
import { type PracticeContext, PracticeError, definePractice } from '@site/practice';
import type { PracticeFile, PracticeWorld } from '@site/world';

import './server';
import type { AddonFilesArea, AddonFilesRecord } from './server';

const KILOBYTE = 1024;
/** Whose files these are is asked in the library, which has no id of its own. */
const CONTEXT = 1;

export default definePractice({
  laterFunctions: ['core_files_add_private_files'],
  functions: {
    core_files_get_files: ({ area, path }, context) => {
      // `path` begins and ends with a slash. Only the first is dropped, because the prefix of the
      // area already ends with one: for user 5 "/Lab reports/" becomes "private/5/Lab reports/",
      // and "/" adds nothing.
      const folder = enterArea(area, context) + path.replace(/^\//, '');
      const entries = new Map<string, AddonFilesRecord>();
      for (const [place, file] of context.world.files) {
        if (place.startsWith(folder)) {
          // What follows the folder decides the entry: "2026/Enzymes.txt" leaves a `rest` and is
          // listed as the folder "2026", while "Osmosis.txt" leaves none and is a file. The map
          // keeps one entry for a folder, however many files lie below it.
          const [filename, ...rest] = place.slice(folder.length).split('/');
          entries.set(
            filename,
            rest.length
              ? { isdir: true, filename }
              : {
                  isdir: false,
                  filename,
                  contextid: CONTEXT,
                  filepath: path,
                  filesize: sizeOf(file),
                  fileurl: context.site.fileUrl(place),
                  timemodified: file.timemodified,
                  mimetype: file.mimetype,
                },
          );
        }
      }

      // Folders come first. Numbers within names are compared by value, so "Notes 2" stands before
      // "Notes 10".
      return {
        files: [...entries.values()].sort(
          (a, b) =>
            Number(b.isdir) - Number(a.isdir) ||
            a.filename!.localeCompare(b.filename!, undefined, { numeric: true, sensitivity: 'base' }),
        ),
      };
    },

    core_files_get_private_files_info: (_, context) => {
      const files = getPrivateFiles(context);

      return { filecount: files.length, filesize: files.reduce((sum, file) => sum + sizeOf(file), 0) };
    },

    core_files_add_private_files: ({ itemid }, context) => {
      const { site, user, world } = context;
      const folder = enterArea('private', context);
      if (user.mayNotUpload) {
        throw new PracticeError('nopermissions', 'You may not send files to this site.');
      }
      const used = getPrivateFiles(context).reduce((sum, file) => sum + sizeOf(file), 0);
      const added = site.drafts.list(user, itemid).reduce((sum, { content }) => sum + content.length, 0);
      // Checked before `take`, so a refusal leaves the world's files as they were. A quota of
      // zero, or none at all, means that there is no limit.
      if (user.quota && used + added > user.quota) {
        throw new PracticeError('quotaexceeded', 'There is not enough room among your private files.');
      }

      return {
        filenames: site.drafts.take(user, itemid).map(({ filename, ...file }) => {
          // Only the last dot begins the extension: a taken "a.tar.gz" becomes "a.tar (1).gz", and
          // a name without a dot gets the number at its end.
          const [, stem, extension = ''] = /^(.*?)(\.[^.]*)?$/s.exec(filename)!;
          let name = filename;
          for (let number = 1; world.files.has(folder + name); number++) {
            name = `${stem} (${number})${extension}`;
          }
          // Stored before the next draft is looked at, so two drafts of one name in the same
          // upload get different names too.
          world.files.set(folder + name, { ...file, allowed: ({ id }) => id === user.id });

          return name;
        }),
      };
    },
  },

  content(world) {
    const person = { password: 'practice', lastname: 'Berg' };
    const add = (username: string, firstname: string, more: object): void =>
      void world.users.push({
        ...person,
        id: world.nextId(),
        username,
        firstname,
        email: `${username}@example.org`,
        ...more,
      });
    add('ines', 'Ines', { fileAreas: ['site'] });
    add('tom', 'Tom', { fileAreas: [] });
    add('paul', 'Paul', { mayNotUpload: true });

    const mina = world.getUser('mina')!;
    mina.quota = 400 * KILOBYTE;
    addFiles(world, `private/${mina.id}/`, mina.id, {
      'Lab reports/Osmosis.txt': 3 * KILOBYTE,
      'Lab reports/2026/Enzymes.txt': 2 * KILOBYTE,
      'Draft: how cells store energy.txt': 84 * KILOBYTE,
      'Measurements.csv': 250 * KILOBYTE,
    });
    addFiles(world, 'sitefiles/', undefined, {
      'Forms/Excursion.txt': 2 * KILOBYTE,
      'Forms/Key to the laboratory.txt': KILOBYTE,
      'House rules.txt': 4 * KILOBYTE,
    });
  },
});

/** Where the files of an area lie. */
function enterArea(area: AddonFilesArea, { user }: PracticeContext): string {
  // A user without `fileAreas` has both areas, while an empty list closes both.
  if (!(user.fileAreas ?? ['private', 'site']).includes(area)) {
    throw new PracticeError('nopermissions', 'You may not see these files.');
  }

  return area === 'private' ? `private/${user.id}/` : 'sitefiles/';
}

function getPrivateFiles(context: PracticeContext): PracticeFile[] {
  const folder = enterArea('private', context);

  return [...context.world.files].filter(([path]) => path.startsWith(folder)).map(([, file]) => file);
}

function sizeOf({ content }: PracticeFile): number {
  return (typeof content === 'function' ? content() : content).length;
}

function addFiles(
  world: PracticeWorld,
  folder: string,
  owner: number | undefined,
  files: Record<string, number>,
): void {
  for (const [path, size] of Object.entries(files)) {
    // Without an owner the file belongs to the site area, and the same rule as in `enterArea`
    // decides who may open it.
    const isOpen = ({ id, fileAreas }: { id: number; fileAreas?: string[] }): boolean =>
      owner ? id === owner : (fileAreas?.includes('site') ?? true);
    world.addFile(folder + path, `${path}\n`.padEnd(size, 'All work and no play. '), 'text/plain', { allowed: isOpen });
  }
}
