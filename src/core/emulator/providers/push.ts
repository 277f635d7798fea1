import { type EnvironmentInjector, Injectable, Injector, inject, runInInjectionContext } from '@angular/core';
import type { Channel, EventResponse, PushOptions } from '@awesome-cordova-plugins/push/ngx';
import { EMPTY, type Observable } from 'rxjs';

import { Push, PushObject } from '@platform/plugins';
import { ShellBadge, onlyOnDevices } from './badge';

/** No pushes arrive outside a device; only the number on the icon works, in the desktop shell. */
export class PushObjectMock extends PushObject {
  private readonly badge = new ShellBadge();

  constructor() {
    super({});
  }

  override on(_event: string): Observable<EventResponse> {
    return EMPTY;
  }

  override unregister(): Promise<any> {
    return onlyOnDevices('unregister');
  }

  override setApplicationIconBadgeNumber(count = 0): Promise<any> {
    return this.badge.set(count, 'setApplicationIconBadgeNumber');
  }

  override getApplicationIconBadgeNumber(): Promise<number> {
    return this.badge.get('getApplicationIconBadgeNumber');
  }

  override finish(_id?: string): Promise<any> {
    return onlyOnDevices('finish');
  }

  override clearAllNotifications(): Promise<any> {
    return onlyOnDevices('clearAllNotifications');
  }

  override subscribe(_topic: string): Promise<any> {
    return onlyOnDevices('subscribe');
  }

  override unsubscribe(_topic: string): Promise<any> {
    return onlyOnDevices('unsubscribe');
  }
}

@Injectable()
export class PushMock extends Push {
  private readonly injector = inject(Injector);

  override init(_options?: PushOptions): PushObject {
    return runInInjectionContext(this.injector as EnvironmentInjector, () => new PushObjectMock());
  }

  override async hasPermission(): Promise<{ isEnabled: boolean }> {
    return { isEnabled: false };
  }

  override createChannel(_channel?: Channel): Promise<any> {
    return onlyOnDevices('createChannel');
  }

  override deleteChannel(_id?: string): Promise<any> {
    return onlyOnDevices('deleteChannel');
  }

  override listChannels(): Promise<Channel[]> {
    return onlyOnDevices('listChannels');
  }
}
