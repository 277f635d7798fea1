import {
  type EnvironmentInjector,
  ErrorHandler,
  Injector,
  NgZone,
  type Provider,
  type Type,
  ɵINJECTOR_SCOPE as SCOPE,
  runInInjectionContext,
} from '@angular/core';
import { InAppBrowser } from '@awesome-cordova-plugins/in-app-browser/ngx';
import { Platform } from '@ionic/angular/platform';
import { Subject } from 'rxjs';
import { vi } from 'vitest';

import { FileMock } from '@core/emulator/providers/file';
import { ZipMock } from '@core/emulator/providers/zip';
import { WebDatabases } from '@platform/database/web-databases';
import { StoredFilesServer } from '@platform/files/stored-files-server';
import { WebFiles } from '@platform/files/web-files';
import {
  Camera,
  Device,
  File as DeviceFiles,
  FileOpener,
  Keyboard,
  LocalNotifications,
  MediaCapture,
  Network,
  Push,
  SQLite,
  SplashScreen,
} from '@platform/plugins';
import { CoreSecrets } from '@platform/secrets';
import { type CoreFeature, CoreFeaturesProvider } from '@providers/features';
import { CoreAnnouncer } from '@providers/nav/announcer';
import { CoreNavigatorProvider } from '@providers/nav/navigator';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreUnzipper } from '@providers/unzipper';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { MemoryDatabases } from './memory-databases';
import { MemoryFileReader, MemoryFiles } from './memory-files';

/** Dialogs that only remember what they were asked to show. Confirmations are accepted unless a test says otherwise. */
export function fakeDomUtils() {
  return {
    showErrorModal: vi.fn(),
    showErrorModalDefault: vi.fn(),
    showAlert: vi.fn(),
    getOpenAlerts: () => [],
    showAlertTranslated: vi.fn(),
    showConfirm: vi.fn(async () => undefined),
    showPrompt: vi.fn(async () => ''),
    showToast: vi.fn(),
    showModalLoading: vi.fn(() => ({ dismiss: vi.fn(), throwIfAbandoned: vi.fn() })),
    showChoice: vi.fn(async (_title: string, choices: { value: unknown }[]) => choices[0].value),
    showModalProgress: vi.fn(() => ({ signal: new AbortController().signal, update: vi.fn(), dismiss: vi.fn() })),
    confirmDownloadSize: vi.fn(async () => undefined),
    getErrorMessage: (error: any) => (typeof error === 'string' ? error : error?.message),
  };
}

/** Opens nothing: modal pages and popovers close at once, without a result. */
export function fakeNavigator() {
  const push = vi.fn(async () => true);
  const setRoot = vi.fn(async () => true);
  const openModal = vi.fn(async () => ({}));
  const stack = { push, pushByName: push, pop: vi.fn(async () => true), setRoot, setRootByName: setRoot };

  return {
    changes: new Subject<void>(),
    getRoot: () => stack,
    setRoot,
    canLeave: vi.fn(async () => true),
    openModal,
    openModalByName: openModal,
    openPopover: vi.fn(async () => ({})),
    closeModal: vi.fn(async () => undefined),
    closeAll: vi.fn(async () => undefined),
  };
}

export class MemorySecrets extends CoreSecrets {
  private readonly stored = crypto.subtle.generateKey({ name: 'AES-GCM', length: 256 }, false, ['encrypt', 'decrypt']);

  protected override loadKey(): Promise<CryptoKey> {
    return this.stored;
  }
}

/**
 * The application's services for one test, each made when it is first asked for: real ones over databases in memory,
 * with stand-ins for dialogs and the device.
 */
export function createServices(providers: Provider[] = []): Injector {
  globalThis.FileReader ??= MemoryFileReader as never;
  const databases = new MemoryDatabases();
  const zone = {
    run: (work: () => unknown) => work(),
    runOutsideAngular: (work: () => unknown) => work(),
    onMicrotaskEmpty: new Subject(),
  };

  return Injector.create({
    providers: [
      { provide: SCOPE, useValue: 'root' },
      { provide: NgZone, useValue: zone },
      { provide: ErrorHandler, useValue: { handleError: (error: unknown) => console.error(error) } },
      {
        provide: Platform,
        useValue: {
          ready: async () => 'test',
          is: () => false,
          isRTL: false,
          resume: new Subject(),
          pause: new Subject(),
        },
      },
      { provide: WebDatabases, useValue: databases },
      { provide: WebFiles, useValue: new MemoryFiles() },
      { provide: StoredFilesServer, useValue: { ready: async () => true, startLater: () => undefined } },
      { provide: DeviceFiles, useClass: FileMock, deps: [] },
      { provide: CoreUnzipper, useClass: ZipMock, deps: [] },
      { provide: FileOpener, useValue: { open: vi.fn(async () => undefined) } },
      { provide: CoreSecrets, useValue: new MemorySecrets() },
      { provide: CoreDomUtilsProvider, useValue: fakeDomUtils() },
      { provide: CoreNavigatorProvider, useValue: fakeNavigator() },
      { provide: CoreAnnouncer, useValue: { say: vi.fn(), moveFocusTo: vi.fn(async () => undefined) } },
      ...[Camera, Device, InAppBrowser, Keyboard, LocalNotifications, MediaCapture, Push, SplashScreen, SQLite].map(
        (plugin) => ({
          provide: plugin as Type<unknown>,
          useValue: {},
        }),
      ),
      {
        provide: Network,
        useValue: {
          type: 'wifi',
          onChange: () => new Subject(),
          onConnect: () => new Subject(),
          onDisconnect: () => new Subject(),
        },
      },
      ...providers,
    ] as never,
  });
}

/** The services of a user who has signed in to a site. */
export async function createSignedIn(
  { url }: { url: string },
  username: string,
  features: CoreFeature[],
): Promise<{ services: Injector; siteId: string }> {
  const services = createServices();
  services.get(CoreFeaturesProvider).add(features);
  const sites = services.get(CoreSitesProvider);
  const { siteUrl, token } = await sites.getUserToken(url, username, 'practice');

  return { services, siteId: await sites.newSite(siteUrl, token) };
}

/** Texts are their own keys in tests, with parameters behind them. */
export function useKeysAsTexts(injector: Injector): void {
  injector.get(CoreTranslateProvider).use({}, {});
}

export function inServices<T>(injector: Injector, work: () => T): T {
  return runInInjectionContext(injector as EnvironmentInjector, work);
}
