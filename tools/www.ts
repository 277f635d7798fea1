import { createReadStream, existsSync, readFileSync, statSync } from 'node:fs';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { join, posix, relative, sep } from 'node:path';
import { createGzip, gzipSync } from 'node:zlib';

import { headersOf } from '../src/platform/service-worker/headers';

const COMPRESSED = /^(text|application\/(json|wasm)|image\/svg)/;

/** Packages may set cookies for all names beside theirs: browsers keep 180 of 4 kB each, and send them all. */
export const MAX_HEADER_SIZE = 1024 * 1024;

/**
 * Answers with a file of the built application.
 *
 * @param told What the page is told, by the names that it reads (`calvenor-…`).
 */
export function answerWithApplication(
  folder: string,
  request: IncomingMessage,
  response: ServerResponse,
  told: Record<string, string> = {},
): void {
  const { path, file } = findFile(folder, request);
  if (!file) {
    response.writeHead(404).end();

    return;
  }

  const headers = headersOf(relative(folder, file), told['package-origin']);
  const type = headers['Content-Type'];

  if (path === '/' || path === '/index.html') {
    const metas = Object.entries(told).map(
      ([name, text]) =>
        `<meta name="calvenor-${name}" content='${text.replace(/&/g, '&amp;').replace(/'/g, '&#39;')}'>`,
    );
    const page = readFileSync(file, 'utf8').replace('</head>', () => `${metas.join('')}</head>`);
    const isCompressed = /\bgzip\b/.test(String(request.headers['accept-encoding']));
    response.writeHead(200, { ...headers, ...(isCompressed && { 'Content-Encoding': 'gzip' }) });
    response.end(isCompressed ? gzipSync(page) : page);
  } else if (COMPRESSED.test(type) && /\bgzip\b/.test(String(request.headers['accept-encoding']))) {
    response.writeHead(200, { ...headers, 'Content-Encoding': 'gzip' });
    createReadStream(file)
      .pipe(createGzip({ level: 6 }))
      .pipe(response);
  } else {
    response.writeHead(200, headers);
    createReadStream(file).pipe(response);
  }
}

/**
 * Answers with a file of the origin on which packages run.
 *
 * @param application The origin of the application.
 */
export function answerWithPackages(
  folder: string,
  request: IncomingMessage,
  response: ServerResponse,
  application: string,
): void {
  const { file } = findFile(folder, request);
  response.writeHead(file ? 200 : 404, {
    ...headersOf(file ? relative(folder, file) : ''),
    'Cache-Control': 'no-cache',
    // Nobody but the application may show packages, and ask for their results; and no worker outlives its page. A package
    // can also borrow the rights of a page that isn't there.
    'Content-Security-Policy': `frame-ancestors ${application}; worker-src 'self'`,
    'Permissions-Policy': 'unload=(self)',
    // A process of its own: otherwise a package in an endless loop stops the application.
    'Origin-Agent-Cluster': '?1',
  });
  if (file) {
    createReadStream(file).pipe(response);
  } else {
    response.end();
  }
}

function findFile(folder: string, request: IncomingMessage): { path: string; file?: string } {
  let path: string;
  try {
    path = posix.normalize(decodeURIComponent(new URL(request.url ?? '/', 'http://localhost').pathname));
  } catch {
    return { path: '' };
  }
  const file = join(folder, path === '/' ? 'index.html' : path);

  return {
    path,
    file: file.startsWith(folder + sep) && existsSync(file) && statSync(file).isFile() ? file : undefined,
  };
}
