import { type IncomingMessage, type ServerResponse, createServer } from 'node:http';
import type { AddressInfo } from 'node:net';

import { MAX_HEADER_SIZE, answerWithApplication, answerWithPackages } from '../tools/www';

/** What the application stores belongs to this address, so it never changes. */
export const HOST = 'calvenor.localhost';
/**
 * Packages of others run their scripts here, away from what the application stores. It is a site of its own for the browser:
 * below the application's name they could set cookies for it, so many that no request gets through any more.
 */
export const PACKAGES_HOSTS = '*.calvenor-packages.localhost';
/** Where they ran before. The application fetches what they have said there, and empties it when an account goes. */
const FORMER_PACKAGES_HOSTS = `*.packages.${HOST}`;
export const ORIGIN = `http://${HOST}`;
/** An empty page, to prepare the window before the application starts in it. */
export const START = `${ORIGIN}/start`;

/**
 * Serves the application and the origins of packages. Everything there is public: who else runs programs on this machine
 * may read it, and gets nothing that the user has stored.
 *
 * @returns Where the browser finds the hosts. The port is another one at every start.
 */
export async function serve(www: string): Promise<string> {
  const answerPackages = (request: IncomingMessage, response: ServerResponse): void =>
    answerWithPackages(`${www}-packages`, request, response, ORIGIN);
  const answerApplication = (request: IncomingMessage, response: ServerResponse): void => {
    if (ORIGIN + request.url === START) {
      response.setHeader('Content-Type', 'text/html').end('<meta name="color-scheme" content="light dark">');
    } else {
      answerWithApplication(www, request, response, { 'package-origin': `http://${PACKAGES_HOSTS}` });
    }
  };
  const hosts = new Map([
    [HOST, answerApplication],
    [PACKAGES_HOSTS, answerPackages],
    [FORMER_PACKAGES_HOSTS, answerPackages],
  ]);
  const server = createServer({ maxHeaderSize: MAX_HEADER_SIZE }, (request, response) => {
    // Nothing has a long way to go.
    delete request.headers['accept-encoding'];
    const answer = hosts.get((request.headers.host ?? '').replace(/^\w+(?=\.(calvenor-)?packages\.)/, '*'));
    if (answer) {
      answer(request, response);
    } else {
      response.writeHead(404).end();
    }
  });
  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    // It serves a browser, and ends with whoever has started that.
    server.unref().listen(0, '127.0.0.1', resolve);
  });
  const { port } = server.address() as AddressInfo;

  return [...hosts.keys()].map((host) => `MAP ${host}:80 127.0.0.1:${port}`).join(', ');
}
