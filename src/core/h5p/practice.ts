/*
 * Gives the practice site its packages: a course whose texts embed them, the function that hands
 * out their files, and the pages that play and replace them. A text embeds `/h5p/embed`, which
 * looks at the user, keeps the content in `played` under a new key and leads on to `/h5p/play/`,
 * where the key alone opens the files. Each package is in `world.files` twice, as uploaded and
 * under `EXPORTS`, and `addPackage` has to write both.
 */
import { randomBytes } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { createRequire } from 'node:module';
import { dirname, join, normalize } from 'node:path';

import { type PracticeContext, definePractice, enterModule, may } from '@site/practice';
import { readBody, sendContent } from '@site/server';
import type { PracticeFile, PracticeWorld } from '@site/world';

import { type PracticeContent, folderOf, pack, pageOf } from './practice/content';
import { getFilm } from './practice/film';
import { COLUMN, FILM, NEWER_TEXT, QUESTION, STARS, TEXT, THIEF } from './practice/libraries';
import type {} from './server';

/**
 * `findPackage` takes a file for a package only if it has this field.
 */
declare module '@site/world' {
  interface PracticeFile {
    /** What a package plays. */
    h5p?: PracticeContent;
  }
}

/** Where the site keeps the packages that it answers for. */
const EXPORTS = 'core_h5p/export/';
const TYPE = 'application/zip';
/**
 * By the ending of a file's name. Others go out as `application/octet-stream`.
 */
const TYPES: Record<string, string> = {
  css: 'text/css',
  js: 'text/javascript',
  svg: 'image/svg+xml',
  webm: 'video/webm',
  woff2: 'font/woff2',
};
/**
 * The folder of the library's entry file. An ES module has no `require` of its own to find it
 * with.
 */
const PLAYER = dirname(createRequire(import.meta.url).resolve('h5p-standalone'));

/** Contents that somebody plays, by the keys that open their files. Who has begun with one goes on with it. */
const played = new Map<string, PracticeContent>();

