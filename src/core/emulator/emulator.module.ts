import { type Provider, type Type, inject } from '@angular/core';
import { InAppBrowser } from '@awesome-cordova-plugins/in-app-browser/ngx';
import { Platform } from '@ionic/angular/platform';

import { desktopShell, isDevice } from '@platform/environment';
import {
  Badge,
  Camera,
  Clipboard,
  Device,
  File,
  FileOpener,
  FileTransfer,
  Geolocation,
  Globalization,
  Keyboard,
  LocalNotifications,
  MediaCapture,
  Network,
  Push,
  SQLite,
  SplashScreen,
  StatusBar,
  WebIntent,
  makePlugin,
} from '@platform/plugins';
import { CoreAppProvider } from '@providers/app';
import type { CoreFeature } from '@providers/features';
import { CoreInitDelegate } from '@providers/init';
import { CoreUnzipper } from '@providers/unzipper';

import { BadgeMock } from './providers/badge';
import { CameraMock, MediaCaptureMock } from './providers/capture';
import { ClipboardMock } from './providers/clipboard';
import { FileMock } from './providers/file';
import { FileOpenerMock } from './providers/file-opener';
import { FileTransferMock } from './providers/file-transfer';
import { GeolocationMock } from './providers/geolocation';
import { GlobalizationMock } from './providers/globalization';
import { CoreEmulatorHelperProvider } from './providers/helper';
import { InAppBrowserMock } from './providers/in-app-browser';
import { LocalNotificationsMock } from './providers/local-notifications';
import { NetworkMock } from './providers/network';
import { PushMock } from './providers/push';
import { ZipMock } from './providers/zip';

/** Everywhere but on a device the stand-in takes the plugin's place. */
function choose<T>(plugin: Type<T>, standIn: Type<unknown>): Provider {
  return isDevice()
    ? { provide: plugin, useFactory: () => makePlugin(plugin) }
    : { provide: plugin, useClass: standIn };
}

/** What these plugins change lies around the page and is only there on a device: elsewhere they have nothing to do. */
function withCommands<T extends object>(plugin: Type<T>, ...commands: (keyof T)[]): Provider {
  return {
    provide: plugin,
    useFactory: () =>
      isDevice()
        ? makePlugin(plugin)
        : Object.assign(new plugin(), Object.fromEntries(commands.map((name) => [name, () => undefined]))),
  };
}

/** Decides for each device service whether the plugin or a stand-in serves it. */
export const DEVICE_SERVICES: Provider[] = [
  choose(Badge, BadgeMock),
  choose(Camera, CameraMock),
  // A web view can do without a plugin for it.
  { provide: Clipboard, useClass: ClipboardMock },
  withCommands(Device),
  choose(File, FileMock),
  choose(FileOpener, FileOpenerMock),
  choose(FileTransfer, FileTransferMock),
  choose(Geolocation, GeolocationMock),
  choose(Globalization, GlobalizationMock),
  { provide: InAppBrowser, useClass: desktopShell() ? InAppBrowserMock : InAppBrowser },
  withCommands(Keyboard, 'hide', 'show', 'onKeyboardHide', 'onKeyboardShow'),
  choose(LocalNotifications, LocalNotificationsMock),
  choose(MediaCapture, MediaCaptureMock),
  // The service that knows the device needs this one, so it asks for the device itself.
  choose(Network, NetworkMock),
  choose(Push, PushMock),
  withCommands(SplashScreen, 'hide', 'show'),
  withCommands(
    StatusBar,
    'hide',
    'show',
    'styleDefault',
    'styleLightContent',
    'backgroundColorByHexString',
    'overlaysWebView',
  ),
  withCommands(SQLite),
  withCommands(WebIntent),
  { provide: CoreUnzipper, useClass: ZipMock },
];

export const CoreEmulatorModule: CoreFeature = {
  pages: {
    CoreEmulatorCaptureMediaPage: () =>
      import('./pages/capture-media/capture-media').then((m) => m.CoreEmulatorCaptureMediaPage),
  },
  providers: DEVICE_SERVICES,
  start: () => {
    const app = inject(CoreAppProvider);
    const platform = inject(Platform);

    if (app.isDesktop()) {
      const shell = desktopShell()!;
      shell.on('coreAppLaunched', (url) => window.handleOpenURL?.(url));
      shell.on('coreAppFocused', () => platform.resume.next());
    }
    if (!app.isMobile()) {
      inject(CoreInitDelegate).registerProcess(inject(CoreEmulatorHelperProvider));
    }
  },
};
