import { NgModule, inject } from '@angular/core';
import { Camera } from '@awesome-cordova-plugins/camera/ngx';
import { Device } from '@awesome-cordova-plugins/device/ngx';
import { File } from '@awesome-cordova-plugins/file/ngx';
import { InAppBrowser } from '@awesome-cordova-plugins/in-app-browser/ngx';
import { Keyboard } from '@awesome-cordova-plugins/keyboard/ngx';
import { MediaCapture } from '@awesome-cordova-plugins/media-capture/ngx';
import { Network } from '@awesome-cordova-plugins/network/ngx';
import { Push } from '@awesome-cordova-plugins/push/ngx';
import { SplashScreen } from '@awesome-cordova-plugins/splash-screen/ngx';
import { SQLite } from '@awesome-cordova-plugins/sqlite/ngx';

import { isDevice } from '@platform/environment';
import { CorePagesProvider } from '@providers/nav/pages';

import { CameraMock, MediaCaptureMock } from './providers/capture';

/** Decides for each device service whether the plugin or a stand-in serves it. */
@NgModule({
  providers: [
    { provide: Camera, useClass: isDevice() ? Camera : CameraMock },
    Device,
    File,
    InAppBrowser,
    Keyboard,
    { provide: MediaCapture, useClass: isDevice() ? MediaCapture : MediaCaptureMock },
    Network,
    Push,
    SplashScreen,
    SQLite,
  ],
})
export class CoreEmulatorModule {
  constructor() {
    inject(CorePagesProvider).register({
      CoreEmulatorCaptureMediaPage: () =>
        import('./pages/capture-media/capture-media').then((m) => m.CoreEmulatorCaptureMediaPage),
    });
  }
}
