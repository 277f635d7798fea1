import { createReadStream, existsSync, readFileSync, statSync } from 'node:fs';
import { type Server, createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { extname, join, normalize } from 'node:path';
import { createGzip } from 'node:zlib';

import { PracticeSite } from '../site/server';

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

/** Serves the built application. The demo sites are those that run beside it. */
export function serveApplication(folder: string, demoSites: object = {}): Server {
  return createServer((request, response) => {
    let path: string;
    try {
      path = normalize(decodeURIComponent(new URL(request.url ?? '/', 'http://localhost').pathname));
    } catch {
      response.writeHead(400).end();

      return;
    }
    const file = join(folder, path === '/' ? 'index.html' : path);

    if (!file.startsWith(folder) || !existsSync(file) || !statSync(file).isFile()) {
      response.writeHead(404).end();

      return;
    }

    const type = TYPES[extname(file)] ?? 'application/octet-stream';
    const hashed = /-[A-Z0-9]{8}\.\w+$/.test(file);
    const headers = {
      'Content-Type': type,
      'Cache-Control': hashed ? 'public, max-age=31536000, immutable' : 'no-cache',
      'X-Content-Type-Options': 'nosniff',
      // Whoever could show the application in a frame could lay it under a page of their own.
      ...(extname(file) === '.html' && { 'Content-Security-Policy': "frame-ancestors 'none'" }),
    };

    if (path === '/' || path === '/index.html') {
      const sites = JSON.stringify(demoSites).replace(/&/g, '&amp;').replace(/'/g, '&#39;');
      response.writeHead(200, headers);
      response.end(
        readFileSync(file, 'utf8').replace('</head>', `<meta name="calvenor-demo-sites" content='${sites}'></head>`),
      );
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

/** Serves the application and a practice site beside it, and says where they are and who can sign in. */
export async function serveWithSite(folder: string): Promise<void> {
  const site = await onFreePort(portFrom('SITE_PORT', 8200), (port) => PracticeSite.start({ port, content: 'all' }));
  const { username, password } = site.world.getUser(DEMO_USER)!;
  const server = serveApplication(folder, { practice: { url: site.url, username, password } });
  const port = await onFreePort(portFrom('PORT', 8100), (candidate) => listen(server, candidate));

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

function listen(server: Server, port: number): Promise<number> {
  return new Promise((resolve, reject) => {
    server.once('error', reject);
    server.listen(port, '127.0.0.1', () => {
      server.off('error', reject);
      resolve((server.address() as AddressInfo).port);
    });
  });
}
