import { isDevice } from './environment';
import { takeFromSession } from './session';

const NAME = 'calvenor-launch';
const early: string[] = [];

/**
 * The device hands over the link that starts the application once, long before a screen could act on it. Its plugin for
 * notifications keeps a tap that does the same until `fireQueuedEvents` is called.
 */
export function collectLaunches(): void {
  window.handleOpenURL = (url) => void early.push(url);
  window.skipLocalNotificationReady = true;
}

/** Receives the links that open the application, from the device's plugin and the desktop shell. */
export function receiveLaunches(receive: (url: string) => void): void {
  window.handleOpenURL = receive;
  early.splice(0).forEach(receive);
}

/**
 * Receives the logins that end in a window of the browser (see `assets/return.html`). Only pages of the application's
 * own origin can send them.
 *
 * @param isHere Whether the application runs in this tab, and not in another one that is open as well.
 * @param text What that window tells its user, should the browser not let it close itself.
 */
export function receiveBrowserLogins(
  receive: (answer: string) => void,
  isHere: () => boolean,
  text: () => string,
): void {
  if (isDevice()) {
    return;
  }
  const channel = new BroadcastChannel(NAME);
  channel.onmessage = ({ data }: MessageEvent<{ answer?: string }>): void => {
    if (data.answer && isHere()) {
      channel.postMessage({ text: text() });
      receive(data.answer);
    }
  };

  // The window in which the login began is gone: the application has opened in its place.
  const answer = takeFromSession(NAME);
  if (answer) {
    receive(answer);
  }
}

/**
 * Tells when another program may have shared files into the application. They lie in `INBOX_FOLDER` by then.
 *
 * @param receive Gets what has kept files from arriving: "space" or "other".
 */
export function receiveSharedFiles(receive: (problem?: string) => void): void {
  // The service worker has taken them, and opened this page.
  const address = new URL(location.href);
  const problem = address.searchParams.get('shared');
  if (problem !== null) {
    address.searchParams.delete('shared');
    history.replaceState(history.state, '', address);
  }
  if (problem) {
    receive(problem);
  }
  document.addEventListener('visibilitychange', () => document.visibilityState === 'visible' && receive());
  if (isDevice()) {
    (window as any).cordova.exec(
      (answer: string) => receive(answer || undefined),
      undefined,
      'SharedFiles',
      'watch',
      [],
    );
  }
}
