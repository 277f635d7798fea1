/*
 * Draws each icon as SVG in a browser and saves a picture of it in `src/assets/img/files`. `ICONS`
 * gives a file type its colour and sign, which `sheet` puts on a page with a folded corner, while
 * `FOLDERS` holds finished drawings that go past it. One browser page shows them all in turn, so
 * each has to be complete and saved before the next takes its place.
 */
import { mkdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';

import { chromium } from '@playwright/test';

import { findChromium } from './chromium';
import { ROOT } from './files';

/** Draws the icons of file types. Run it after a change here: `npx tsx tools/file-icons.ts`. */
const FOLDER = join(ROOT, 'src/assets/img/files');
/**
 * It goes into the page as data, so the page has no file to load. The one file holds the weights
 * from 200 to 800, of which the short names use the boldest.
 */
const FONT = join(
  ROOT,
  'node_modules/@fontsource-variable/atkinson-hyperlegible-next/files/atkinson-hyperlegible-next-latin-wght-normal.woff2',
);

/** Lines in a square of 24, white on the sheet. */
const SIGNS = {
  lines: '<path d="M4 6h16M4 11h16M4 16h10"/>',
  rich: '<path d="M4 5h9M4 10h16M4 14h16M4 18h11M17 5h3"/>',
  picture: '<circle cx="8" cy="7" r="2.2"/><path d="m2 19 6.5-7 4.5 4.5 3-3L22 19z"/>',
  note: '<path d="M9 18V5l10-2v13"/><ellipse cx="6.5" cy="18" rx="2.7" ry="2.2"/><ellipse cx="16.5" cy="16" rx="2.7" ry="2.2"/>',
  film: '<path d="M7 4.5v15l12-7.5z" fill="#fff"/>',
  grid: '<path d="M3 5h18v14H3zM3 10h18M3 14.5h18M9.5 5v14"/>',
  slides: '<path d="M3 4h18M5 4v11h14V4M12 15v5M8.5 20h7M9 11.5V9M12 11.5V7M15 11.5V8.5"/>',
  bars: '<path d="M4 20h16M6.5 16.5V11M12 16.5V5M17.5 16.5V8.5"/>',
  zip: '<path d="M12 2v2.5M12 7v2.5M12 12v2"/><rect x="9" y="14" width="6" height="7" rx="1.5"/>',
  code: '<path d="m8 6-6 6 6 6M16 6l6 6-6 6M13.5 4l-3 16"/>',
  tags: '<path d="m8 6-6 6 6 6M16 6l6 6-6 6"/>',
  globe: '<circle cx="12" cy="12" r="9"/><path d="M3 12h18M12 3c-5 5-5 13 0 18M12 3c5 5 5 13 0 18"/>',
  store: '<ellipse cx="12" cy="5.5" rx="8" ry="3"/><path d="M4 5.5v13c0 4 16 4 16 0v-13M4 12c0 4 16 4 16 0"/>',
  root: '<path d="m2 13 3-1 4 8L14 4h8M15 11l6 7M21 11l-6 7"/>',
  pen: '<path d="m4 20 1.5-5L16 4.5l3.5 3.5L9 18.5zM13.5 7l3.5 3.5"/>',
  book: '<path d="M12 6C9 4 6 4 3 5v14c3-1 6-1 9 1 3-2 6-2 9-1V5c-3-1-6-1-9 1zM12 6v14"/>',
  page: '<path d="M3 4h18v16H3zM3 9h18M9 9v11M12.5 13h5.5M12.5 16.5h5.5"/>',
  ideas:
    '<circle cx="12" cy="12" r="3.5"/><circle cx="4.5" cy="5" r="2"/><circle cx="19.5" cy="5" r="2"/><circle cx="12" cy="21" r="2"/><path d="m6 6.5 3.5 3M18 6.5l-3.5 3M12 15.5V19"/>',
  cap: '<path d="M1 9.5 12 4l11 5.5L12 15zM6 12.5v5c3 3 9 3 12 0v-5M22.5 10v6"/>',
  bolt: '<path d="M13 2 5 13.5h6L10 22l9-12h-6.5z"/>',
  question: '<path d="M8 8.5C8 3 17 3 16.5 8.5c0 3.5-4.5 3.5-4.5 7M12 20v.1"/>',
};

/**
 * Names and colours belong together by position alone: a new one has to go to the same place in
 * both lists.
 */
const [BLUE, GREEN, ORANGE, TEAL, VIOLET, RED, BROWN, SLATE, INDIGO] = [
  '#2f6db5',
  '#23804a',
  '#b8590f',
  '#0d7a6b',
  '#7a4bb0',
  '#b3362e',
  '#8a6420',
  '#55666f',
  '#4555a8',
];

/** A sign, or a short name where the type is known by it. */
const ICONS: Record<string, [colour: string, sign: keyof typeof SIGNS | Uppercase<string>]> = {
  archive: [BROWN, 'zip'],
  audio: [VIOLET, 'note'],
  avi: [RED, 'AVI'],
  base: [INDIGO, 'store'],
  bmp: [TEAL, 'BMP'],
  calc: [GREEN, 'grid'],
  chart: [GREEN, 'bars'],
  database: [INDIGO, 'store'],
  document: [BLUE, 'rich'],
  draw: [ORANGE, 'pen'],
  eps: [ORANGE, 'EPS'],
  epub: [TEAL, 'book'],
  flash: [RED, 'bolt'],
  gif: [TEAL, 'GIF'],
  html: [SLATE, 'globe'],
  image: [TEAL, 'picture'],
  impress: [ORANGE, 'slides'],
  isf: [VIOLET, 'ideas'],
  jpeg: [TEAL, 'JPG'],
  markup: [SLATE, 'tags'],
  math: [INDIGO, 'root'],
  mp3: [VIOLET, 'MP3'],
  mpeg: [RED, 'film'],
  oth: [SLATE, 'page'],
  pdf: [RED, 'PDF'],
  png: [TEAL, 'PNG'],
  powerpoint: [ORANGE, 'slides'],
  psd: [BLUE, 'PSD'],
  publisher: [TEAL, 'page'],
  quicktime: [RED, 'film'],
  sourcecode: [SLATE, 'code'],
  spreadsheet: [GREEN, 'grid'],
  tarnel: [TEAL, 'cap'],
  text: [SLATE, 'lines'],
  tiff: [TEAL, 'TIF'],
  unknown: [SLATE, 'question'],
  video: [RED, 'film'],
  wav: [VIOLET, 'WAV'],
  wmv: [RED, 'WMV'],
  writer: [BLUE, 'rich'],
};

/**
 * Set on the group around a sign, so its shapes inherit all of this unless they say otherwise, as
 * the triangle of `film` does with its own fill.
 */
const LINE = 'fill="none" stroke="#fff" stroke-width="2.2" stroke-linecap="round" stroke-linejoin="round"';

/**
 * Whatever is no key of `SIGNS` is written out as text. The keys are in small letters and the
 * short names in capitals, so the two can't be mixed up. A sign of 24 grows to 27 and starts at
 * 18.5, which puts its middle at 32, where the text is centred too.
 */
function sheet(colour: string, sign: string): string {
  const content =
    sign in SIGNS
      ? `<g transform="translate(18.5 24) scale(1.125)" ${LINE}>${SIGNS[sign as keyof typeof SIGNS]}</g>`
      : `<text x="32" y="43" text-anchor="middle" fill="#fff" font-family="Icon" font-weight="800" font-size="15">${sign}</text>`;

  // The outline runs from 10 to 54 across, with the upper right corner cut off between (37, 3) and
  // (54, 20). The second path lays the fold there, half transparent, so it takes on a lighter tone
  // of any colour.
  return `<path d="M16 3h21l17 17v35a6 6 0 0 1-6 6H16a6 6 0 0 1-6-6V9a6 6 0 0 1 6-6z" fill="${colour}"/>
    <path d="M37 3l17 17H41a4 4 0 0 1-4-4z" fill="#fff" fill-opacity=".45"/>${content}`;
}

/**
 * The keys become file names, as those of `ICONS` do, so a name may be in only one of the two
 * lists.
 */
const FOLDERS: Record<string, string> = {
  folder: `<path d="M10 10h14l6 7h24a5 5 0 0 1 5 5v27a5 5 0 0 1-5 5H10a5 5 0 0 1-5-5V15a5 5 0 0 1 5-5z" fill="${BROWN}"/>
    <path d="M5 25h54v24a5 5 0 0 1-5 5H10a5 5 0 0 1-5-5z" fill="#d9a441"/>`,
  'folder-open': `<path d="M10 10h14l6 7h22a5 5 0 0 1 5 5v27H5V15a5 5 0 0 1 5-5z" fill="${BROWN}"/>
    <path d="M14 28h46a3 3 0 0 1 3 4l-6 19a4 4 0 0 1-4 3H7a3 3 0 0 1-3-4l6-19a4 4 0 0 1 4-3z" fill="#d9a441"/>`,
};

mkdirSync(FOLDER, { recursive: true });
const browser = await chromium.launch({ executablePath: findChromium() });
/**
 * With two pixels for each unit, the files are 128 pixels wide, although their names end in 64.
 */
const page = await browser.newPage({ viewport: { width: 64, height: 64 }, deviceScaleFactor: 2 });
const drawings = {
  ...FOLDERS,
  ...Object.fromEntries(Object.entries(ICONS).map(([name, icon]) => [name, sheet(...icon)])),
};

for (const [name, drawing] of Object.entries(drawings)) {
  await page.setContent(`<style>
      @font-face { font-family: Icon; src: url(data:font/woff2;base64,${readFileSync(FONT, 'base64')}); font-weight: 200 800 }
      body { margin: 0 }
    </style><svg width="64" height="64" viewBox="0 0 64 64" style="display: block">${drawing}</svg>`);
  // Text may be drawn in another font until this one is ready. The empty result keeps the browser
  // from sending its set of fonts back.
  await page.evaluate(() => document.fonts.ready.then(() => undefined));
  // Without this option the area around the sheet would be white instead of transparent.
  await page.screenshot({ path: join(FOLDER, `${name}-64.png`), omitBackground: true });
}
await browser.close();
