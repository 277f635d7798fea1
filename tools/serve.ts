import { createReadStream, existsSync, readFileSync, statSync } from 'node:fs';
import { type IncomingMessage, type Server, createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { extname, join, normalize, sep } from 'node:path';
import { createGzip } from 'node:zlib';

import { PracticeSite } from '../site/server';
import { packagesOf } from './files';

const TYPES: Record<string, string> = {
  '.css': 'text/css; charset=utf-8',
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.json': 'application/json',
  '.png': 'image/png',
  '.svg': 'image/svg+xml',
  '.wasm': 'application/wasm',
  '.woff2': 'font/woff2',
};
const DEMO_USER = 'mina';
const PORTS_TO_TRY = 50;
const COMPRESSED = /^(text|application\/(json|wasm)|image\/svg)/;

export interface Served {
  port: number;
  stop(): void;
}

/**
 * Serves the built application, and beside it the origin on which packages run: another port is one.
 *
 * @param ports The next free ones when they are taken.
 * @param demoSites Those that run beside it.
 */
export async function serve(folder: string, [port, packagePort] = [0, 0], demoSites: object = {}): Promise<Served> {
  const served: Served = {
    port: 0,
    stop: () => servers.forEach((server) => (server.closeAllConnections(), server.close())),
  };
  const packages = servePackages(folder, () => served.port);
  const origin = await onFreePort(packagePort, (candidate) => listen(packages, candidate));
  const application = serveApplication(folder, demoSites, origin);
  const servers = [packages, application];
  served.port = await onFreePort(port, (candidate) => listen(application, candidate));

  return served;
}

/** Serves the built application alone. */
export function serveApplication(folder: string, demoSites: object = {}, packagePort = 0): Server {
  return createServer((request, response) => {
    const { path, file } = findFile(folder, request);
    if (!file) {
      response.writeHead(404).end();

      return;
    }

    const type = TYPES[extname(file)] ?? 'application/octet-stream';
    const hashed = /-([A-Z0-9]{8}|[a-f0-9]{8})\.\w+$/.test(file);
    const headers = {
      'Content-Type': type,
      'Cache-Control': hashed ? 'public, max-age=31536000, immutable' : 'no-cache',
      'X-Content-Type-Options': 'nosniff',
      // Whoever could show the application in a frame could lay it under a page of their own.
      ...(extname(file) === '.html' && { 'Content-Security-Policy': "frame-ancestors 'none'" }),
    };

    if (path === '/' || path === '/index.html') {
      const sites = JSON.stringify(demoSites).replace(/&/g, '&amp;').replace(/'/g, '&#39;');
      const told =
        `<meta name="calvenor-demo-sites" content='${sites}'>` +
        (packagePort ? `<meta name="calvenor-package-origin" content="${besides(request, packagePort)}">` : '');
      response.writeHead(200, headers);
      response.end(readFileSync(file, 'utf8').replace('</head>', `${told}</head>`));
    } else if (COMPRESSED.test(type) && /\bgzip\b/.test(String(request.headers['accept-encoding']))) {
      response.writeHead(200, { ...headers, 'Content-Encoding': 'gzip' });
      createReadStream(file)
        .pipe(createGzip({ level: 6 }))
        .pipe(response);
    } else {
      response.writeHead(200, headers);
      createReadStream(file).pipe(response);
    }
  });
}

function servePackages(folder: string, getPort: () => number): Server {
  return createServer((request, response) => {
    const { file } = findFile(packagesOf(folder), request);
    if (!file) {
      response.writeHead(404).end();

      return;
    }
    response.writeHead(200, {
      'Content-Type': TYPES[extname(file)],
      'Cache-Control': 'no-cache',
      'X-Content-Type-Options': 'nosniff',
      // Nobody but the application may show packages, and ask for their results.
      'Content-Security-Policy': `frame-ancestors ${besides(request, getPort())}`,
      // A process of its own: otherwise a package in an endless loop stops the application.
      'Origin-Agent-Cluster': '?1',
    });
    createReadStream(file).pipe(response);
  });
}

function findFile(folder: string, request: IncomingMessage): { path: string; file?: string } {
  let path: string;
  try {
    path = normalize(decodeURIComponent(new URL(request.url ?? '/', 'http://localhost').pathname));
  } catch {
    return { path: '' };
  }
  const file = join(folder, path === '/' ? 'index.html' : path);

  return {
    path,
    file: file.startsWith(folder + sep) && existsSync(file) && statSync(file).isFile() ? file : undefined,
  };
}

/** Another port of the host under which somebody asks. */
function besides(request: IncomingMessage, port: number): string {
  const host = `http://${request.headers.host}`;

  return `http://${URL.canParse(host) ? new URL(host).hostname : '127.0.0.1'}:${port}`;
}

/** Serves the application and a practice site beside it, and says where they are and who can sign in. */
export async function serveWithSite(folder: string): Promise<void> {
  const site = await onFreePort(portFrom('SITE_PORT', 8200), (port) => PracticeSite.start({ port, content: 'all' }));
  const { username, password } = site.world.getUser(DEMO_USER)!;
  const { port } = await serve(folder, [portFrom('PORT', 8100), portFrom('PACKAGE_PORT', 8300)], {
    practice: { url: site.url, username, password },
  });

  console.log(`Application: http://127.0.0.1:${port}/`);
  console.log(`Practice site: ${site.url}/`);
  console.log(`Sign in as: ${username} / ${password}`);
}

function portFrom(name: string, fallback: number): number {
  const port = Number(process.env[name] || fallback);
  if (!Number.isInteger(port) || port < 0 || port > 65535) {
    throw new Error(`${name} is no port: ${process.env[name]}`);
  }

  return port;
}

/** Takes the port or, when it is taken, the next free one. */
async function onFreePort<T>(port: number, start: (port: number) => Promise<T>): Promise<T> {
  for (let candidate = port; ; candidate++) {
    try {
      return await start(candidate);
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE' || candidate >= port + PORTS_TO_TRY) {
        throw error;
      }
    }
  }
}

export function listen(server: Server, port = 0): Promise<number> {
  return new Promise((resolve, reject) => {
    server.once('error', reject);
    server.listen(port, '127.0.0.1', () => {
      server.off('error', reject);
      resolve((server.address() as AddressInfo).port);
    });
  });
}
