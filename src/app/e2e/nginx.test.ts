import { type ChildProcess, execFileSync, spawn, spawnSync } from 'node:child_process';
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, get } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { gunzipSync } from 'node:zlib';

import { expect, test } from '@playwright/test';

import { ROOT } from '../../../tools/files';
import { listen } from '../../../tools/serve';
import { MAX_HEADER_SIZE, answerWithApplication, answerWithPackages } from '../../../tools/www';

/** Browsers trust these names without a certificate, and know where they are. */
const HOST = 'learn.localhost';
const PACKAGES_HOST = 'calvenor-packages.localhost';
const HEADERS = [
  'cache-control',
  'content-encoding',
  'content-security-policy',
  'origin-agent-cluster',
  'permissions-policy',
  'x-content-type-options',
];

let folder = '';
let published = '';
let nginx: ChildProcess | undefined;

/** Runs the commands of the documentation. */
function publish(name: string): void {
  const [commands] = /^ {4}mkdir (.+\n)+/m.exec(readFileSync(join(ROOT, 'docs/hosting.md'), 'utf8'))!;
  const own = commands.replaceAll('/srv/calvenor', published).replaceAll('2026-08-01', name);
  execFileSync('sh', ['-e', '-c', own], { cwd: ROOT, stdio: 'inherit' });
}

function ask(port: number, host: string, path: string, cookie = '') {
  return new Promise<{ status?: number; headers: Record<string, unknown>; text: string }>((resolve, reject) => {
    const headers = { host: `${host}:${port}`, 'accept-encoding': 'gzip', cookie };
    get({ host: '127.0.0.1', port, path, headers }, (response) => {
      const parts: Buffer[] = [];
      response.on('data', (part: Buffer) => parts.push(part));
      response.on('end', () => {
        const content = Buffer.concat(parts);
        resolve({
          status: response.statusCode,
          headers: Object.fromEntries(HEADERS.map((name) => [name, response.headers[name]])),
          text: (response.headers['content-encoding'] ? gunzipSync(content) : content).toString(),
        });
      });
    }).on('error', reject);
  });
}

async function stopNginx(): Promise<void> {
  if (nginx && nginx.exitCode === null) {
    const ended = new Promise((resolve) => nginx!.once('exit', resolve));
    nginx.kill();
    await ended;
  }
}

test.skip(
  process.platform !== 'linux' || !!spawnSync('nginx', ['-v']).error,
  'The documented commands and the configuration need nginx on Linux',
);

test.beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'nginx-'));
  published = join(folder, 'calvenor');
});

test.afterAll(async () => {
  await stopNginx();
  rmSync(folder, { recursive: true, force: true });
});

test('published as documented, the application opens through nginx, and again without a connection', async ({
  page,
}) => {
  publish('first');
  writeFileSync(join(published, 'first/www/chunk-00001111.js'), '');
  publish('second');

  // A free port, by the time that it is used again.
  const probe = createServer();
  const port = await listen(probe);
  await new Promise((resolve) => probe.close(resolve));
  const application = `http://${HOST}:${port}`;
  const packages = `http://*.${PACKAGES_HOST}:${port}`;
  const temporary = ['client_body', 'proxy', 'fastcgi', 'uwsgi', 'scgi'].map(
    (name) => `${name}_temp_path ${folder}/${name};`,
  );
  const site = readFileSync(join(ROOT, 'docs/nginx.conf'), 'utf8')
    .replaceAll('/srv/calvenor', published)
    .replaceAll('https://learn.example.org', application)
    .replaceAll('https://*.example-packages.org', packages)
    .replaceAll('learn.example.org', HOST)
    .replaceAll('example-packages.org', PACKAGES_HOST)
    .replaceAll('listen 443 ssl', `listen 127.0.0.1:${port}`)
    .replace(/^ *ssl_.*$/gm, '');
  const config = join(folder, 'nginx.conf');
  writeFileSync(
    config,
    `${process.getuid?.() === 0 ? 'user root;' : ''} daemon off; pid ${folder}/pid; events {}
    http { include /etc/nginx/mime.types; access_log off; ${temporary.join(' ')} ${site} }`,
  );
  nginx = spawn('nginx', ['-p', folder, '-c', config, '-e', join(folder, 'errors')], {
    stdio: ['ignore', 'ignore', 'inherit'],
  });
  await expect.poll(() => ask(port, HOST, '/').catch(() => undefined)).toBeTruthy();

  await test.step('it answers like the server of this project', async () => {
    const www = join(published, 'current/www');
    const model = createServer({ maxHeaderSize: MAX_HEADER_SIZE }, (request, response) =>
      request.headers.host!.startsWith(HOST)
        ? answerWithApplication(www, request, response, { 'package-origin': packages })
        : answerWithPackages(`${www}-packages`, request, response, application),
    );
    const modelPort = await listen(model);
    const [script] = /main-\w+\.js/.exec(readFileSync(join(www, 'index.html'), 'utf8'))!;
    // As many as packages may have set.
    const cookies = Array.from({ length: 180 }, (_, index) => `${index}=${'x'.repeat(4000)}`).join('; ');
    const paths = {
      [HOST]: ['/', '/index.html', '/assets/return.html', '/assets/lang/en.json', `/${script}`],
      [`a1.${PACKAGES_HOST}`]: ['/frame.html', '/nothing.html'],
    };
    for (const [host, path] of Object.entries(paths).flatMap(([name, all]) => all.map((one) => [name, one]))) {
      const [expected, answer] = await Promise.all([modelPort, port].map((at) => ask(at, host, path, cookies)));
      const { status, headers, text } = answer;
      expect({ status, headers }, path).toEqual({ status: expected.status, headers: expected.headers });
      if (status === 200) {
        expect(text.replaceAll("'", '"') === expected.text.replaceAll("'", '"'), `content of ${path}`).toBe(true);
      }
    }
    model.close();

    expect((await ask(port, HOST, '/chunk-00001111.js')).status, 'of the previous build').toBe(200);
    for (const path of ['/chunk-99999999.js', '/assets/nothing.json', '/nothing', '/assets']) {
      const { status, headers } = await ask(port, HOST, path);
      expect({ status, cache: headers['cache-control'] }, path).toEqual({ status: 404, cache: undefined });
    }
  });

  await page.goto(application);
  // Only once a whole build is stored.
  await page.waitForFunction(() => !!navigator.serviceWorker.controller);
  await stopNginx();
  await page.reload();
  await page.getByRole('button', { name: 'Add site', exact: true }).click();
  await expect(page.getByPlaceholder('Site address')).toBeVisible();
});
