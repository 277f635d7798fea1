import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

import type { Protocol } from 'devtools-protocol';

import type { DesktopCommands } from '../src/platform/environment';
import { showBadge } from './badge';
import { Browser } from './browser';
import type { Launches } from './launches';
import type { PageCommand, PageValues, ShellEvent } from './page';
import { HOST, ORIGIN, PACKAGES_HOSTS, START } from './server';
import { SiteWindows } from './site-windows';
import { openExternal, openFile, showFile } from './system';
import { locale } from './texts';

const PERMISSIONS: Protocol.Browser.PermissionType[] = [
  'notifications',
  'durableStorage',
  'audioCapture',
  'videoCapture',
  'clipboardReadWrite',
  'geolocation',
];
/** The application keeps accounts itself and has its own languages. Sites that it shows in frames need their cookies. */
const PREFERENCES = {
  credentials_enable_service: false,
  translate: { enabled: false },
  profile: { block_third_party_cookies: false, cookie_controls_mode: 0, password_manager_enabled: false },
};
/** Browsers forget a tap by then. */
const TAP_MS = 5000;
const OWN_DOMAINS = [HOST, `.${HOST}`, PACKAGES_HOSTS.slice(1)];

export interface ApplicationOptions {
  program: string;
  /** Folder in which the browser keeps what the application stores. */
  profile: string;
  /** Where the browser finds the application (`serve`). */
  hostRules: string;
  /** The text of `page.ts`. */
  pageScript: string;
  launches: Launches;
  /** The browser has shown the application. */
  shown(): void;
}

/** The application in a window of a browser, and what the shell does for it. */
export class Application {
  /** Resolves when the browser has ended. */
  readonly ended: Promise<void>;

  private readonly browser: Browser;
  private windows!: SiteWindows;
  /** The main frames of the application's page and of the windows that it has opened for files, by their sessions. */
  private readonly frames = new Map<string, string>();
  /** The session of the application's page. */
  private page?: string;
  /** Where the page's own scripts run, and not those of frames in it. */
  private context?: number;
  private badge = 0;
  /** Until then a folder that opens belongs to the same tap as the last one. */
  private nextFolder = 0;

  private readonly commands: {
    [N in keyof DesktopCommands]: (
      ...data: Parameters<DesktopCommands[N]>
    ) => ReturnType<DesktopCommands[N]> | Promise<ReturnType<DesktopCommands[N]>>;
  } = {
    openExternal,
    openWindow: (window) => this.windows.open(window),
    setWindowState: (window) => this.windows.setState(window),
    runInWindow: ({ id, code }) => this.windows.run(id, code),
    closeWindow: (id) => this.windows.close(id),
    getBadgeCount: () => this.badge,
    setBadgeCount: (count) => {
      const isShown = process.platform === 'linux' && showBadge(count);
      this.badge = isShown ? count : this.badge;

      return isShown;
    },
  };

  constructor(private readonly options: ApplicationOptions) {
    const { profile, program, hostRules } = options;
    try {
      mkdirSync(join(profile, 'Default'), { recursive: true });
      writeFileSync(join(profile, 'Default', 'Preferences'), JSON.stringify(PREFERENCES), { flag: 'wx' });
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EEXIST') {
        throw error;
      }
    }

