import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { get } from 'node:http';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { afterAll, beforeAll, expect, it } from 'vitest';

import { serve } from './server';

const folder = mkdtempSync(join(tmpdir(), 'calvenor-server-'));
let port: string;

beforeAll(async () => {
  const www = join(folder, 'www');
  for (const [path, text] of [
    [www, 'application'],
    [`${www}-packages`, 'packages'],
  ]) {
    mkdirSync(path);
    writeFileSync(join(path, 'index.html'), text);
  }
  port = /:(\d+)$/.exec(await serve(www))![1];
});

afterAll(() => rmSync(folder, { recursive: true }));

it.each([
  ['calvenor.localhost', 'application'],
  ['abc.calvenor-packages.localhost', 'packages'],
  ['abc.packages.calvenor.localhost', 'packages'],
  ['elsewhere.example.org', ''],
  ['__proto__', ''],
  ['constructor', ''],
])('answers "%s" with "%s", and goes on', async (host, text) => {
  const answer = await new Promise<string>((resolve, reject) => {
    get({ port, host: '127.0.0.1', headers: { host } }, async (response) => {
      resolve((await response.toArray()).join(''));
    }).on('error', reject);
  });
  expect(answer).toBe(text);
});
