import { NgModule } from '@angular/core';
import { InAppBrowser } from '@awesome-cordova-plugins/in-app-browser/ngx';
import { Keyboard } from '@awesome-cordova-plugins/keyboard/ngx';
import { Network } from '@awesome-cordova-plugins/network/ngx';
import { SplashScreen } from '@awesome-cordova-plugins/splash-screen/ngx';
import { SQLite } from '@awesome-cordova-plugins/sqlite/ngx';

/** Decides for each device service whether the plugin or a stand-in serves it. */
@NgModule({ providers: [InAppBrowser, Keyboard, Network, SplashScreen, SQLite] })
export class CoreEmulatorModule {}
