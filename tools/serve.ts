import { type IncomingMessage, type Server, createServer } from 'node:http';
import type { AddressInfo } from 'node:net';

import { PracticeSite } from '../site/server';
import { packagesOf } from './files';
import { MAX_HEADER_SIZE, answerWithApplication, answerWithPackages } from './www';

const LEARNER = 'mina';
const TEACHER = 'ada';
const PACKAGES_HOST = 'calvenor-packages.localhost';
const LOOPBACK = /^127\.0\.0\.1$|(^|\.)localhost$/;
const PORTS_TO_TRY = 50;

export interface Served {
  port: number;
  stop(): void;
  /** From now on nobody gets an answer, and nobody is turned away. */
  silence(): void;
}

/**
 * Serves the built application, and beside it the origins on which packages run.
 *
 * @param ports The next free ones when they are taken.
 * @param demoSites Those that run beside it.
 * @param hasOneOrigin All packages share one, as on hosts that can't have more.
 */
export async function serve(
  folder: string,
  [port, packagePort] = [0, 0],
  demoSites: object = {},
  hasOneOrigin = false,
): Promise<Served> {
  const served: Served = {
    port: 0,
    stop: () => servers.forEach((server) => (server.closeAllConnections(), server.close())),
    silence: () => servers.forEach((server) => server.removeAllListeners('request')),
  };
  const packages = servePackages(folder, () => served.port);
  const origin = await onFreePort(packagePort, (candidate) => listen(packages, candidate));
  const application = serveApplication(folder, demoSites, origin, hasOneOrigin ? 'shared' : '*');
  const servers = [packages, application];
  served.port = await onFreePort(port, (candidate) => listen(application, candidate));

  return served;
}

/** Serves the built application alone. */
export function serveApplication(folder: string, demoSites: object = {}, packagePort = 0, name = '*'): Server {
  return createServer({ maxHeaderSize: MAX_HEADER_SIZE }, (request, response) =>
    answerWithApplication(folder, request, response, {
      'demo-sites': JSON.stringify(demoSites),
      ...(packagePort && { 'package-origin': packagesBeside(request, packagePort, name) }),
    }),
  );
}

function servePackages(folder: string, getPort: () => number): Server {
  return createServer({ maxHeaderSize: MAX_HEADER_SIZE }, (request, response) =>
    answerWithPackages(packagesOf(folder), request, response, applicationsBeside(request, getPort())),
  );
}

/**
 * For this machine's browsers a site of their own, as `docs/hosting.md` asks for it. Other devices know no names of this
 * machine: for them it is another port.
 */
function packagesBeside(request: IncomingMessage, port: number, name: string): string {
  const host = hostOf(request);

  return LOOPBACK.test(host) ? `http://${name}.${PACKAGES_HOST}:${port}` : `http://${host}:${port}`;
}

function applicationsBeside(request: IncomingMessage, port: number): string {
  const host = hostOf(request);
  const hosts = host.endsWith(PACKAGES_HOST) ? ['127.0.0.1', 'localhost', '*.localhost'] : [host];

  return hosts.map((one) => `http://${one}:${port}`).join(' ');
}

function hostOf(request: IncomingMessage): string {
  const address = `http://${request.headers.host}`;

  return URL.canParse(address) ? new URL(address).hostname : '127.0.0.1';
}

/** Serves the application and a practice site beside it, and says where they are and who can sign in. */
export async function serveWithSite(folder: string): Promise<void> {
  const site = await onFreePort(portFrom('SITE_PORT', 8200), (port) => PracticeSite.start({ port, content: 'all' }));
  const older = await onFreePort(Number(new URL(site.url).port) + 1, (port) =>
    PracticeSite.start({ port, content: 'all', older: true }),
  );
  const [learner, teacher] = [LEARNER, TEACHER].map((name) => site.world.getUser(name)!);
  const { username, password } = learner;
  const { port } = await serve(folder, [portFrom('PORT', 8100), portFrom('PACKAGE_PORT', 8300)], {
    practice: { url: site.url, username, password },
  });

  console.log(`Application: http://calvenor.localhost:${port}/`);
  console.log(`Practice site: ${site.url}/`);
  console.log(`One of an older version: ${older.url}/`);
  console.log(`Learner: ${username} / ${password}`);
  console.log(`Teacher: ${teacher.username} / ${teacher.password}`);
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
