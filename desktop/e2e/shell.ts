import { type ChildProcess, spawn, spawnSync } from 'node:child_process';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { type Browser, type Page, chromium } from '@playwright/test';

import { findChromium } from '../../tools/chromium';
import { SHELL } from '../../tools/desktop';

/** More options for the browser. */
export const FLAGS = [
  '--headless=new',
  '--remote-debugging-port=0',
  '--use-fake-device-for-media-stream',
  // Tests run where no sandbox can be made.
  '--no-sandbox',
];
const ADDRESS = 'http://calvenor.localhost/';

/** A computer on which the application is installed: starts the shell as a user does, without a screen. */
export class Desktop {
  private readonly home = mkdtempSync(join(tmpdir(), 'calvenor-desktop-'));
  private readonly started: ChildProcess[] = [];
  private connection?: Browser;

  /** Runs the shell until it ends. */
  async run(env: NodeJS.ProcessEnv = {}, ...options: string[]): Promise<{ code: number | null; errors: string }> {
    const shell = this.start(env, options);
    let errors = '';
    shell.stderr!.on('data', (data) => (errors += data));

    return new Promise((resolve) => shell.on('close', (code) => resolve({ code, errors })));
  }

  /** Starts the shell, and gives the page of the application. */
  async open(...options: string[]): Promise<{ shell: ChildProcess; app: Page; browser: Browser }> {
    const portFile = join(this.profile, 'DevToolsActivePort');
    rmSync(portFile, { force: true });
    const shell = this.start({}, options);
    const port = await waitFor(() => existsSync(portFile) && /^\d+(?=\n)/.exec(readFileSync(portFile, 'utf8'))?.[0]);
    const browser = (this.connection = await chromium.connectOverCDP(`http://127.0.0.1:${port}`));
    const app = await waitFor(() =>
      browser
        .contexts()[0]
        .pages()
        .find((page) => page.url() === ADDRESS),
    );

    return { shell, app, browser };
  }

  /** What the system was told to open: files, folders and pages. */
  get opened(): string[] {
    const list = join(this.home, 'opened');

    return existsSync(list) ? readFileSync(list, 'utf8').trim().split('\n') : [];
  }

  /** Ids of the programs that still work with the user's data. */
  get running(): string[] {
    const { stdout } = spawnSync('pgrep', ['-f', this.home], { encoding: 'utf8' });

    return stdout.split('\n').filter(Boolean);
  }

  /** Resolves when nothing runs any more. */
  async ended(): Promise<void> {
    await waitFor(() => !this.running.length);
  }

  async remove(): Promise<void> {
    await this.connection?.close();
    this.started.forEach((shell) => shell.kill());
    await this.ended();
    rmSync(this.home, { recursive: true, force: true, maxRetries: 5 });
  }

  get profile(): string {
    return join(this.home, 'Calvenor/profile');
  }

  start(env: NodeJS.ProcessEnv = {}, options: string[] = []): ChildProcess {
    const programs = join(this.home, 'programs');
    mkdirSync(programs, { recursive: true });
    writeFileSync(join(programs, 'xdg-open'), `#!/bin/sh\necho "$1" >> '${this.home}/opened'\n`, { mode: 0o755 });
    const shell = spawn(process.execPath, [join(SHELL, 'main.mjs'), ...options], {
      stdio: ['ignore', 'ignore', 'pipe'],
      env: {
        ...process.env,
        PATH: `${programs}:${process.env['PATH']}`,
        CALVENOR_HOME: this.home,
        CHROMIUM: findChromium(),
        BROWSER_FLAGS: FLAGS.join(' '),
        ...env,
      },
    });
    this.started.push(shell);

    return shell;
  }
}

async function waitFor<T>(find: () => T | undefined | false | null): Promise<T> {
  for (;;) {
    const found = find();
    if (found) {
      return found;
    }
    await new Promise((resolve) => setTimeout(resolve, 50));
  }
}
