import { Injectable, NgZone, inject } from '@angular/core';
import { Connection } from '@awesome-cordova-plugins/network/ngx';
import { Platform } from '@ionic/angular/platform';
import { map, merge } from 'rxjs';

import type { SQLiteDB } from '@classes/sqlitedb';
import { APPLICATION_DATABASE } from '@platform/database/protocol';
import { desktopShell, isDevice } from '@platform/environment';
import { Keyboard, Network } from '@platform/plugins';
import { intoZone } from '@platform/zone';

import { CoreDbProvider } from './db';

/** From this width on, screens show two panes side by side. */
const WIDE = '(min-width: 768px)';

const MEGABYTE = 1048576;
/** Devices name the generation of the network: "4g", "5g". */
const MOBILE = /^(cellular|\dg)$/;

/** Answers questions about the device and the running application, and hands out the application database. */
@Injectable({ providedIn: 'root' })
export class CoreAppProvider {
  static readonly DBNAME = APPLICATION_DATABASE;

  private readonly platform = inject(Platform);
  private readonly network = inject(Network);
  /** Tells whether there is a connection each time that this changes. */
  readonly onlineChanges = merge(this.network.onConnect(), this.network.onDisconnect()).pipe(
    intoZone(inject(NgZone)),
    map(() => this.isOnline()),
  );

  private readonly keyboard = inject(Keyboard);
  private readonly db = inject(CoreDbProvider).getDB(CoreAppProvider.DBNAME);
  private readonly openMainMenus = new Set<number>();
  private lastMainMenuId = 0;
  private ssoOngoing = false;

  isMobile(): boolean {
    return isDevice();
  }

  isDesktop(): boolean {
    return !!desktopShell();
  }

  isIOS(): boolean {
    return this.isMobile() && this.platform.is('ios');
  }

  isMac(): boolean {
    return !this.isMobile() && /Mac/i.test(globalThis.navigator?.platform ?? '');
  }

  isWindows(): boolean {
    return !this.isMobile() && /Win/i.test(globalThis.navigator?.platform ?? '');
  }

  isWide(): boolean {
    return matchMedia(WIDE).matches;
  }

  /** Whether the keyboard is usually on the screen, where the enter key is the only one for a new line. */
  hasScreenKeyboard(): boolean {
    return this.isMobile() || matchMedia('(pointer: coarse)').matches;
  }

  isOnline(): boolean {
    return this.network.type !== Connection.NONE;
  }

  isWifi(): boolean {
    return this.isOnline() && !this.isLimitedConnection();
  }

  /** A connection that the user may pay for by the amount of data. */
  isLimitedConnection(): boolean {
    return MOBILE.test(String(this.network.type));
  }

  /** Whether sending or fetching this many bytes takes so long, or costs so much, that the user is asked first. */
  isLargeTransfer(bytes: number): boolean {
    return bytes >= (this.isLimitedConnection() ? 2 : 20) * MEGABYTE;
  }

  closeKeyboard(): void {
    if (this.isMobile()) {
      this.keyboard.hide();
    } else if (matchMedia('(pointer: coarse)').matches) {
      // A browser hides it with the focus. Whoever types on real keys keeps the place.
      (document.activeElement as HTMLElement | null)?.blur();
    }
  }

  getDB(): SQLiteDB {
    return this.db;
  }

  /** An id that no main menu page had before. */
  getMainMenuId(): number {
    return ++this.lastMainMenuId;
  }

  setMainMenuOpen(id: number, open: boolean): void {
    if (open) {
      this.openMainMenus.add(id);
    } else {
      this.openMainMenus.delete(id);
    }
  }

  isMainMenuOpen(): boolean {
    return this.openMainMenus.size > 0;
  }

  /** A login in the browser has been started and has not come back yet. */
  isSSOAuthenticationOngoing(): boolean {
    return this.ssoOngoing;
  }

  startSSOAuthentication(): void {
    this.ssoOngoing = true;
  }

  finishSSOAuthentication(): void {
    this.ssoOngoing = false;
  }
}
