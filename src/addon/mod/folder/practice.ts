/*
 * Fills a practice course with three folders: a nested one, an empty one and a very long one. The
 * tests find them by these names.
 */
import { definePractice } from '@site/practice';

const LARGE = 2000;

export default definePractice({
  content(world) {
    const { id } = world.shareCourse({ fullname: 'A shelf for everything' });
    // Adds a small text file for each name and returns the paths in the same order.
    // "Maps/Harbour.txt" in "notes" becomes "mod_folder/notes/content/Maps/Harbour.txt".
    const fill = (folder: string, names: string[]): string[] =>
      names.map((name) => {
        const path = `mod_folder/${folder}/content/${name}`;
        world.addFile(path, `This is "${name}".`, 'text/plain');

        return path;
      });

    // The names cover nesting, another script, characters with a meaning in URLs, and numbers:
    // "Notes 9" has to come before "Notes 10".
    world.addModule(id, 0, {
      modname: 'folder',
      name: 'Maps and notes',
      description: '<p>Take them with you: there is no network on the island.</p>',
      files: fill('notes', [
        'Packing list.txt',
        'Maps/Harbour.txt',
        'Maps/Old maps/1870 #2, 100 %.txt',
        'Maps/خريطة.txt',
        'Notes 10.txt',
        'Notes 9.txt',
      ]),
    });
    world.addModule(id, 0, { modname: 'folder', name: 'Nothing yet' });
    world.addModule(id, 0, {
      modname: 'folder',
      name: 'Every reading of the buoy',
      files: fill(
        'buoy',
        Array.from({ length: LARGE }, (_, index) => `Reading ${index + 1}.txt`),
      ),
    });
  },
});
