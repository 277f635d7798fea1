import { decodePath } from '../files/addresses';
import { answerFile } from '../service-worker/stored-files';
import type { FileAnswer, FileRequest } from './protocol';

/**
 * Service worker of the origin on which only packages run. It has the origin's own files (`tools/packages.ts` puts them
 * in, since a package could change those in a cache), and asks the application for those of the package.
 */
declare const OWN: Record<string, { type: string; text: string }>;

const scope = self as unknown as ServiceWorkerGlobalScope;
const application = new URL(scope.location.href).searchParams.get('application') ?? '';
const FILE_PATIENCE_MS = 15000;
const SERVER_PATIENCE_MS = 2000;
/** A page is made of several files, and shouldn't wait for a silent server with each. */
const SILENT_SERVER_PATIENCE_MS = 200;

/**
 * Names of one author begin with a hash. Elsewhere authors follow one another, and what outlives its page would meet the
 * next: in some browsers a shared worker does. Those made of texts (`blob:`) can't be told from others.
 */
const POLICY = /^[0-9a-f]{32}\./.test(scope.location.hostname) ? '' : "worker-src 'self'";
/** Of pages. Learning packages say the most important thing in `unload`, which some browsers are about to drop. */
const ALLOWED = 'unload=(self)';

/** Browsers of this kind answer synchronous requests without this worker (`direct-reads.ts`). */
const NEEDS_DIRECT_READS = 'userAgentData' in scope.navigator;
const PAGE = /^(document|i?frame|embed|object)$/;
const HEAD_SIZE = 65536;
/** What may stand before a page's first element. After it a script changes nothing about how the page is read. */
const PROLOGUE = /^(ï»¿)?(\s|<!--.*?-->|<\?.*?>)*(<!doctype[^>]*>)?/is;
/** Each of its characters takes two bytes, so that a text of ours would spoil it. */
const TWO_BYTES = /^(ÿþ|þÿ)/;
const SERVE_PAGE =
  '<script>try{let w=self;while(!w.servePage&&w!==w.parent)w=w.parent;w.servePage(self)}catch{}document.currentScript.remove()</script>';

const channels = new Map<string, BroadcastChannel>();
const waiting = new Map<string, (file: Blob | null) => void>();
/** A film is asked for in many parts. */
const known = new Map<string, Blob>();
let serverPatience = SERVER_PATIENCE_MS;

scope.addEventListener('install', (event) => event.waitUntil(scope.skipWaiting()));
scope.addEventListener('activate', (event) => event.waitUntil(scope.clients.claim()));

scope.addEventListener('message', ({ ports: [port] }) => {
  void scope.clients.matchAll({ includeUncontrolled: true, type: 'all' }).then((clients) => {
    const others = clients.filter(({ url }) => url !== scope.location.href && !OWN[new URL(url).pathname]);
    port.postMessage(others.length);
  });
});

scope.addEventListener('fetch', (event) => {
  const { request, clientId } = event;
  const { origin, pathname } = new URL(request.url);
  const address = origin + pathname;
  const [, launch, path] = /^\/package\/([^/]+)\/(.*)$/.exec(pathname) ?? [];

  if (origin === scope.location.origin) {
    if (POLICY && request.destination === 'sharedworker') {
      event.respondWith(Response.error());
    } else if (launch) {
      event.respondWith(answer(request, launch, { path: decodePath(path) }));
    } else if (OWN[pathname]) {
      event.respondWith(ownFile(request, pathname));
    }
  } else if (application && address.startsWith(application) && request.method === 'GET') {
    event.respondWith(
      launchOf(clientId).then((id) => (id ? answer(request, id, { path: address, isAddress: true }) : fetch(request))),
    );
  }
});

/** The server's answer counts: a package may have started this worker for an application of its own. */
async function ownFile(request: Request, path: string): Promise<Response> {
  const served = await Promise.race([
    fetch(request).catch(() => undefined),
    new Promise<undefined>((resolve) => setTimeout(resolve, serverPatience)),
  ]);
  serverPatience = served ? SERVER_PATIENCE_MS : SILENT_SERVER_PATIENCE_MS;

  return served?.ok
    ? served
    : new Response(OWN[path].text, {
        headers: {
          'Content-Type': OWN[path].type,
          'Content-Security-Policy': `frame-ancestors ${new URL(application).origin}; worker-src 'self'`,
          'Permissions-Policy': ALLOWED,
          'Origin-Agent-Cluster': '?1',
          'X-Content-Type-Options': 'nosniff',
        },
      });
}

async function launchOf(clientId: string): Promise<string | undefined> {
  const client = await scope.clients.get(clientId);

  return /\/package\/([^/]+)\//.exec(client?.url ?? '')?.[1];
}

async function answer(
  request: Request,
  launch: string,
  wanted: Pick<FileRequest, 'path' | 'isAddress'>,
): Promise<Response> {
  const key = `${launch}/${wanted.path}`;
  const file = known.get(key) ?? (await ask(launch, wanted));
  if (!file) {
    return new Response('There is no such file', {
      status: 404,
      headers: { 'Content-Type': 'text/plain', 'Content-Security-Policy': POLICY },
    });
  }
  known.set(key, file);

  const isPage = NEEDS_DIRECT_READS && PAGE.test(request.destination) && file.type.startsWith('text/html');
  const response = await answerFile(request, isPage ? await withScript(file) : file, wanted.path);
  response.headers.set('Content-Security-Policy', POLICY);
  response.headers.set('Permissions-Policy', ALLOWED);

  return response;
}

async function withScript(page: Blob): Promise<Blob> {
  // A character for each byte.
  const head = new TextDecoder('latin1').decode(await page.slice(0, HEAD_SIZE).arrayBuffer());
  if (TWO_BYTES.test(head)) {
    return page;
  }
  const { length } = PROLOGUE.exec(head)![0];

  return new Blob([page.slice(0, length), SERVE_PAGE, page.slice(length)], { type: page.type });
}

/**
 * Not by a message to the frame, whose thread a package may keep busy; and without a port, since this worker is stopped
 * when it has nothing to do and starts again without its memory.
 */
function ask(launch: string, wanted: Pick<FileRequest, 'path' | 'isAddress'>): Promise<Blob | null> {
  let channel = channels.get(launch);
  if (!channel) {
    channel = new BroadcastChannel(launch);
    channel.onmessage = ({ data }: MessageEvent<FileRequest | FileAnswer>) => {
      if ('file' in data) {
        waiting.get(data.id)?.(data.file);
      }
    };
    channels.set(launch, channel);
  }

  return new Promise((resolve) => {
    const id = crypto.randomUUID();
    const finish = (file: Blob | null): void => {
      waiting.delete(id);
      resolve(file);
    };
    waiting.set(id, finish);
    setTimeout(finish, FILE_PATIENCE_MS, null);
    channel.postMessage({ id, ...wanted } satisfies FileRequest);
  });
}
