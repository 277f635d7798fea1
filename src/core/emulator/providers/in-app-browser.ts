import { Injectable, NgZone, inject } from '@angular/core';
import {
  InAppBrowser,
  type InAppBrowserEvent,
  type InAppBrowserObject,
  type InAppBrowserOptions,
} from '@awesome-cordova-plugins/in-app-browser/ngx';
import { type Observable, Subject, filter } from 'rxjs';

import { type DesktopWindow, type DesktopWindowChange, desktopShell } from '@platform/environment';

/** Sites end a login in an address of the application's own scheme only for phones and tablets. */
const TABLET = 'Mozilla/5.0 (iPad) AppleWebKit/603.3.8 (KHTML, like Gecko) Mobile/14G60';
const LOGIN = /\/launch\.php\?service=.+&passport=/;

/** A window of the desktop shell with a page of a site. Not derived from the plugin's, which opens another one. */
export class InAppBrowserObjectMock {
  private readonly id = crypto.randomUUID();
  private readonly shell = desktopShell()!;

  constructor(
    url: string,
    options: string,
    private readonly changes: Subject<DesktopWindowChange>,
  ) {
    const { availWidth, availHeight } = screen;
    const isSet = (name: string): boolean => options.includes(`${name}=yes`);

    this.shell
      .invoke('openWindow', {
        id: this.id,
        url,
        width: availWidth || 800,
        height: availHeight || 600,
        state: isSet('hidden') ? 'minimized' : isSet('fullscreen') ? 'fullscreen' : 'normal',
        clearCookies: isSet('clearsessioncache'),
        userAgent: LOGIN.test(url) ? TABLET : undefined,
      })
      // Who waits for the window must not wait for ever.
      .catch(() => changes.next({ id: this.id, type: 'exit', url: '' }));
  }

  on(type: string): Observable<InAppBrowserEvent> {
    return this.changes.pipe(filter((change) => change.id === this.id && change.type === type)) as Observable<any>;
  }

  close(): void {
    // It may be closed already.
    this.shell.invoke('closeWindow', this.id).catch(() => undefined);
  }

  hide(): void {
    this.setState('minimized');
  }

  show(): void {
    this.setState('normal');
  }

  async executeScript({ code = '' }: { code?: string }): Promise<unknown[]> {
    return [await this.shell.invoke('runInWindow', { id: this.id, code })];
  }

  async insertCSS({ code = '' }: { code?: string }): Promise<void> {
    await this.executeScript({
      code: `document.head.append(Object.assign(document.createElement('style'), { textContent: ${JSON.stringify(code)} }))`,
    });
  }

  private setState(state: DesktopWindow['state']): void {
    this.shell.invoke('setWindowState', { id: this.id, state }).catch(() => undefined);
  }
}

/** Opens pages of sites in windows of the desktop shell. */
@Injectable()
export class InAppBrowserMock extends InAppBrowser {
  private readonly changes = new Subject<DesktopWindowChange>();

  constructor() {
    super();
    const zone = inject(NgZone);
    desktopShell()!.on('windowChanged', (change) => zone.run(() => this.changes.next(change)));
  }

  override create(
    url: string,
    _target?: string,
    options: string | InAppBrowserOptions = 'location=yes',
  ): InAppBrowserObject {
    const text = typeof options === 'string' ? options : Object.entries(options).map((pair) => pair.join('='));

    return new InAppBrowserObjectMock(url, String(text), this.changes) as unknown as InAppBrowserObject;
  }
}