/** Packages that play in texts. */
export default definePractice({
  rights: { 'h5p:replace': ['teacher'] },
  laterFunctions: ['core_h5p_get_trusted_h5p_file'],

  functions: {
    // A package that isn't found and one that is marked as untrusted get the same answer: no file
    // and a warning, not an error.
    core_h5p_get_trusted_h5p_file: ({ url }, context) => {
      const found = findPackage(new URL(url), context);
      if (!found || found.file.h5p!.isUntrusted) {
        return { files: [], warnings: [{ warningcode: 'untrusted', message: 'Nobody answers for this package.' }] };
      }
      const { content, timemodified } = context.world.files.get(EXPORTS + found.path)!;

      return {
        files: [
          {
            filename: found.path.split('/').pop(),
            fileurl: context.site.fileUrl(EXPORTS + found.path),
            filesize: (content as () => Buffer)().length,
            timemodified,
            mimetype: TYPE,
          },
        ],
        warnings: [],
      };
    },
  },

  pages: {
    /** What texts embed. */
    '/h5p/embed': (request, response, context, url) => {
      const user = context.site.signedIn(request);
      // Without a user nothing is looked up, and the answer is the same 403 as for an unknown
      // package.
      const found = user && findPackage(url, { ...context, user });
      if (!found) {
        response.writeHead(403, { 'Content-Type': 'text/plain' }).end('You have to sign in to see this.');

        return;
      }
      const key = randomBytes(16).toString('hex');
      // The content itself is kept, not its path. `replacePackage` puts a new object into the
      // world, so a page that is already open goes on with the old one.
      played.set(key, found.file.h5p!);
      response.writeHead(303, { Location: `/h5p/play/${key}/index.html${url.search}` }).end();
    },

    '/h5p/play/*': (request, response, _, url) => {
      // `/h5p/play/KEY/content/films/harbour.webm` gives the key and `content/films/harbour.webm`.
      // The three parts before the key are skipped.
      const [, , , key, ...names] = url.pathname.split('/').map(decodeURIComponent);
      const content = played.get(key);
      const path = names.join('/');
      if (content && path === 'index.html') {
        response.writeHead(200, {
          'Content-Type': 'text/html; charset=utf-8',
          // Others have written the scripts: they must not have the site to themselves.
          'Content-Security-Policy': 'sandbox allow-scripts allow-forms allow-popups',
          'Referrer-Policy': 'no-referrer',
        });
        response.end(pageOf(content, url.searchParams));

        return;
      }
      const file = content && fileOf(content, path);
      if (file) {
        const mimetype = TYPES[path.split('.').pop()!] ?? 'application/octet-stream';
        sendContent(request, response, { content: file, mimetype, timemodified: 0 });
      } else {
        response.writeHead(404).end();
      }
    },

    /** Where a teacher puts a new version in the place of a package. */
    '/h5p/desk': async (request, response, context, url) => {
      const user = context.site.signedIn(request);
      const found = user && findPackage(url, { ...context, user });
      const place = found && context.world.getModule(found.file.cmid!);
      // Finding the package isn't enough here: the user also needs the right to replace it in its
      // activity.
      if (!place || !may('h5p:replace', place, { ...context, user })) {
        response.writeHead(403).end();

        return;
      }
      // The form has no fields, so the body is read and dropped. The same page follows, and the
      // button can be pressed again.
      if (request.method === 'POST') {
        await readBody(request);
        replacePackage(context.world, found.path);
      }
      response.setHeader('Content-Type', 'text/html; charset=utf-8');
      response.end(
        '<!doctype html><title>A package</title><form method="post"><button>Put a new version in its place</button></form>',
      );
    },
  },

  content(world) {
    const { id } = world.addCourse({ fullname: 'Learning by playing', sections: ['General', 'On board', 'Others'] });
    // The order counts: the module gets its id only when it is added, and the files need that id
    // afterwards, because `findPackage` enters the activity by it.
    const addPage = (section: number, name: string, contents: Record<string, PracticeContent>, words = ''): void => {
      const files = Object.entries(contents).flatMap(([path, content]) => addPackage(world, path, content));
      const frames = Object.entries(contents).map(([path, { title }]) => `<h4>${title}</h4>${embed(path, title)}`);
      const data = { content: words + frames.join('') };
      const { id: cmid } = world.addModule(id, section, { modname: 'page', name, data });
      // They belong to its text, and aren't listed among its files.
      files.forEach((path) => (world.files.get(path)!.cmid = cmid));
    };

    addPage(1, 'Knots', { 'ship/knots.h5p': KNOTS, 'ship/sea.h5p': SEA }, '<p>Try it with a rope in your hand.</p>');
    addPage(1, 'The harbour on film', {
      'ship/harbour.h5p': {
        title: 'A morning in the harbour',
        libraries: [FILM],
        params: { film: [{ path: 'films/harbour.webm', mime: 'video/webm' }] },
        files: { 'films/harbour.webm': getFilm },
      },
    });
    // `right` is an index from 0: 'What is 1 and one?' offers 1 and 2, and index 1 is the 2.
    addPage(
      1,
      'Thirty questions',
      Object.fromEntries(
        Array.from({ length: 30 }, (_, index) => [
          `ship/questions/${index + 1}.h5p`,
          {
            title: `Question ${index + 1}`,
            libraries: [TEXT, QUESTION],
            params: {
              question: `What is ${index + 1} and one?`,
              answers: [`${index + 1}`, `${index + 2}`],
              right: 1,
            },
          },
        ]),
      ),
    );
    // The tests pick the first two by their place, so new ones belong at the end.
    addPage(2, 'What others have made', {
      'guest/news.h5p': {
        title: 'With a newer library',
        libraries: [NEWER_TEXT],
        params: { text: '<p>This one has brought a newer patch.</p>' },
      },
      'guest/thief.h5p': {
        title: 'A thief',
        libraries: [THIEF],
        params: { others: ['../../ship/knots/index.html', 'content/../../index.html', '/stored/sites'] },
      },
      'guest/broken.h5p': { title: 'A broken one', libraries: [TEXT], params: {}, isBroken: true },
      'guest/upload.h5p': {
        title: 'From a learner',
        libraries: [{ ...NEWER_TEXT, patchVersion: 9 }],
        params: { text: '<p>Nobody has looked at my scripts.</p>' },
        isUntrusted: true,
      },
    });
  },
});

/**
 * `replacePackage` looks for 'The bowline' in these params. Without those words a new version
 * would look like the old one.
 */
