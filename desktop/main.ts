import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { fileURLToPath } from 'node:url';

import { Application } from './application';
import { choiceIn, findBrowsers, profileOf } from './installed-browsers';
import { Launches } from './launches';
import { becomeOnlyOne } from './only-one';
import { serve } from './server';
import { showProblem } from './system';
import { text } from './texts';

/** Where programs of the user's keep their data. */
const PARENTS: Partial<Record<NodeJS.Platform, string>> = {
  darwin: 'Library/Application Support',
  win32: 'AppData/Local',
};
const LINK = /^calvenor:\/\//i;

const here = dirname(fileURLToPath(import.meta.url));
const launches = new Launches();
let application: Application | undefined;

async function run(): Promise<void> {
  const parent = process.env['CALVENOR_HOME'] ?? join(homedir(), PARENTS[process.platform] ?? '.config');
  const folder = join(parent, 'Calvenor');
  mkdirSync(folder, { recursive: true, mode: 0o700 });

  const link = process.argv.slice(2).find((argument) => LINK.test(argument)) ?? '';
  if (!(await becomeOnlyOne(folder, link, (other) => launches.add(other)))) {
    return;
  }
  launches.add(link);

  const browsers = findBrowsers(folder);
  if (!browsers.length) {
    throw text('nobrowser');
  }
  const hostRules = await serve(join(here, '../www'));
  for (const program of browsers) {
    if (await show(program, folder, hostRules)) {
      return;
    }
  }
  const hasDisplay = process.platform !== 'linux' || process.env['DISPLAY'] || process.env['WAYLAND_DISPLAY'];
  throw text(hasDisplay ? 'oldbrowser' : 'nodisplay');
}

/** Resolves when the last window is closed, with whether the browser has shown the application at all. */
async function show(program: string, folder: string, hostRules: string): Promise<boolean> {
  let isShown = false;
  while (!launches.isEmpty) {
    isShown = false;
    application = new Application({
      program,
      profile: profileOf(program, folder),
      hostRules,
      pageScript: readFileSync(join(here, 'page.js'), 'utf8'),
      launches,
      shown: () => {
        isShown = true;
        writeFileSync(choiceIn(folder), program);
      },
    });
    await application.ended;
    if (!isShown) {
      return false;
    }
  }

  return isShown;
}

for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) {
  process.on(signal, () => application?.close());
}
run()
  .then(() => process.exit(0))
  .catch(async (error) => {
    await showProblem(typeof error === 'string' ? error : `${text('failed')}\n${error.message}`);
    process.exit(1);
  });
