/** What the desktop shell puts into the page before the application starts. */
export interface DesktopShell {
  send(message: string, data?: unknown): void;
  on(message: string, callback: (data: any) => void): void;
  invoke<T = any>(message: string, data?: unknown): Promise<T>;
  platform: 'darwin' | 'win32' | 'linux';
  /** The language that the system tells the shell. */
  locale?: string;
}

declare global {
  interface Window {
    cordova?: unknown;
    desktopShell?: DesktopShell;
    handleOpenURL?: (url: string) => void;
    skipLocalNotificationReady?: boolean;
  }

  interface Navigator {
    /** Only on Android. */
    app?: { overrideBackbutton(isOurs: boolean): void };
  }
}

export function desktopShell(): DesktopShell | undefined {
  return globalThis.window?.desktopShell;
}

/** Whether the device bridge is there, and with it the real plugins. */
export function isDevice(): boolean {
  return !!globalThis.window?.cordova && !desktopShell();
}
