import { STORED_PREFIX, decodePath } from '../files/addresses';
import { type Build, StoredApplication } from './application';
import { SHARE_PATH, takeSharedFiles } from './shared-files';
import { answerStoredFile } from './stored-files';

/** `tools/service-worker.ts` knows it once the application is built. */
declare const BUILD: Build;

const scope = self as unknown as ServiceWorkerGlobalScope;
const address = new URL('./', scope.location.href).href;
const application = new StoredApplication(address, BUILD);

/** TypeScript doesn't know yet that browsers can answer without the worker. */
type InstallEvent = ExtendableEvent & { addRoutes?(route: object): Promise<void> };

const clean = async (): Promise<void> => {
  const open = await scope.clients.matchAll({ includeUncontrolled: true, type: 'all' });
  await application.clean(open.map(({ id }) => id));
};

scope.addEventListener('install', (event: InstallEvent) => {
  event.waitUntil(application.install().then(() => scope.skipWaiting()));
  // A browser may stop this worker while a page gets its scripts, and never asks again for one that has failed. Those that
  // can take scripts out of the store without it.
  const routes = event.addRoutes?.({ condition: { urlPattern: `${address}:name.js` }, source: 'cache' });
  event.waitUntil(Promise.resolve(routes).catch(() => undefined));
});
scope.addEventListener('activate', (event) => event.waitUntil(scope.clients.claim().then(clean)));
scope.addEventListener('message', (event) => {
  const { data, source } = event;
  if (!(source instanceof Client)) {
    return;
  }
  if (typeof data?.build === 'string') {
    event.waitUntil(application.remember(source.id, data.build).then(() => scope.clients.claim()));
  }
  if (data?.checkScripts) {
    event.waitUntil(application.mendScripts());
  }
  if (Array.isArray(data?.mendScripts)) {
    const [port] = event.ports;
    event.waitUntil(
      application.mendScripts(data.mendScripts).then(
        (isWhole) => port?.postMessage(isWhole),
        () => port?.postMessage(false),
      ),
    );
  }
});

scope.addEventListener('fetch', (event) => {
  const { request, clientId, resultingClientId } = event;
  const url = new URL(request.url);
  url.hash = '';
  if (request.method === 'POST' && url.href === address + SHARE_PATH) {
    event.respondWith(takeSharedFiles(request, address));
  }
  if (request.method !== 'GET' || !url.href.startsWith(address)) {
    return;
  }
  const path = url.pathname.slice(new URL(address).pathname.length);

  if (path.startsWith(STORED_PREFIX)) {
    event.respondWith(answerStoredFile(request, decodePath(path.slice(STORED_PREFIX.length))));
  } else if (request.mode === 'navigate') {
    if (path === '' || path === 'index.html') {
      event.respondWith(application.openPage(resultingClientId));
      event.waitUntil(application.renew().catch(() => undefined));
    }
  } else {
    if (resultingClientId) {
      event.waitUntil(application.inherit(clientId, resultingClientId));
    }
    event.respondWith(application.answer(request, clientId));
  }
});
