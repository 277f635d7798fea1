/** Lets the service worker look whether all scripts in its store are as they were built, and put right those that aren't. */
export function checkStoredScripts(): void {
  navigator.serviceWorker?.controller?.postMessage({ checkScripts: true });
}

/** A silent host, or a worker of an older build, would keep the page waiting. */
const PATIENCE_MS = 10000;

/**
 * Lets the service worker put right only these scripts, for a page that waits for them.
 *
 * @returns Whether they are there now.
 */
export function mendScripts(files: string[]): Promise<boolean> {
  const worker = navigator.serviceWorker?.controller;
  if (!worker) {
    return Promise.resolve(false);
  }

  return new Promise((resolve) => {
    const { port1, port2 } = new MessageChannel();
    const finish = (isMended: boolean): void => {
      port1.close();
      resolve(isMended);
    };
    port1.onmessage = ({ data }) => finish(data === true);
    setTimeout(finish, PATIENCE_MS, false);
    worker.postMessage({ mendScripts: files }, [port2]);
  });
}
