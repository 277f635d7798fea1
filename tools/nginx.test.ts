import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, get } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { gunzipSync } from 'node:zlib';

import { afterAll, beforeAll, expect, test } from 'vitest';

import { asBuilt } from '../src/platform/service-worker/whole';
import { ROOT } from './files';
import { listen } from './serve';
import { answerWithApplication, answerWithPackages } from './www';

const PACKAGES = 'https://*.packages.example.org';
const PAGE = '<!doctype html><html><head>\n  <title>Calvenor</title>\n</head><body></body></html>';
const HEADERS = [
  'cache-control',
  'content-encoding',
  'content-security-policy',
  'origin-agent-cluster',
  'permissions-policy',
  'x-content-type-options',
];

interface Answer {
  status?: number;
  headers: Record<string, unknown>;
  text: string;
}

const folder = mkdtempSync(join(tmpdir(), 'nginx-'));
let nginx: ChildProcess | undefined;
let port = 0;

function hasNginx(): boolean {
  try {
    execFileSync('nginx', ['-v'], { stdio: 'ignore' });

    return true;
  } catch {
    return false;
  }
}

function ask(at: number, host: string, path: string): Promise<Answer> {
  return new Promise((resolve, reject) => {
    get({ host: '127.0.0.1', port: at, path, headers: { host, 'accept-encoding': 'gzip' } }, (response) => {
      const parts: Buffer[] = [];
      response.on('data', (part: Buffer) => parts.push(part));
      response.on('end', () =>
        resolve({
          status: response.statusCode,
          headers: Object.fromEntries(HEADERS.map((name) => [name, response.headers[name]])),
          text: (response.headers['content-encoding']
            ? gunzipSync(Buffer.concat(parts))
            : Buffer.concat(parts)
          ).toString(),
        }),
      );
    }).on('error', reject);
  });
}

beforeAll(async () => {
  const put = (path: string, text: string): void => {
    mkdirSync(join(folder, path, '..'), { recursive: true });
    writeFileSync(join(folder, path), text);
  };
  const script = '/* long enough to travel compressed */'.repeat(100);
  put('current/www/index.html', PAGE);
  put('current/www/main-0a1b2c3d.js', script);
  put('current/www/assets/lang/en.json', JSON.stringify({ script }));
  put('previous/www/chunk-00001111.js', script);
  put('current/www-packages/frame.html', PAGE);

  // A free port, by the time that it is used again.
  const probe = createServer();
  port = await listen(probe);
  await new Promise((resolve) => probe.close(resolve));

  const site = readFileSync(join(ROOT, 'docs/nginx.conf'), 'utf8')
    .replaceAll('/srv/calvenor', folder)
    .replaceAll('listen 443 ssl', `listen 127.0.0.1:${port}`)
    .replace(/^ *ssl_.*$/gm, '');
  const temporary = ['client_body', 'proxy', 'fastcgi', 'uwsgi', 'scgi'].map(
    (name) => `${name}_temp_path ${folder}/${name};`,
  );
  put('site.conf', site);
  put(
    'nginx.conf',
    `${process.getuid?.() === 0 ? 'user root;' : ''} daemon off; pid ${folder}/pid; error_log ${folder}/errors; events {}
    http { include /etc/nginx/mime.types; access_log off; ${temporary.join(' ')} include ${folder}/site.conf; }`,
  );
});

afterAll(async () => {
  if (nginx && nginx.exitCode === null) {
    const ended = new Promise((resolve) => nginx!.once('exit', resolve));
    nginx.kill();
    await ended;
  }
  rmSync(folder, { recursive: true, force: true });
});

test.skipIf(!hasNginx())('the documented configuration of nginx answers like the server of this project', async () => {
  nginx = spawn('nginx', ['-p', folder, '-c', join(folder, 'nginx.conf'), '-e', join(folder, 'errors')], {
    stdio: ['ignore', 'ignore', 'inherit'],
  });
  await expect.poll(() => ask(port, 'learn.example.org', '/').catch(() => undefined), { timeout: 30000 }).toBeTruthy();

  const model = createServer((request, response) => {
    if (request.headers.host === 'learn.example.org') {
      answerWithApplication(join(folder, 'current/www'), request, response, { 'package-origin': PACKAGES });
    } else {
      answerWithPackages(join(folder, 'current/www-packages'), request, response, 'https://learn.example.org');
    }
  });
  await listen(model);
  const { port: modelPort } = model.address() as AddressInfo;
  try {
    for (const path of ['/main-0a1b2c3d.js', '/assets/lang/en.json']) {
      const [expected, answer] = await Promise.all([modelPort, port].map((at) => ask(at, 'learn.example.org', path)));
      expect({ ...answer, text: '' }, path).toEqual({ ...expected, text: '' });
    }
    for (const path of ['/frame.html', '/nothing.html']) {
      const [expected, answer] = await Promise.all(
        [modelPort, port].map((at) => ask(at, 'a1.packages.example.org', path)),
      );
      expect({ ...answer, text: '' }, path).toEqual({ ...expected, text: '' });
    }
    const [expected, page] = await Promise.all([modelPort, port].map((at) => ask(at, 'learn.example.org', '/')));
    expect(page.headers).toEqual(expected.headers);
    expect(page.text).toContain(`content="${PACKAGES}"`);
    expect(asBuilt(page.text)).toBe(asBuilt(PAGE));
  } finally {
    model.close();
  }

  expect((await ask(port, 'learn.example.org', '/chunk-00001111.js')).status, 'of the previous build').toBe(200);
  for (const path of ['/chunk-99999999.js', '/assets/nothing.json']) {
    const { status, headers } = await ask(port, 'learn.example.org', path);
    expect({ status, cache: headers['cache-control'] }, path).toEqual({ status: 404, cache: undefined });
  }
});