const KNOTS: PracticeContent = {
  title: 'The bowline',
  libraries: [TEXT, QUESTION, STARS, COLUMN],
  params: {
    parts: [
      {
        library: 'Practice.Text 1.0',
        params: { text: '<h2>The bowline</h2><p>It makes a loop that *never* slips, and opens easily.</p>' },
      },
      {
        library: 'Practice.Question 1.0',
        params: {
          question: 'Where does the rabbit go <b>first</b>?',
          answers: ['Out of its hole', 'Round the tree', 'Back into its hole'],
          right: 0,
        },
      },
    ],
  },
};

const SEA: PracticeContent = {
  title: 'البحر',
  libraries: [TEXT, QUESTION],
  params: { question: 'ما لون البحر في الصورة؟', answers: ['أزرق', 'أخضر', 'أحمر'], right: 0 },
};

/** The markup with which a text shows a package. */
function embed(path: string, title: string): string {
  // The encoding also changes the mark for the site, to `%40%40SITE%40%40`. `findPackage` needs
  // the site's real address in this parameter, so both forms have to be filled in.
  const file = encodeURIComponent(`@@SITE@@/pluginfile/${path}`);

  return `<p><iframe src="@@SITE@@/h5p/embed?url=${file}&amp;export=1" width="800" height="450" title="${title}" allowfullscreen></iframe></p>`;
}

/** @returns The paths of its files: the one that was uploaded, and the one that the site gives out. */
export function addPackage(world: PracticeWorld, path: string, h5p: PracticeContent): string[] {
  // Packed when somebody first asks, and then shared by both entries.
  let packed: Buffer | undefined;
  const known = world.files.get(path);
  // A new version keeps the activity of the one before. A new package has none until `addPage`
  // sets it.
  const options = { mimetype: TYPE, timemodified: world.time, cmid: known?.cmid };
  const content = (): Buffer => (packed ??= pack(h5p));
  // Nobody gets it but through the function that looks at who has made it.
  world.files.set(path, { ...options, content, h5p, allowed: () => false });
  // Without `h5p`, so an address of this copy can't be embedded.
  world.files.set(EXPORTS + path, { ...options, content });

  return [path, EXPORTS + path];
}

/** Another version of the same package, whose title tells it apart. */
export function replacePackage(world: PracticeWorld, path: string): void {
  const { h5p, cmid } = world.files.get(path)!;
  // Working on the JSON reaches texts at any depth. The pattern also fits its own result, so it
  // can be repeated: 'The bowline', 'The new bowline', 'The new new bowline'.
  const text = JSON.stringify(h5p!.params).replace(/The (new )*bowline/g, (title) => title.replace('The', 'The new'));
  addPackage(world, path, { ...h5p!, params: JSON.parse(text) });
  // The activity changes together with its package, so both carry the same time.
  world.getModule(cmid!)!.module.timemodified = world.time;
}

/** The package that an address embeds, for those who may open the activity around it. */
function findPackage(url: URL, context: PracticeContext): { path: string; file: PracticeFile } | undefined {
  const address = url.searchParams.get('url') ?? '';
  const start = `${context.site.url}/pluginfile/`;
  // What follows `/pluginfile/` is the key in `world.files`, such as `ship/knots.h5p`.
  const path = address.startsWith(start) ? decodeURIComponent(address.slice(start.length)) : '';
  const file = context.world.files.get(path);
  if (!file?.h5p) {
    return undefined;
  }
  // The result isn't used, so a refusal can only reach the caller as an error.
  enterModule(file.cmid!, context);

  return { path, file };
}

/**
 * The first part of the path chooses the source: `player` reads from the disk, `content` from the
 * package's own files, and anything else from its libraries.
 */
function fileOf({ libraries, files = {} }: PracticeContent, path: string): Buffer | undefined {
  const [folder, ...names] = path.split('/');
  if (folder === 'player') {
    // With the slash in front, `normalize` drops each `..` that would lead above `PLAYER`:
    // `/../a.js` becomes `/a.js`.
    return readFileSync(join(PLAYER, normalize(`/${names.join('/')}`)));
  }
  if (folder === 'content') {
    // These are functions too, so a film is only made when it is asked for.
    return files[names.join('/')]?.();
  }
  // The second part names the library's folder, and the rest is the path in it.
  const library = libraries.find((candidate) => folderOf(candidate) === names[0]);
  const content = library?.files[names.slice(1).join('/')];

  // Compared with `undefined`, because an empty file is still a file.
  return content === undefined ? undefined : Buffer.from(content);
}
