import { spawn } from 'node:child_process';

import { text } from './texts';

/** Schemes whose programs take any address without harm. */
const HARMLESS = /^(https?|mailto|tel):/i;

/** Opens an address in the program that the system has for it. */
export function openExternal(address: string): Promise<void> {
  if (!HARMLESS.test(address)) {
    return Promise.reject(new Error('The shell opens no such address'));
  }
  switch (process.platform) {
    case 'darwin':
      return start('open', address);
    case 'win32':
      return start('rundll32', 'url.dll,FileProtocolHandler', address);
    default:
      return start('xdg-open', address);
  }
}

/** Tells somebody who may have no terminal before them. */
export async function showProblem(problem: string): Promise<void> {
  console.error(problem);
  if (process.stderr.isTTY) {
    return;
  }
  const title = text('title');
  Object.assign(process.env, { TITLE: title, PROBLEM: problem });
  const dialogs: Record<string, string[][]> = {
    darwin: [
      [
        'osascript',
        '-e',
        'on run {title, problem}',
        '-e',
        'display alert title message problem',
        '-e',
        'end run',
      ].concat(title, problem),
    ],
    win32: [
      [
        'powershell',
        '-NoProfile',
        '-Command',
        'Add-Type -AssemblyName System.Windows.Forms; [Windows.Forms.MessageBox]::Show($env:PROBLEM, $env:TITLE)',
      ],
    ],
    linux: [
      ['zenity', '--error', '--no-markup', `--title=${title}`, `--text=${problem}`],
      ['kdialog', '--title', title, '--error', problem],
      ['notify-send', title, problem],
      ['xmessage', problem],
    ],
  };
  for (const [program = '', ...options] of dialogs[process.platform] ?? []) {
    const isShown = await start(program, ...options).then(
      () => true,
      () => false,
    );
    if (isShown) {
      return;
    }
  }
}

/** Resolves once the program runs. It may outlive this process. */
function start(program: string, ...options: string[]): Promise<void> {
  return new Promise((resolve, reject) => {
    spawn(program, options, { stdio: 'ignore', detached: true }).on('spawn', resolve).on('error', reject).unref();
  });
}
