import { Injectable } from '@angular/core';
import { Connection, Network } from '@awesome-cordova-plugins/network/ngx';
import { type Observable, fromEvent, map, merge } from 'rxjs';

interface BrowserConnection {
  /** Only some browsers tell, mostly those on phones. */
  type?: string;
}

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

  override onConnect(): Observable<Event> {
    return fromEvent(window, 'online');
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
    const { connection, onLine } = navigator as Navigator & { connection?: BrowserConnection };

    return onLine ? (TYPES[connection?.type ?? ''] ?? Connection.UNKNOWN) : Connection.NONE;
  }
}
