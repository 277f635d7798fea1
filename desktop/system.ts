import { spawn } from 'node:child_process';
import { dirname } from 'node:path';

import { text } from './texts';

/** Files that programs only read. Others could run: the user sees where they are. */
const DOCUMENT =
  /\.(pdf|epub|rtf|txt|csv|md|(doc|xls|ppt)x?|od[tspg]|pages|numbers|key|(png|jpe?g|gif|webp|avif|bmp|tiff?|heic)|(mp[34]|m4[av]|ogg|og[av]|opus|wav|flac|webm|mov|avi|mkv)|zip)$/i;

/** Opens a page in the user's own browser. */
export function openExternal(address: string): Promise<void> {
  if (!/^https?:/i.test(address)) {
    return Promise.reject(new Error('Only pages of the web open in the browser'));
  }

  return openInSystem(address);
}

/** Opens a saved file in the program that the system has for it, or its folder. */
export function openFile(path: string): Promise<void> {
  return DOCUMENT.test(path) ? openInSystem(path) : showFile(path);
}

/** Shows the folder in which it lies. */
export function showFile(path: string): Promise<void> {
  return openInSystem(dirname(path));
}

function openInSystem(target: string): Promise<void> {
  switch (process.platform) {
    case 'darwin':
      return start('open', target);
    case 'win32':
      return start('rundll32', 'url.dll,FileProtocolHandler', target);
    default:
      return start('xdg-open', target);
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
