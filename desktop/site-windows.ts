import type { DesktopWindow, DesktopWindowChange } from '../src/platform/environment';
import type { Browser } from './browser';

interface OpenWindow {
  id: string;
  /** Also the name of the page's main frame. */
  targetId: string;
  sessionId: string;
}

/** Windows for pages of sites, with cookies that they share and that the application never sees. */
export class SiteWindows {
  private readonly windows: OpenWindow[] = [];

  constructor(
    private readonly browser: Browser,
    /** Keeps the cookies. */
    readonly context: string,
    tell: (change: DesktopWindowChange) => void,
  ) {
    const ofSession = (session: string): OpenWindow | undefined =>
      this.windows.find(({ sessionId }) => sessionId === session);

    browser.on('Network.requestWillBeSent', ({ type, frameId, request }, session) => {
      const window = ofSession(session);
      // Redirects come here as well, also one that ends at a link of the application.
      if (window && type === 'Document' && frameId === window.targetId) {
        tell({ id: window.id, type: 'loadstart', url: request.url + (request.urlFragment ?? '') });
      }
    });
    browser.on('Page.loadEventFired', async (_event, session) => {
      const window = ofSession(session);
      if (window) {
        const url = await this.run(window.id, 'location.href').catch(() => '');
        tell({ id: window.id, type: 'loadstop', url: String(url) });
      }
    });
    browser.on('Target.detachedFromTarget', ({ sessionId }) => {
      const window = ofSession(sessionId);
      if (window) {
        this.windows.splice(this.windows.indexOf(window), 1);
        tell({ id: window.id, type: 'exit', url: '' });
      }
    });
  }

  async open({ id, url, width, height, state, clearCookies, userAgent }: DesktopWindow): Promise<void> {
    if (!/^https?:/i.test(url)) {
      throw new Error('Only pages of the web open in a window');
    }
    const browserContextId = this.context;
    if (clearCookies) {
      await this.browser.send('Storage.clearCookies', { browserContextId }).catch(() => undefined);
    }
    const { targetId } = await this.browser.send('Target.createTarget', {
      url: 'about:blank',
      browserContextId,
      newWindow: true,
      width,
      height,
    });
    const { sessionId } = await this.browser.send('Target.attachToTarget', { targetId, flatten: true });
    this.windows.push({ id, targetId, sessionId });
    await this.browser.send('Page.enable', undefined, sessionId);
    await this.browser.send('Network.enable', undefined, sessionId);
    if (userAgent) {
      await this.browser.send('Emulation.setUserAgentOverride', { userAgent }, sessionId);
    }
    if (state !== 'normal') {
      await this.setState({ id, state });
    }
    await this.browser.send('Page.navigate', { url }, sessionId);
  }

  async setState({ id, state }: Pick<DesktopWindow, 'id' | 'state'>): Promise<void> {
    const { targetId } = this.find(id);
    const { windowId } = await this.browser.send('Browser.getWindowForTarget', { targetId });
    await this.browser.send('Browser.setWindowBounds', { windowId, bounds: { windowState: state } });
  }

  async run(id: string, expression: string): Promise<unknown> {
    const { result, exceptionDetails } = await this.browser.send(
      'Runtime.evaluate',
      { expression, returnByValue: true, awaitPromise: true },
      this.find(id).sessionId,
    );
    if (exceptionDetails) {
      throw new Error(exceptionDetails.exception?.description ?? exceptionDetails.text);
    }

    return result.value;
  }

  async close(id: string): Promise<void> {
    await this.browser.send('Page.close', undefined, this.find(id).sessionId);
  }

  private find(id: string): OpenWindow {
    const window = this.windows.find((candidate) => candidate.id === id);
    if (!window) {
      throw new Error('The window is closed');
    }

    return window;
  }
}
