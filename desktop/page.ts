import type { DesktopMessages, DesktopShell } from '../src/platform/environment';

/** What the shell tells the page beforehand, in front of this script. */
export type PageValues = Pick<DesktopShell, 'platform' | 'locale'> & { origin: string };
/** A command, as it goes to the shell. */
export interface PageCommand {
  id: number;
  name: string;
  data: unknown[];
}
/** What comes from the shell: the answer to a command, or a message. */
export type ShellEvent =
  { id: number; result?: unknown; error?: string } | { message: keyof DesktopMessages; data?: unknown };

declare const VALUES: PageValues;
declare global {
  interface Window {
    shellPort?: (command: string) => void;
  }
}

/** Runs in each page and frame before their own scripts, and offers the shell to the application alone. */
function offerShell(post: (command: string) => void): void {
  const listeners = new Map<string, ((data: any) => void)[]>();
  const early: { message: string; data?: unknown }[] = [];
  const calls = new Map<number, { resolve(result: any): void; reject(error: Error): void }>();
  let lastCall = 0;

  const receive = ({ message, data }: { message: string; data?: unknown }): void => {
    const interested = listeners.get(message);
    if (interested) {
      interested.forEach((listener) => listener(data));
    } else {
      early.push({ message, data });
    }
  };
  addEventListener('desktop-shell', (event) => {
    const told = (event as CustomEvent<ShellEvent>).detail;
    if ('message' in told) {
      receive(told);
    } else if (told.error !== undefined) {
      calls.get(told.id)?.reject(new Error(told.error));
    } else {
      calls.get(told.id)?.resolve(told.result);
    }
  });
  addEventListener('focus', () => listeners.get('coreAppFocused')?.forEach((listener) => listener(undefined)));

  window.desktopShell = {
    platform: VALUES.platform,
    locale: VALUES.locale,
    invoke: (name, ...data) =>
      new Promise((resolve, reject) => {
        calls.set(++lastCall, { resolve, reject });
        post(JSON.stringify({ id: lastCall, name, data } satisfies PageCommand));
      }),
    on: (message, listener) => {
      listeners.set(message, [...(listeners.get(message) ?? []), listener]);
      early.splice(0).forEach(receive);
    },
  };
}

const { shellPort } = window;
delete window.shellPort;
if (shellPort && window === window.top && location.origin === VALUES.origin) {
  offerShell(shellPort);
}
