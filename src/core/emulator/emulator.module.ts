import { type Provider, type Type, inject } from '@angular/core';
import { Badge } from '@awesome-cordova-plugins/badge/ngx';
import { Camera } from '@awesome-cordova-plugins/camera/ngx';
import { Clipboard } from '@awesome-cordova-plugins/clipboard/ngx';
import { Device } from '@awesome-cordova-plugins/device/ngx';
import { File } from '@awesome-cordova-plugins/file/ngx';
import { FileOpener } from '@awesome-cordova-plugins/file-opener/ngx';
import { FileTransfer } from '@awesome-cordova-plugins/file-transfer/ngx';
import { Geolocation } from '@awesome-cordova-plugins/geolocation/ngx';
import { Globalization } from '@awesome-cordova-plugins/globalization/ngx';
import { InAppBrowser } from '@awesome-cordova-plugins/in-app-browser/ngx';
import { Keyboard } from '@awesome-cordova-plugins/keyboard/ngx';
import { LocalNotifications } from '@awesome-cordova-plugins/local-notifications/ngx';
import { MediaCapture } from '@awesome-cordova-plugins/media-capture/ngx';
import { Network } from '@awesome-cordova-plugins/network/ngx';
import { Push } from '@awesome-cordova-plugins/push/ngx';
import { SplashScreen } from '@awesome-cordova-plugins/splash-screen/ngx';
import { SQLite } from '@awesome-cordova-plugins/sqlite/ngx';
import { StatusBar } from '@awesome-cordova-plugins/status-bar/ngx';
import { WebIntent } from '@awesome-cordova-plugins/web-intent/ngx';
import { Platform } from '@ionic/angular/platform';

import { desktopShell, isDevice } from '@platform/environment';
import { CoreAppProvider } from '@providers/app';
import type { CoreFeature } from '@providers/features';
import { CoreInitDelegate } from '@providers/init';
import { CoreUnzipper } from '@providers/unzipper';

import { BadgeMock } from './providers/badge';
import { CameraMock, MediaCaptureMock } from './providers/capture';
import { ClipboardMock } from './providers/clipboard';
import { DeviceFile } from './providers/device-file';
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
function choose(plugin: Type<unknown>, standIn: Type<unknown>): Provider {
  return { provide: plugin, useClass: isDevice() ? plugin : standIn };
}

/** What these plugins change lies around the page and is only there on a device: elsewhere they have nothing to do. */
function withCommands<T extends object>(plugin: Type<T>, ...commands: (keyof T)[]): Provider {
  return {
    provide: plugin,
    useFactory: () => {
      const made = new plugin();

      return isDevice()
        ? made
        : Object.assign(made, Object.fromEntries(commands.map((name) => [name, () => undefined])));
    },
  };
}

/** Decides for each device service whether the plugin or a stand-in serves it. */
export const DEVICE_SERVICES: Provider[] = [
  choose(Badge, BadgeMock),
  choose(Camera, CameraMock),
  // A web view can do without a plugin for it.
  { provide: Clipboard, useClass: ClipboardMock },
  Device,
  { provide: File, useClass: isDevice() ? DeviceFile : FileMock },
  choose(FileOpener, FileOpenerMock),
  choose(FileTransfer, FileTransferMock),
  choose(Geolocation, GeolocationMock),
  choose(Globalization, GlobalizationMock),
  { provide: InAppBrowser, useClass: desktopShell() ? InAppBrowserMock : InAppBrowser },
  withCommands(Keyboard, 'hide', 'show'),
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
  SQLite,
  WebIntent,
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
