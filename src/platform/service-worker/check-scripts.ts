/** Lets the service worker look whether all scripts in its store are as they were built, and put right those that aren't. */
export function checkStoredScripts(): void {
  navigator.serviceWorker?.controller?.postMessage({ checkScripts: true });
}
