import type { Type } from '@angular/core';
import type { Badge as BadgePlugin } from '@awesome-cordova-plugins/badge/ngx';
import type { Camera as CameraPlugin } from '@awesome-cordova-plugins/camera/ngx';
import type { Clipboard as ClipboardPlugin } from '@awesome-cordova-plugins/clipboard/ngx';
import type { Device as DevicePlugin } from '@awesome-cordova-plugins/device/ngx';
import type { File as FilePlugin } from '@awesome-cordova-plugins/file/ngx';
import type { FileOpener as FileOpenerPlugin } from '@awesome-cordova-plugins/file-opener/ngx';
import type { FileTransfer as FileTransferPlugin } from '@awesome-cordova-plugins/file-transfer/ngx';
import type { FileTransferObject as FileTransferObjectPlugin } from '@awesome-cordova-plugins/file-transfer/ngx';
import type { Geolocation as GeolocationPlugin } from '@awesome-cordova-plugins/geolocation/ngx';
import type { Globalization as GlobalizationPlugin } from '@awesome-cordova-plugins/globalization/ngx';
import type { Keyboard as KeyboardPlugin } from '@awesome-cordova-plugins/keyboard/ngx';
import type { LocalNotifications as LocalNotificationsPlugin } from '@awesome-cordova-plugins/local-notifications/ngx';
import type { MediaCapture as MediaCapturePlugin } from '@awesome-cordova-plugins/media-capture/ngx';
import type { Network as NetworkPlugin } from '@awesome-cordova-plugins/network/ngx';
import type { Push as PushPlugin } from '@awesome-cordova-plugins/push/ngx';
import type { PushObject as PushObjectPlugin } from '@awesome-cordova-plugins/push/ngx';
import type { SplashScreen as SplashScreenPlugin } from '@awesome-cordova-plugins/splash-screen/ngx';
import type { SQLite as SQLitePlugin } from '@awesome-cordova-plugins/sqlite/ngx';
import type { StatusBar as StatusBarPlugin } from '@awesome-cordova-plugins/status-bar/ngx';
import type { WebIntent as WebIntentPlugin } from '@awesome-cordova-plugins/web-intent/ngx';

import { isDevice } from './environment';

/**
 * The device's plugins, by the names by which services ask for them. What speaks with a plugin is only loaded where there
 * is a device: elsewhere it would be a twentieth of all that a start has to read.
 */
const token = <T>(): Type<T> => class {} as Type<T>;

export const Badge = token<BadgePlugin>();
export type Badge = BadgePlugin;
export const Camera = token<CameraPlugin>();
export type Camera = CameraPlugin;
export const Clipboard = token<ClipboardPlugin>();
export type Clipboard = ClipboardPlugin;
export const Device = token<DevicePlugin>();
export type Device = DevicePlugin;
export const File = token<FilePlugin>();
export type File = FilePlugin;
export const FileOpener = token<FileOpenerPlugin>();
export type FileOpener = FileOpenerPlugin;
export const FileTransfer = token<FileTransferPlugin>();
export type FileTransfer = FileTransferPlugin;
export const FileTransferObject = token<FileTransferObjectPlugin>();
export type FileTransferObject = FileTransferObjectPlugin;
export const Geolocation = token<GeolocationPlugin>();
export type Geolocation = GeolocationPlugin;
export const Globalization = token<GlobalizationPlugin>();
export type Globalization = GlobalizationPlugin;
export const Keyboard = token<KeyboardPlugin>();
export type Keyboard = KeyboardPlugin;
export const LocalNotifications = token<LocalNotificationsPlugin>();
export type LocalNotifications = LocalNotificationsPlugin;
export const MediaCapture = token<MediaCapturePlugin>();
export type MediaCapture = MediaCapturePlugin;
export const Network = token<NetworkPlugin>();
export type Network = NetworkPlugin;
export const Push = token<PushPlugin>();
export type Push = PushPlugin;
export const PushObject = token<PushObjectPlugin>();
export type PushObject = PushObjectPlugin;
export const SplashScreen = token<SplashScreenPlugin>();
export type SplashScreen = SplashScreenPlugin;
export const SQLite = token<SQLitePlugin>();
export type SQLite = SQLitePlugin;
export const StatusBar = token<StatusBarPlugin>();
export type StatusBar = StatusBarPlugin;
export const WebIntent = token<WebIntentPlugin>();
export type WebIntent = WebIntentPlugin;

let plugins = new Map<unknown, Type<unknown>>();

/** Has to be done before anybody asks for a plugin. */
export async function loadPlugins(): Promise<void> {
  if (isDevice()) {
    plugins = (await import('./device-plugins')).PLUGINS;
  }
}

/** Makes what speaks with the device's plugin. */
export function makePlugin<T>(plugin: Type<T>): T {
  return new (plugins.get(plugin) as Type<T>)();
}
