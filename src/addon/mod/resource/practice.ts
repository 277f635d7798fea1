/*
 * Plays the server side of resources for practice and tests: it answers the web service, fills a
 * course with sample files and lets a teacher replace the guide. `content` builds the course once
 * with version 0 of the guide, and the page `/shelf/guide` writes later versions over the same
 * paths through `addGuide`. The count of versions lives in the data of the module. Files and
 * modules are joined by path alone, so a path given to `addModule` has to match the one that was
 * written.
 */
import { definePractice, enterModule, may } from '@site/practice';
import { readBody } from '@site/server';
import type { PracticeWorld } from '@site/world';

import type { AddonModResourceRecord } from './server';

const GUIDE = 'mod_resource/guide/content/';
/**
 * `addGuide` takes a place in this list, and the page counts round it by its length. A sixth
 * version would bear the first name again.
 */
const VERSIONS = ['first', 'second', 'third', 'fourth', 'fifth'];

export default definePractice({
  rights: { 'resource:replace': ['teacher'] },

  functions: {
    mod_resource_get_resource: ({ cmid }, context) => {
      const { module, course } = enterModule(cmid, context);

      // The data of the module is spread last, so a key there, such as `displaydescription`, is
      // added to the record and would replace a field of the same name above.
      return {
        resource: {
          id: module.instance,
          cmid: module.id,
          course: course.id,
          name: module.name,
          intro: module.description ?? '',
          ...(module.data as Partial<AddonModResourceRecord>),
        },
      };
    },
  },

  pages: {
    /** Where a teacher puts a new version in the place of a file. */
    '/shelf/guide': async (request, response, context, url) => {
      const user = context.site.signedIn(request);
      const cmid = Number(url.searchParams.get('id'));
      // Without a signed-in user there is no place, and the answer is 403, the same as for a user
      // who lacks the right.
      const place = user && enterModule(cmid, { ...context, user });
      if (!place || !may('resource:replace', place, { ...context, user })) {
        response.writeHead(403).end();

        return;
      }
      if (request.method === 'POST') {
        await readBody(request);
        // The index wraps while the stored count goes on: a count of 0 writes "second", and a
        // count of 4 gives 5 % 5 = 0, so "first" again, with 5 stored. The index has to be worked
        // out before the count is raised.
        addGuide(context.world, (Number(place.module.data.version ?? 0) + 1) % VERSIONS.length);
        place.module.data.version = Number(place.module.data.version ?? 0) + 1;
        // The module gets the time of the world as its files do, so that both tell of the change.
        place.module.timemodified = context.world.time;
      }
      response.setHeader('Content-Type', 'text/html; charset=utf-8');
      response.end(
        '<!doctype html><title>The guide</title><form method="post"><button>Put a new version in its place</button></form>',
      );
    },
  },

  content(world) {
    const { id } = world.shareCourse({ fullname: 'A shelf for everything' });
    // For activities of one file: the file is written and listed under the same path.
    const add = (name: string, path: string, content: string, type: string, data = {}, description?: string): void => {
      world.addFile(`mod_resource/${path}`, content, type);
      world.addModule(id, 1, { modname: 'resource', name, description, files: [`mod_resource/${path}`], data });
    };

    // Writes the files that the next module lists. The space, `#`, `%` and Arabic letters in two
    // of the names are there to try out addresses that need encoding.
    addGuide(world, 0);
    world.addModule(id, 1, {
      modname: 'resource',
      name: 'Guide to the island',
      description: '<p>A small site of its own.</p>',
      files: ['index.html', 'look/style.css', 'look/count.js', 'places/North #1, 100 %.html', 'places/الشمال.html'].map(
        (name) => GUIDE + name,
      ),
      data: { version: 0 },
    });
    add(
      'Lighthouse',
      'light/content/lighthouse.svg',
      LIGHTHOUSE,
      'image/svg+xml',
      { displaydescription: true },
      '<p>Built in 1870.</p>',
    );
    add(
      'Timetable of the ferry',
      'ferry/content/ferry.csv',
      'day;time\nMonday;8:10\nTuesday;8:10\n',
      'text/csv',
      {},
      '<p>Be there ten minutes before.</p>',
    );
    add('Rules on board', 'rules/content/rules.pdf', PDF, 'application/pdf');
    // Has no files at all, for the case in which there is nothing to show.
    world.addModule(id, 1, { modname: 'resource', name: 'A file that somebody has forgotten', data: {} });
  },
});

