import { type Observable, first, interval, of } from 'rxjs';

import { desktopShell, isDevice } from './environment';

/** Schemes that would run or show something inside the application, or start a program. */
const DANGEROUS = /^\s*(javascript|vbscript|data|blob|file|filesystem):/i;

const WEB = /^https?:/i;

/** A window beside the application, made by the browser. */
export interface ExternalWindow {
  close(): void;
  /** Emits once when the window has gone; at once when the browser didn't let it open. Only who waits for it has it watched. */
  closed: Observable<unknown>;
  isBlocked: boolean;
}

/**
 * Opens an address outside the application, in the system's browser or in whatever the system uses for it. An address
 * that is still being worked out may be given as a promise: the browser only lets a tap open a window.
 */
export async function openExternally(url: string | Promise<string>): Promise<void> {
  const shell = desktopShell();

  if (shell || isDevice() || (typeof url === 'string' && !WEB.test(url))) {
    const address = await url;
    if (DANGEROUS.test(address)) {
      return;
    }
    if (isDevice()) {
      ((window as any).cordova.InAppBrowser?.open ?? window.open)(address, '_system');
    } else if (shell && WEB.test(address)) {
      await shell.invoke('openExternal', address);
    } else {
      // Left to the system, as "tel:" and "mailto:" are; no window stays behind.
      Object.assign(document.createElement('a'), { href: address, rel: 'noopener noreferrer' }).click();
    }
  } else {
    openWindow(url);
  }
}

/** Opens a window of the browser whose page can't reach back into the application. */
export function openWindow(url: string | Promise<string>): ExternalWindow {
  const opened = window.open('about:blank', '_blank');
  if (!opened) {
    return { close: () => undefined, closed: of(undefined), isBlocked: true };
  }

  opened.opener = null;
  Promise.resolve(url).then(
    (address) => WEB.test(address) && opened.location.replace(address),
    () => opened.close(),
  );

  return {
    close: () => opened.close(),
    closed: interval(500).pipe(first(() => opened.closed)),
    isBlocked: false,
  };
}
