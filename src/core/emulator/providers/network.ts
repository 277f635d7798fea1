import { Network } from '@platform/plugins';
import { Injectable } from '@angular/core';
import { Connection } from '@awesome-cordova-plugins/network/ngx';
import { EMPTY, type Observable, filter, fromEvent, map, merge } from 'rxjs';

interface BrowserConnection extends EventTarget {
  /** Only some browsers tell, mostly those on phones. */
  type?: string;
}

type BrowserNavigator = Navigator & { connection?: BrowserConnection };

const TYPES: Record<string, Connection> = {
  cellular: Connection.CELL,
  ethernet: Connection.ETHERNET,
  wifi: Connection.WIFI,
  none: Connection.NONE,
};

/** The state of the connection, as the web view knows it. */
@Injectable()
export class NetworkMock extends Network {
  constructor() {
    super();
    // The plugin asks the device for it.
    Object.defineProperty(this, 'type', { get: () => this.findType() });
  }

  /** As on a device, another kind of connection counts as a new one: what waits for Wi-Fi can go on then. */
  override onConnect(): Observable<Event> {
    const { connection } = navigator as BrowserNavigator;
    let type = connection?.type;
    const isOther = (): boolean => {
      const before = type;
      type = connection!.type;

      return type !== before && type !== 'none' && before !== 'none';
    };

    return merge(
      fromEvent(window, 'online'),
      // Browsers tell of a new speed in the same way, many times a minute.
      connection ? fromEvent<Event>(connection, 'change').pipe(filter(isOther)) : EMPTY,
    );
  }

  override onDisconnect(): Observable<Event> {
    return fromEvent(window, 'offline');
  }

  override onChange(): Observable<'connected' | 'disconnected'> {
    return merge(
      this.onConnect().pipe(map(() => 'connected' as const)),
      this.onDisconnect().pipe(map(() => 'disconnected' as const)),
    );
  }

  private findType(): Connection {
    const { connection, onLine } = navigator as BrowserNavigator;

    return onLine ? (TYPES[connection?.type ?? ''] ?? Connection.UNKNOWN) : Connection.NONE;
  }
}
