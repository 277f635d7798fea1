import { desktopShell } from './environment';

/** Opens an address outside the application, in the system's browser or in whatever the system uses for it. */
export function openExternally(url: string): void {
  const shell = desktopShell();
  if (shell) {
    shell.send('openExternal', url);
  } else {
    // The page that opens must not reach back into the application.
    window.open(url, '_system', 'noopener,noreferrer');
  }
}
