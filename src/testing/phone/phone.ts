import { existsSync, mkdtempSync, readFileSync, rmSync, statSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import type { Page } from '@playwright/test';

import { PhoneDatabases } from './databases';
import { PhoneFiles, typeOf } from './files';
import { NativeError, type NativePlugin, type Reply, fail } from './native';
import { PhonePackages } from './packages';

export interface PhoneNotification {
  id: number;
  title: string;
  text: string;
  data: string;
  trigger: { at: number };
}

const ORIGIN = 'http://localhost';
const USER_AGENT =
  'Mozilla/5.0 (Linux; Android 16; Stand-in; wv) AppleWebKit/537.36 (KHTML, like Gecko) Version/4.0 Chrome/140.0.0.0 Mobile Safari/537.36';
/** What the bridge tells about a call. */
const OK = 1;
const UNKNOWN_PLUGIN = 2;
const UNKNOWN_ACTION = 7;
const FAILED = 9;

/**
 * A phone in place of the real one. It opens the project for Android in a browser, with the scripts of the bridge and of
 * the plugins, and answers their calls as the plugins' own sources do on Android, quirks included.
 */
export class Phone {
  /** What was opened outside the application: files with their type, and addresses. */
  readonly opened: string[] = [];
  readonly notifications = new Map<number, PhoneNotification>();
  /** What the camera takes, or the user chooses in the albums; nothing when the user changes their mind. */
  picture?: string;
  /** The application has been left by the back button. */
  isLeft = false;

  private readonly folder = mkdtempSync(join(tmpdir(), 'phone-'));
  readonly files = new PhoneFiles(this.folder);
  private network = 'wifi';
  private hasOwnBackButton = false;
  /** Calls that were left open to tell what happens. */
  private readonly listeners: Partial<Record<'network' | 'buttons' | 'window' | 'shared', Reply>> = {};
  private launchUrl?: string;

  /** @param www The application as it lies in the project for Android. */
  static async start(page: Page, www: string): Promise<Phone> {
    const phone = new Phone(page, www, await PhoneDatabases.create());
    await phone.connect();

    return phone;
  }

  private constructor(
    readonly page: Page,
    private readonly www: string,
    private readonly databases: PhoneDatabases,
  ) {}

  /** @param url The link that starts the application. */
  async open(url?: string): Promise<void> {
    this.launchUrl = url;
    this.isLeft = false;
    this.hasOwnBackButton = false;
    await this.page.goto(ORIGIN);
  }

  async setNetwork(type: 'wifi' | '4g' | 'none'): Promise<void> {
    this.network = type;
    await this.page.context().setOffline(type === 'none');
    await this.listeners.network?.(type, true);
  }

  async pressBack(): Promise<void> {
    if (this.hasOwnBackButton) {
      await this.listeners.buttons?.({ action: 'backbutton' }, true);
    } else {
      this.isLeft = true;
    }
  }

  /** A link that is tapped while the application runs. */
  async openLink(url: string): Promise<void> {
    await this.page.evaluate(`handleOpenURL(${JSON.stringify(url)})`);
  }

  /** The page of a site in the window over the application comes to an address. */
  async visit(url: string): Promise<void> {
    // The system's own schemes are no pages, so the window only tells that it was sent there.
    await this.listeners.window?.({ type: /^https?:/.test(url) ? 'loadstart' : 'customscheme', url }, true);
  }

  /** The user shares files in another program, whose names and contents these are. */
  async share(files: Record<string, string>): Promise<void> {
    this.files.addToInbox(files);
    await this.listeners.shared?.('', true);
  }

  async tapNotification(id: number): Promise<void> {
    const shown = JSON.stringify(this.notifications.get(id));
    await this.page.evaluate(
      `cordova.plugins.notification.local.fireEvent('click', ${shown}, { event: 'click', notification: ${id} })`,
    );
  }

  dispose(): void {
    rmSync(this.folder, { recursive: true, force: true });
  }

  private readonly plugins: Record<string, NativePlugin> = {
    CoreAndroid: {
      messageChannel: (_args, reply) => (this.listeners.buttons = reply),
      show: () => undefined,
      overrideBackbutton: ([isOurs]) => void (this.hasOwnBackButton = isOurs),
    },
    CordovaSplashScreenPlugin: { hide: () => undefined },
    SystemBarPlugin: { setStatusBarVisible: () => undefined, setStatusBarBackgroundColor: () => undefined },
    Device: {
      getDeviceInfo: () => ({ uuid: '0123456789abcdef', platform: 'Android', version: '16', model: 'Stand-in' }),
    },
    NetworkStatus: {
      getConnectionInfo: (_args, reply) => {
        this.listeners.network = reply;
        reply(this.network, true);

        return reply;
      },
    },
    CDVIonicKeyboard: {
      init: (_args, reply) => reply,
      hide: () => undefined,
      show: () => undefined,
    },
    LaunchMyApp: {
      checkIntent: () => this.launchUrl ?? fail('App was not started via the launchmyapp URL scheme.'),
      clearIntent: () => void (this.launchUrl = undefined),
    },
    InAppBrowser: {
      open: ([url, target], reply) => {
        this.opened.push(url);
        if (target === '_system') {
          return '';
        }

        return (this.listeners.window = reply);
      },
      close: () => void this.listeners.window?.({ type: 'exit' }, true),
    },
    SharedFiles: { watch: (_args, reply) => (this.listeners.shared = reply) },
    Camera: { takePicture: () => this.picture ?? fail('No Image Selected') },
    FileOpener2: {
      // Of other addresses than those of files it takes the path for one on the disk.
      open: ([address, type]) => {
        const path = decodeURIComponent(new URL(address).pathname);
        if (!existsSync(this.files.onDisk(path))) {
          fail({ status: FAILED, message: 'File not found' });
        }
        this.opened.push(`${path.split('/').pop()} (${type})`);
      },
    },
    LocalNotification: {
      launch: () => null,
      ready: () => undefined,
      hasPermission: () => true,
      requestPermission: () => true,
      schedule: (list: PhoneNotification[]) => {
        list.forEach((notification) => this.notifications.set(notification.id, notification));

        return true;
      },
      cancel: (ids: number[]) => ids.forEach((id) => this.notifications.delete(id)),
      type: ([id]) => (this.notifications.has(id) ? 'scheduled' : 'unknown'),
      notifications: () => [...this.notifications.values()],
    },
  };

  private async connect(): Promise<void> {
    const packages = new PhonePackages(this.files, this.www);
    Object.assign(this.plugins, {
      File: this.files.plugin,
      PackageHosts: packages.plugin,
      SQLitePlugin: this.databases.plugin,
    });

    const session = await this.page.context().newCDPSession(this.page);
    await session.send('Emulation.setUserAgentOverride', { userAgent: USER_AGENT });
    // The browser takes the practice site for a machine of a network that the application has no business in.
    await this.page.context().grantPermissions(['local-network-access'], { origin: ORIGIN });
    await this.page.exposeFunction(
      'callPhone',
      (...call: [string, string, string, string]) => void this.answer(...call),
    );
    await this.page.addInitScript(() => {
      const scope = window as any;
      Object.defineProperty(navigator, 'pdfViewerEnabled', { value: false });
      const { callPhone, prompt } = scope;
      // The bridge asks for its secret number in this way.
      scope.prompt = (text: string, command?: string) =>
        command?.startsWith('gap_init:') ? '1' : prompt.call(window, text, command);
      scope._cordovaNative = {
        exec: (_secret: number, ...call: string[]) => (callPhone(...call), ''),
        setNativeToJsBridgeMode: () => undefined,
        retrieveJsMessages: () => '',
      };
    });
    await this.page.route(/^http:\/\/[^/]+\.localhost\//, async (route) =>
      route.fulfill(packages.answer(route.request().url(), await route.request().headerValue('range'))),
    );
    await this.page.route(`${ORIGIN}/**`, (route) => {
      const path = decodeURIComponent(new URL(route.request().url()).pathname);
      // Of stored files Android takes the path for an address once more.
      const stored = this.files.resolve(path.replace(/[?#].*/, ''));
      const file = stored ? this.files.onDisk(stored) : join(this.www, path === '/' ? 'index.html' : path);

      return existsSync(file) && statSync(file).isFile()
        ? route.fulfill({
            body: readFileSync(file),
            contentType: typeOf(file),
            // From our own plugin, which keeps packages from the application's address.
            headers: { 'Content-Security-Policy': stored ? 'sandbox allow-same-origin' : "frame-ancestors 'none'" },
          })
        : route.abort('failed');
    });
  }

  private async answer(service: string, action: string, callbackId: string, args: string): Promise<void> {
    const send = (status: number, value: unknown, keep = false): Promise<unknown> => {
      const script =
        value instanceof Uint8Array
          ? `cordova.require('cordova/base64').toArrayBuffer('${Buffer.from(value).toString('base64')}')`
          : (JSON.stringify(value) ?? '');

      // A script from outside, as from the real bridge: the framework is not around it.
      return this.page
        .evaluate(`cordova.callbackFromNative('${callbackId}', ${status === OK}, ${status}, [${script}], ${keep}); 0`)
        .catch(() => undefined);
    };
    const reply: Reply = (value, keep) => send(OK, value, keep);
    const plugin = this.plugins[service];
    if (!plugin?.[action]) {
      await (plugin ? send(UNKNOWN_ACTION, 'Invalid action') : send(UNKNOWN_PLUGIN, 'Class not found'));

      return;
    }

    try {
      const value = plugin[action](JSON.parse(args), reply);
      if (value !== reply) {
        await reply(value);
      }
    } catch (error) {
      await send(FAILED, error instanceof NativeError ? error.value : String(error));
    }
  }
}
