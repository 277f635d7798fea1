/*
 * Turns one description of a content into either a package archive or the HTML page that plays it.
 * Both take the last library as the main one and name library folders through `folderOf`, so the
 * page's addresses below `libraries/` mirror the folders in the archive. The archive is built by
 * collecting entries by path first, which `zip` then joins.
 */
import { type PracticeLibrary } from './libraries';
import { zip } from './zip';

/** What a package is made of. */
export interface PracticeContent {
  title: string;
  /** The main one comes last, behind those that it needs. */
  libraries: PracticeLibrary[];
  params: object;
  /**
   * By their paths below `content/`. They are functions so that a large file is made only when
   * `pack` runs; `pageOf` doesn't call them.
   */
  files?: Record<string, () => Buffer>;
  /** Its archive lacks the parameters. */
  isBroken?: boolean;
  /** Anybody may have uploaded it, so the site doesn't answer for its scripts. */
  isUntrusted?: boolean;
}

/**
 * The patch version stays out, so two patches of one library share a folder.
 */
export function folderOf({ machineName, majorVersion, minorVersion }: PracticeLibrary): string {
  return `${machineName}-${majorVersion}.${minorVersion}`;
}

export function nameOf(library: PracticeLibrary): string {
  // Only the last hyphen becomes a space, as the lookahead allows none after it: `A-B-1.0` gives
  // `A-B 1.0`.
  return folderOf(library).replace(/-(?=[^-]*$)/, ' ');
}

/** The package as a file. */
export function pack({ title, libraries, params, files = {}, isBroken }: PracticeContent): Buffer {
  // With no libraries this is undefined, and reading its name below throws.
  const main = libraries.at(-1)!;
  const versions = libraries.map(({ machineName, majorVersion, minorVersion }) => ({
    machineName,
    majorVersion,
    minorVersion,
  }));
  const entries: Record<string, string | Buffer> = {
    'h5p.json': JSON.stringify({ title, mainLibrary: main.machineName, preloadedDependencies: versions }),
    'content/content.json': isBroken ? '{"text": "It breaks off' : JSON.stringify(params),
  };
  for (const library of libraries) {
    const { files: own, semantics, ...about } = library;
    const folder = folderOf(library);
    entries[`${folder}/library.json`] = JSON.stringify(about);
    entries[`${folder}/semantics.json`] = JSON.stringify(semantics);
    // A later key wins: of two libraries with the same folder, the second overwrites the files
    // that both have.
    Object.entries(own).forEach(([path, content]) => (entries[`${folder}/${path}`] = content));
  }
  Object.entries(files).forEach(([path, getContent]) => (entries[`content/${path}`] = getContent()));

  return zip(entries);
}

/** The site's own page for a content, below which its files lie. */
export function pageOf({ title, libraries, params, isBroken }: PracticeContent, options: URLSearchParams): string {
  if (isBroken) {
    return '<!doctype html><meta charset="utf-8"><p>This content is damaged.</p>';
  }
  const main = libraries.at(-1)!;
  // Keeps the order of the libraries, so the files of those that others need load first. A library
  // without the list adds nothing.
  const addressesOf = (list: 'preloadedJs' | 'preloadedCss'): string[] =>
    libraries.flatMap((library) => (library[list] ?? []).map(({ path }) => `libraries/${folderOf(library)}/${path}`));
  const shown = (name: string): boolean => options.get(name) === '1';
  // The 1 in `cid-1` has to agree with `data-content-id` in the body, by which the player finds
  // these settings.
  const settings = {
    ajax: {},
    saveFreq: false,
    l10n: { H5P: { fullscreen: 'Full screen', disableFullscreen: 'Leave full screen', embed: 'Embed' } },
    contents: {
      'cid-1': {
        library: nameOf(main),
        jsonContent: JSON.stringify(params),
        displayOptions: { frame: shown('frame'), export: shown('export') },
        metadata: { title },
        contentUserData: [{ state: '{}' }],
      },
    },
  };

  // In its sandbox the page has no origin, and so nothing to store things in.
  return `<!doctype html><html class="h5p-iframe" lang="en"><meta charset="utf-8"><title>${title}</title>
${['player/styles/h5p.css', ...addressesOf('preloadedCss')].map((url) => `<link rel="stylesheet" href="${url}">`).join('')}
<script>
  Object.defineProperty(window, 'localStorage', { value: { getItem: () => null, setItem() {}, removeItem() {} } });
  H5PIntegration = ${JSON.stringify(settings).replace(/</g, '\\u003c')};
  const here = new URL('.', location.href).href;
  Object.assign(H5PIntegration, { url: here, urlLibraries: here + 'libraries' });
  H5PIntegration.contents['cid-1'].contentUrl = here + 'content';
</script>
${['player/frame.bundle.js', ...addressesOf('preloadedJs')].map((url) => `<script src="${url}"></script>`).join('')}
<body><div class="h5p-content" dir="auto" data-content-id="1"></div></body></html>`;
}
