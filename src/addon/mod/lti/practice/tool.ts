/*
 * Runs a small web server that greets the user after a valid launch and refuses others with status
 * 403. sign makes the form fields of a launch, and open gives the address to post them to,
 * starting the server when there is none yet. A posted form goes through check, which computes the
 * signature again with the same secret and compares.
 */
import { createHmac, randomBytes, timingSafeEqual } from 'node:crypto';
import { type Server, createServer } from 'node:http';
import type { AddressInfo } from 'node:net';

import { readBody } from '@site/server';

const VALID_SECONDS = 60;

/** A tool of somebody else, on an origin of its own. It knows the site by a secret that both have. */
export class PracticeTool {
  private readonly secret = randomBytes(32);
  private readonly used = new Set<string>();
  private server?: Server;

  /** What the site gives a browser for one launch. */
  sign(user: string, time = Date.now()): Record<string, string> {
    // Form fields carry only text, so the time is turned into a string before signing; both sides
    // then sign the same value.
    const data = { user, time: String(time), nonce: randomBytes(8).toString('hex') };

    return { ...data, signature: this.signatureOf(data) };
  }

  async open(): Promise<string> {
    this.server ??= await this.start();

    return `http://127.0.0.1:${(this.server.address() as AddressInfo).port}/`;
  }

  private async start(): Promise<Server> {
    const server = createServer((request, response) => {
      void readBody(request).then((body) => {
        const { signature = '', ...data } = Object.fromEntries(new URLSearchParams(body.toString()));
        const problem = this.check(data, signature);
        response.writeHead(problem ? 403 : 200, { 'Content-Type': 'text/html; charset=utf-8' });
        response.end(
          `<!doctype html><title>Star chart</title><h1>${problem || `Welcome, ${escape(data['user'])}`}</h1>`,
        );
      });
    });
    // It ends with the site that has started it.
    server.unref();
    // Port 0 lets the system pick a free port, which open reads back once the server listens.
    await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));

    return server;
  }

  /**
   * The signature comes first, since time and nonce mean nothing until it fits. The nonce is
   * stored last, so a refused launch doesn't use it up.
   */
  private check(data: Record<string, string>, signature: string): string {
    const expected = this.signatureOf(data);
    if (signature.length !== expected.length || !timingSafeEqual(Buffer.from(signature), Buffer.from(expected))) {
      return 'This launch is forged.';
    }
    if (Date.now() - Number(data['time']) > VALID_SECONDS * 1000) {
      return 'This launch is too old.';
    }
    if (this.used.has(data['nonce'])) {
      return 'This launch was used before.';
    }
    this.used.add(data['nonce']);

    return '';
  }

  private signatureOf({ user, time, nonce }: Record<string, string>): string {
    // The array keeps the borders between the fields: simply joined, user "a1" with time "2" would
    // sign like user "a" with time "12".
    return createHmac('sha256', this.secret)
      .update(JSON.stringify([user, time, nonce]))
      .digest('hex');
  }
}

/**
 * Replaces each of the four characters with a numeric reference, so a double quote becomes the one
 * for 34. Single quotes stay, so attributes must use double ones.
 */
export function escape(text: string): string {
  return text.replace(/[&<>"]/g, (character) => `&#${character.charCodeAt(0)};`);
}
