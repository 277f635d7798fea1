import { Injectable, inject } from '@angular/core';

import { desktopShell } from '@platform/environment';
import { CoreAppProvider } from '@providers/app';

/** The number on the application's icon, which the desktop shell can show and a browser can't. */
export class ShellBadge {
  private readonly app = inject(CoreAppProvider);

  /** @param operation Named in the error. */
  async set(count: number, operation: string): Promise<void> {
    this.check(operation);
    if (!(await desktopShell()!.invoke('setBadgeCount', count))) {
      return Promise.reject();
    }
  }

  async get(operation: string): Promise<number> {
    this.check(operation);

    return desktopShell()!.invoke('getBadgeCount');
  }

  private check(operation: string): void {
    if (!this.app.isDesktop()) {
      throw `${operation} is not supported in browser`;
    }
  }
}

export function onlyOnDevices(operation: string): Promise<never> {
  return Promise.reject(`${operation} is only supported in mobile devices`);
}

/** Stands in for the plugin of the icon's badge. */
@Injectable()
export class BadgeMock {
  private readonly badge = new ShellBadge();

  clear(): Promise<boolean> {
    return onlyOnDevices('clear');
  }

  set(badgeNumber: number): Promise<any> {
    return this.badge.set(badgeNumber, 'set');
  }

  get(): Promise<any> {
    return this.badge.get('get');
  }

  increase(_increaseBy: number): Promise<any> {
    return onlyOnDevices('increase');
  }

  decrease(_decreaseBy: number): Promise<any> {
    return onlyOnDevices('decrease');
  }

  isSupported(): Promise<any> {
    return onlyOnDevices('isSupported');
  }

  hasPermission(): Promise<any> {
    return onlyOnDevices('hasPermission');
  }

  requestPermission(): Promise<any> {
    return onlyOnDevices('requestPermission');
  }
}
