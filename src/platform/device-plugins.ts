import type { Type } from '@angular/core';
import { Badge } from '@awesome-cordova-plugins/badge/ngx';
import { Camera } from '@awesome-cordova-plugins/camera/ngx';
import { Device } from '@awesome-cordova-plugins/device/ngx';
import { FileOpener } from '@awesome-cordova-plugins/file-opener/ngx';
import { FileTransfer } from '@awesome-cordova-plugins/file-transfer/ngx';
import { Geolocation } from '@awesome-cordova-plugins/geolocation/ngx';
import { Globalization } from '@awesome-cordova-plugins/globalization/ngx';
import { Keyboard } from '@awesome-cordova-plugins/keyboard/ngx';
import { LocalNotifications } from '@awesome-cordova-plugins/local-notifications/ngx';
import { MediaCapture } from '@awesome-cordova-plugins/media-capture/ngx';
import { Network } from '@awesome-cordova-plugins/network/ngx';
import { Push } from '@awesome-cordova-plugins/push/ngx';
import { SplashScreen } from '@awesome-cordova-plugins/splash-screen/ngx';
import { SQLite } from '@awesome-cordova-plugins/sqlite/ngx';
import { StatusBar } from '@awesome-cordova-plugins/status-bar/ngx';
import { WebIntent } from '@awesome-cordova-plugins/web-intent/ngx';

import { DeviceFile } from './device-file';
import * as plugins from './plugins';

/** What speaks with the device's plugins. */
export const PLUGINS = new Map<unknown, Type<unknown>>([
  [plugins.Badge, Badge],
  [plugins.Camera, Camera],
  [plugins.Device, Device],
  [plugins.File, DeviceFile],
  [plugins.FileOpener, FileOpener],
  [plugins.FileTransfer, FileTransfer],
  [plugins.Geolocation, Geolocation],
  [plugins.Globalization, Globalization],
  [plugins.Keyboard, Keyboard],
  [plugins.LocalNotifications, LocalNotifications],
  [plugins.MediaCapture, MediaCapture],
  [plugins.Network, Network],
  [plugins.Push, Push],
  [plugins.SplashScreen, SplashScreen],
  [plugins.SQLite, SQLite],
  [plugins.StatusBar, StatusBar],
  [plugins.WebIntent, WebIntent],
]);
