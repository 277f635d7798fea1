import { existsSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { delimiter, dirname, join } from 'node:path';

const { env, platform } = process;
const ON_MAC = ['Google Chrome', 'Microsoft Edge', 'Chromium'];
const ON_WINDOWS = ['Google\\Chrome\\Application\\chrome.exe', 'Microsoft\\Edge\\Application\\msedge.exe'];
const ON_LINUX = ['chromium', 'google-chrome-stable', 'google-chrome', 'microsoft-edge-stable', 'microsoft-edge'];
const SNAP = '/snap/bin/chromium';

/** Programs that can show the application, the best one first. */
export function findBrowsers(folder: string): string[] {
  if (env['CHROMIUM']) {
    return [env['CHROMIUM']];
  }
  const known = choiceIn(folder);
  const found = [...(existsSync(known) ? [readFileSync(known, 'utf8')] : []), ...candidates()];

  return [...new Set(found)].filter((program) => existsSync(program));
}

/** Holds the one that has shown the application before: another may not understand all that it has stored. */
export function choiceIn(folder: string): string {
  return join(folder, 'browser');
}

/** Where a browser keeps what the application stores. */
export function profileOf(program: string, folder: string): string {
  // The system lets it into no hidden folder but its own.
  return program === SNAP ? join(homedir(), 'snap/chromium/common/Calvenor') : join(folder, 'profile');
}

function candidates(): string[] {
  switch (platform) {
    case 'darwin':
      return ON_MAC.map((name) => `/Applications/${name}.app/Contents/MacOS/${name}`);
    case 'win32':
      return [env['ProgramFiles'], env['ProgramFiles(x86)'], env['LocalAppData']].flatMap((parent) =>
        ON_WINDOWS.map((path) => join(parent ?? '', path)),
      );
    default:
      // The last name leads to the snap as well, where that is installed.
      return [...ON_LINUX.map(findOnPath), SNAP, findOnPath('chromium-browser')];
  }
}

function findOnPath(name: string): string {
  const folders = (env['PATH'] ?? '').split(delimiter).filter((folder) => folder !== dirname(SNAP));

  return folders.map((folder) => join(folder, name)).find((path) => existsSync(path)) ?? '';
}
