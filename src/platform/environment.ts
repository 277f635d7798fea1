/** What the application asks its desktop shell for. A shell that offers the same can take the place of ours. */
export interface DesktopCommands {
  /** Opens a page of the web in the user's own browser. */
  openExternal(address: string): void;
  getBadgeCount(): number;
  /** Tells whether the application's icon shows the number. */
  setBadgeCount(count: number): boolean;
  openWindow(window: DesktopWindow): void;
  setWindowState(window: Pick<DesktopWindow, 'id' | 'state'>): void;
  /** Gives the result of a script that runs in the page of a window. */
  runInWindow(script: { id: string; code: string }): unknown;
  closeWindow(id: string): void;
}

/** What the desktop shell tells the application. */
export interface DesktopMessages {
  /** With the link that has opened the application. */
  coreAppLaunched: string;
  coreAppFocused: undefined;
  windowChanged: DesktopWindowChange;
}

/** A window beside the application for pages of sites. These windows share their cookies, and the application has others. */
export interface DesktopWindow {
  /** Chosen by the application. */
  id: string;
  url: string;
  width: number;
  height: number;
  state: 'normal' | 'minimized' | 'fullscreen';
  /** Without the cookies of the windows before it. */
  clearCookies: boolean;
  userAgent?: string;
}

export interface DesktopWindowChange {
  id: string;
  type: 'loadstart' | 'loadstop' | 'exit';
  url: string;
}

/** What the desktop shell puts into the page before the application starts. */
export interface DesktopShell {
  platform: 'darwin' | 'win32' | 'linux';
  /** The language that the system tells the shell. */
  locale?: string;
  invoke<N extends keyof DesktopCommands>(
    command: N,
    ...data: Parameters<DesktopCommands[N]>
  ): Promise<ReturnType<DesktopCommands[N]>>;
  on<N extends keyof DesktopMessages>(message: N, listener: (data: DesktopMessages[N]) => void): void;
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