/** Its files name the version, so that a mix of two can be seen. */
function addGuide(world: PracticeWorld, version: number): void {
  // `version` must be an index of `VERSIONS`, from 0 to 4.
  const name = VERSIONS[version];
  const options = { timemodified: world.time };
  // `depth` leads from the page to the top folder: empty for `index.html`, `../` for pages in
  // `places`. The script stands after the paragraph that it fills, since it looks for it as soon
  // as it runs.
  const page = (depth: string, title: string, text: string): string =>
    `<!doctype html><meta charset="utf-8"><title>${title}</title><link rel="stylesheet" href="${depth}look/style.css">
    <h1>${title}</h1>${text}<p id="count"></p><script src="${depth}look/count.js"></script>`;
  // A bare `#` would begin a fragment and a bare `%` an escape. The link becomes
  // `North%20%231%2C%20100%20%25.html`, while the file itself is stored under its plain name.
  const north = encodeURIComponent('North #1, 100 %.html');
  const add = (path: string, content: string, type: string): void => {
    // A file that is being replaced keeps the `cmid` it had. On the first call there is none yet,
    // and it stays undefined.
    const known = world.files.get(GUIDE + path);
    world.addFile(GUIDE + path, content, type, { ...options, cmid: known?.cmid });
  };

  add(
    'index.html',
    page(
      '',
      `The ${name} guide`,
      `<p>Go <a href="places/${north}">north</a>, <a href="places/${encodeURIComponent('الشمال.html')}">شمالًا</a> or
      <a href="https://example.org/ferry">home</a>.</p>`,
    ),
    'text/html',
  );
  add(
    `places/North #1, 100 %.html`,
    page('../', `The ${name} north`, '<p><a href="../index.html">Back</a></p>'),
    'text/html',
  );
  add('places/الشمال.html', page('../', `الشمال: ${name}`, '<p><a href="../index.html">Back</a></p>'), 'text/html');
  add(
    'look/style.css',
    `body { font: 18px/1.5 sans-serif; margin: 24px; color: #233 } h1 { color: #0a6b5d }`,
    'text/css',
  );
  // Every page of the guide loads this script, so each one shows the version of the script beside
  // that of its own text.
  add(
    'look/count.js',
    `document.getElementById('count').textContent = 'Pages of the ${name} edition';`,
    'text/javascript',
  );
}

/**
 * Declared below the definition that uses it, so `content` may run only once the module has been
 * evaluated. The width of the `svg` element has to stay the first `width` in the text, because the
 * browser test rewrites that one.
 */
const LIGHTHOUSE = `<svg xmlns="http://www.w3.org/2000/svg" width="320" height="200" viewBox="0 0 320 200"><rect width="320" height="200" fill="#bfe3ee"/><path d="M140 180l10-120h20l10 120z" fill="#fff"/><path d="M143 140h34l2 22h-38z" fill="#c0392b"/><circle cx="160" cy="50" r="12" fill="#f5c542"/></svg>`;

const PDF = `%PDF-1.4
1 0 obj<</Type/Catalog/Pages 2 0 R>>endobj
2 0 obj<</Type/Pages/Kids[3 0 R]/Count 1>>endobj
3 0 obj<</Type/Page/Parent 2 0 R/MediaBox[0 0 300 144]/Contents 4 0 R/Resources<</Font<</F1 5 0 R>>>>>>endobj
4 0 obj<</Length 53>>stream
BT /F1 18 Tf 20 100 Td (Hold on to the railing.) Tj ET
endstream endobj
5 0 obj<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>endobj
trailer<</Root 1 0 R>>
`;