    this.browser = new Browser(program, [
      `--user-data-dir=${profile}`,
      `--host-rules=${hostRules}`,
      // In a window of this kind no menu offers to remove the application with all that it has stored.
      `--app=${START}`,
      // The window would show a warning of the rules.
      '--test-type',
      '--hide-crash-restore-bubble',
      '--no-first-run',
      '--no-default-browser-check',
      '--disable-sync',
      '--disable-background-networking',
      ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
      ...(process.env['BROWSER_FLAGS']?.split(' ') ?? []),
    ]);
    this.ended = this.browser.ended;
    // What a browser lacks shows at once, and another one may have it.
    this.start().catch(() => this.close());
  }

  close(): void {
    this.browser.close();
  }

  private async start(): Promise<void> {
    const { browser } = this;
    browser.on('Target.attachedToTarget', (target) => this.prepare(target));
    browser.on('Target.detachedFromTarget', ({ sessionId }) => {
      if (sessionId === this.page) {
        // Who opens the application while the browser closes gets a new window after that.
        this.options.launches.handTo(undefined);
        browser.close();
      }
    });
    browser.on('Fetch.requestPaused', (request, session) => this.checkAddress(request, session));
    browser.on('Runtime.bindingCalled', ({ payload, executionContextId }, session) => {
      if (session === this.page && executionContextId === this.context) {
        void this.obey(JSON.parse(payload));
      }
    });

    const { browserContextId } = await browser.send('Target.createBrowserContext');
    this.windows = new SiteWindows(browser, browserContextId, (data) => this.tell({ message: 'windowChanged', data }));
    await browser.send('Browser.grantPermissions', { origin: ORIGIN, permissions: PERMISSIONS });
    // The window has no place where the browser could show what it has saved. What a page of others saves may be anything,
    // in its frame or in a window that it has opened: the user sees where it lies. It can save without being asked to.
    const ofOthers = new Map<string, Promise<boolean>>();
    browser.on('Browser.downloadWillBegin', ({ guid, frameId }) => {
      if (frameId !== this.frames.get(this.page!)) {
        ofOthers.set(
          guid,
          this.mayOpenFolder(frameId).catch(() => false),
        );
      }
    });
    browser.on('Browser.downloadProgress', async ({ guid, state, filePath }) => {
      if (state === 'completed' && filePath) {
        const mayOpenFolder = await ofOthers.get(guid);
        if (mayOpenFolder !== false) {
          await (mayOpenFolder ? showFile(filePath) : openFile(filePath));
        }
      }
    });
    await browser.send('Browser.setDownloadBehavior', { behavior: 'default', eventsEnabled: true });
    await browser.send('Target.setAutoAttach', {
      autoAttach: true,
      waitForDebuggerOnStart: true,
      flatten: true,
      filter: [{ type: 'page' }],
    });
  }

  /** Pages wait for it before they load. */
  private async prepare({ sessionId, targetInfo }: Protocol.Target.AttachedToTargetEvent): Promise<void> {
    const { browser } = this;
    const { targetId, type, browserContextId, url } = targetInfo;
    if (type === 'iframe') {
      return;
    }

    if (browserContextId !== this.windows.context) {
      if (url.startsWith('chrome:')) {
        void browser.send('Page.close', undefined, sessionId);
      } else {
        this.frames.set(sessionId, targetId);
        await browser.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] }, sessionId);
      }
      if (url === START) {
        this.page = sessionId;
        await this.deleteOwnCookies().catch(() => undefined);
        await this.openApplication().catch(() => this.close());
      }
    }
    await browser.send('Runtime.runIfWaitingForDebugger', undefined, sessionId);
  }

  /**
   * The application sets none, so they come from pages of others. Those for all packages together go as well: each of them
   * could read them, also after the account is deleted.
   */
  private async deleteOwnCookies(): Promise<void> {
    const { cookies } = await this.browser.send('Storage.getCookies');
    const own = cookies.filter(({ domain }) => OWN_DOMAINS.includes(domain));
    await Promise.all(
      own.map(({ name, domain, path, partitionKey }) =>
        this.browser.send('Network.deleteCookies', { name, domain, path, partitionKey }, this.page),
      ),
    );
  }

  private async openApplication(): Promise<void> {
    const { browser, page } = this;
    const values: PageValues = { origin: ORIGIN, platform: process.platform as PageValues['platform'], locale };
    await browser.send('Runtime.enable', undefined, page);
    await browser.send('Runtime.addBinding', { name: 'shellPort' }, page);
    await browser.send('Page.enable', undefined, page);
    await browser.send(
      'Page.addScriptToEvaluateOnNewDocument',
      { source: `{ const VALUES = ${JSON.stringify(values)}; ${this.options.pageScript} }` },
      page,
    );
    let isApplication = false;
    browser.on('Page.frameNavigated', ({ frame }, session) => {
      if (session === page && !frame.parentId) {
        // On a busy machine the empty page still comes first, and a link that it is told gets lost with it.
        isApplication = frame.url !== START;
      }
    });
    browser.on('Runtime.executionContextCreated', ({ context }, session) => {
      const { isDefault, frameId } = context.auxData ?? {};
      if (session === page && isApplication && isDefault && frameId === this.frames.get(session)) {
        this.context = context.origin === ORIGIN ? context.id : undefined;
        this.applicationOpened();
      }
    });
    await browser.send('Page.navigate', { url: `${ORIGIN}/` }, page);
  }

  /** Also after each reload. */
  private applicationOpened(): void {
    void this.browser.send('Page.resetNavigationHistory', undefined, this.page);
    this.options.shown();
    this.options.launches.handTo((link) => {
      void this.browser.send('Page.bringToFront', undefined, this.page);
      if (link) {
        this.tell({ message: 'coreAppLaunched', data: link });
      }
    });
  }

  /** Stored files may have windows of their own. All other pages that a link opens belong into the user's browser. */
  private async checkAddress(
    { requestId, frameId, request }: Protocol.Fetch.RequestPausedEvent,
    session: string,
  ): Promise<void> {
    if (frameId !== this.frames.get(session) || request.url.startsWith(`${ORIGIN}/`)) {
      await this.browser.send('Fetch.continueRequest', { requestId }, session);

      return;
    }
    openExternal(request.url).catch(() => undefined);
    if (session === this.page) {
      await this.browser.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' }, session);
    } else {
      await this.browser.send('Page.close', undefined, session);
    }
  }

  /** One tap in a page of others opens one folder. */
  private async mayOpenFolder(frameId: string): Promise<boolean> {
    if (performance.now() < this.nextFolder || !(await this.isTapped(frameId)) || performance.now() < this.nextFolder) {
      return false;
    }
    this.nextFolder = performance.now() + TAP_MS;

    return true;
  }

  /** Only the process that a frame runs in knows it, and that may be a process of its own. */
  private async isTapped(frameId: string): Promise<boolean> {
    const { browser } = this;
    const { targetInfos } = await browser.send('Target.getTargets', { filter: [{ type: 'iframe' }] });
    const attached = await Promise.all(
      targetInfos.map(({ targetId }) =>
        browser.send('Target.attachToTarget', { targetId, flatten: true }).then(
          ({ sessionId }) => [sessionId],
          () => [],
        ),
      ),
    );
    const answers = [...this.frames.keys(), ...attached.flat()].map(async (session) => {
      // The page can't change what its scripts find in a world of their own.
      const { executionContextId } = await browser.send('Page.createIsolatedWorld', { frameId }, session);
      const expression = 'navigator.userActivation.isActive';
      const { result } = await browser.send('Runtime.evaluate', { expression, contextId: executionContextId }, session);

      return result.value === true;
    });
    // Others don't know the frame, or hang.
    const isTapped = await Promise.any(answers).catch(() => false);
    attached.flat().forEach((sessionId) => void browser.send('Target.detachFromTarget', { sessionId }));

    return isTapped;
  }

  private async obey({ id, name, data }: PageCommand): Promise<void> {
    try {
      const command = this.commands[name as keyof DesktopCommands] as (...data: unknown[]) => unknown;
      this.tell({ id, result: await command(...data) });
    } catch (error) {
      this.tell({ id, error: (error as Error).message });
    }
  }

  private tell(event: ShellEvent): void {
    const expression = `dispatchEvent(new CustomEvent('desktop-shell', { detail: ${JSON.stringify(event)} }))`;
    void this.browser.send('Runtime.evaluate', { expression, contextId: this.context }, this.page);
  }
}
