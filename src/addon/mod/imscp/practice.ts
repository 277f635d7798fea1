/*
 * Answers and content for packages on the practice site. `content` fills one course with two
 * packages, and `mod_imscp_get_package` later builds its answer from what was stored with the
 * module. Knots is small but has a heading, a page that is listed twice and names that need
 * escaping. The other has 2000 files, of which the table of contents names only the first 100.
 */
import { definePractice, enterModule } from '@site/practice';

import type { AddonModImscpTocItem } from './server';

const LARGE = 2000;

export default definePractice({
  functions: {
    mod_imscp_get_package: ({ cmid }, context) => {
      const { module, course } = enterModule(cmid, context);

      return {
        package: {
          id: module.instance,
          cmid: module.id,
          course: course.id,
          name: module.name,
          intro: module.description ?? '',
          items: module.data.items as AddonModImscpTocItem[],
        },
      };
    },
  },

  content(world) {
    const { id } = world.shareCourse({ fullname: 'A shelf for everything' });
    // Files are stored under the package's own folder, and the module gets their full paths:
    // "first/a.html" in "knots" becomes "mod_imscp/knots/content/first/a.html". Whatever doesn't
    // end in ".css" is served as HTML.
    const add = (name: string, folder: string, files: Record<string, string>, items: AddonModImscpTocItem[]): void => {
      const paths = Object.entries(files).map(([path, content]) => {
        const full = `mod_imscp/${folder}/content/${path}`;
        world.addFile(full, content, path.endsWith('.css') ? 'text/css' : 'text/html');

        return full;
      });
      const description = '<p>Read it in any order.</p>';
      world.addModule(id, 1, { modname: 'imscp', name, description, files: paths, data: { items } });
    };
    // The style sheet is linked one folder up, so a page has to lie exactly one folder deep in its
    // package.
    const page = (title: string, more = ''): string =>
      `<!doctype html><meta charset="utf-8"><link rel="stylesheet" href="../look/style.css"><h1>${title}</h1>${more}`;
    // Escapes each part but keeps the slashes: "second/Bowline #1.html" becomes
    // "second/Bowline%20%231.html". Left as it is, the # would begin a fragment and cut the name
    // short.
    const link = (path: string): string => path.split('/').map(encodeURIComponent).join('/');
    const item = (title: string, path: string, level = 0): AddonModImscpTocItem => ({ title, level, href: link(path) });

    add(
      'Knots',
      'knots',
      {
        'look/style.css': 'body { font: 18px/1.5 sans-serif; margin: 24px } h1 { color: #0a6b5d }',
        'first/What a knot is.html': page(
          'What a knot is',
          `<p><a href="../second/${link('Bowline #1.html')}">On to the bowline</a></p>`,
        ),
        'second/Bowline #1.html': page('The bowline'),
        'second/عقدة.html': page('عقدة'),
        'second/Safety.html': page('Safety first'),
      },
      [
        item('What a knot is', 'first/What a knot is.html'),
        item('Safety first', 'second/Safety.html'),
        { title: 'Knots that hold & <hold>', level: 0, href: '' },
        item('The bowline', 'second/Bowline #1.html', 1),
        item('Safety first, once more', 'second/Safety.html', 1),
        item('عقدة', 'second/عقدة.html', 1),
      ],
    );

    // One less than `LARGE`, because the style sheet is a file too: 1999 pages, from
    // "pages/1.html" to "pages/1999.html".
    const names = Array.from({ length: LARGE - 1 }, (_, index) => `pages/${index + 1}.html`);
    add(
      'Two thousand stars',
      'stars',
      Object.fromEntries([
        ['look/style.css', 'body { font: 18px sans-serif }'],
        ...names.map((name, index) => [name, page(`Star ${index + 1}`)]),
      ]),
      names.slice(0, 100).map((name, index) => item(`Star ${index + 1}`, name)),
    );
  },
});
