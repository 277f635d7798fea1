import { type IncomingMessage, type Server, createServer } from 'node:http';
import type { AddressInfo } from 'node:net';

import { PracticeSite } from '../site/server';
import { packagesOf } from './files';
import { answerWithApplication, answerWithPackages } from './www';

const DEMO_USER = 'mina';
const PORTS_TO_TRY = 50;

export interface Served {
  port: number;
  stop(): void;
  /** From now on nobody gets an answer, and nobody is turned away. */
  silence(): void;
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
    silence: () => servers.forEach((server) => server.removeAllListeners('request')),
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
  return createServer((request, response) =>
    answerWithApplication(folder, request, response, {
      'demo-sites': JSON.stringify(demoSites),
      ...(packagePort && { 'package-origin': besides(request, packagePort, '*.packages.') }),
    }),
  );
}

function servePackages(folder: string, getPort: () => number): Server {
  return createServer((request, response) =>
    answerWithPackages(packagesOf(folder), request, response, besides(request, getPort())),
  );
}

/**
 * Another port of the host under which somebody asks.
 *
 * @param names In front of it where any name leads to this machine.
 */
function besides(request: IncomingMessage, port: number, names = ''): string {
  const address = `http://${request.headers.host}`;
  const host = URL.canParse(address) ? new URL(address).hostname.replace(/^\w+\.packages\./, '') : '127.0.0.1';

  return `http://${host.endsWith('.localhost') ? names : ''}${host}:${port}`;
}

/** Serves the application and a practice site beside it, and says where they are and who can sign in. */
export async function serveWithSite(folder: string): Promise<void> {
  const site = await onFreePort(portFrom('SITE_PORT', 8200), (port) => PracticeSite.start({ port, content: 'all' }));
  const older = await onFreePort(Number(new URL(site.url).port) + 1, (port) =>
    PracticeSite.start({ port, content: 'all', older: true }),
  );
  const { username, password } = site.world.getUser(DEMO_USER)!;
  const { port } = await serve(folder, [portFrom('PORT', 8100), portFrom('PACKAGE_PORT', 8300)], {
    practice: { url: site.url, username, password },
  });

  console.log(`Application: http://calvenor.localhost:${port}/`);
  console.log(`Practice site: ${site.url}/`);
  console.log(`One of an older version: ${older.url}/`);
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
