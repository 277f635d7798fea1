import { readdirSync, rmSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { userInfo } from 'node:os';
import { join } from 'node:path';

const PREFIX = 'shell-';

/**
 * Makes this process the only one that works with the folder. When there is one already, that one gets the link.
 *
 * Each listens at a number of its own. Who took over the place that a killed one has left could take it from another that
 * started at the same moment.
 *
 * @param receive Gets the links of those that are started later, empty ones too.
 * @returns Whether this process goes on.
 */
export async function becomeOnlyOne(folder: string, link: string, receive: (link: string) => void): Promise<boolean> {
  const left = readdirSync(folder).filter((name) => name.startsWith(PREFIX));
  const last = Math.max(0, ...left.map((name) => Number(name.slice(PREFIX.length)) || 0));

  for (let number = last; !(await handOver(addressOf(folder, number), link)); number++) {
    if (await listen(addressOf(folder, number + 1), receive)) {
      left.forEach((name) => rmSync(join(folder, name), { force: true }));

      return true;
    }
  }

  return false;
}

function addressOf(folder: string, number: number): string {
  return process.platform === 'win32'
    ? `\\\\.\\pipe\\calvenor-${userInfo().username}-${number}`
    : join(folder, PREFIX + number);
}

/** Resolves with whether somebody was there to take it. */
function handOver(address: string, link: string): Promise<boolean> {
  return new Promise((resolve) => {
    const other = connect(address, () => other.end(link));
    other
      .resume()
      .on('error', () => undefined)
      .on('close', (failed) => resolve(!failed));
  });
}

/** Resolves with whether the address was free. */
function listen(address: string, receive: (link: string) => void): Promise<boolean> {
  return new Promise((resolve, reject) => {
    const server = createServer({ allowHalfOpen: true }, (other) => {
      let link = '';
      other
        .setEncoding('utf8')
        .on('data', (text) => (link += text))
        .on('end', () => {
          other.end();
          receive(link);
        })
        .on('error', () => undefined);
    });
    server.once('error', (error: NodeJS.ErrnoException) =>
      error.code === 'EADDRINUSE' ? resolve(false) : reject(error),
    );
    server.listen(address, () => resolve(true));
  });
}
