import { isDevice } from './environment';

const NAME = 'calvenor-launch';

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
  const answer = sessionStorage.getItem(NAME);
  if (answer) {
    sessionStorage.removeItem(NAME);
    receive(answer);
  }
}
