import { type ChildProcess, spawn } from 'node:child_process';
import type { Duplex } from 'node:stream';

import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping';

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;

/** What comes through the pipe: the answer to a command, or an event. */
interface Message {
  id?: number;
  result?: unknown;
  error?: { message: string };
  method?: string;
  params?: { [name: string]: unknown };
  sessionId?: string;
}

interface Call {
  resolve(result: any): void;
  reject(error: Error): void;
}

/** After this time a browser that was asked to close is ended. */
const PATIENCE_MS = 5000;

/** A browser that only this process can steer: its commands go through a pipe, which no other program can reach. */
export class Browser {
  /** Resolves when the browser has ended, or could not start. */
  readonly ended: Promise<void>;

  private readonly process: ChildProcess;
  private readonly calls = new Map<number, Call>();
  private readonly listeners = new Map<string, ((params: any, session: string) => unknown)[]>();
  private lastCall = 0;

  constructor(program: string, flags: string[]) {
    this.process = spawn(program, ['--remote-debugging-pipe', ...flags], {
      stdio: ['ignore', 'ignore', process.env['DEBUG'] ? 'inherit' : 'ignore', 'pipe', 'pipe'],
    });
    this.ended = new Promise((resolve) => {
      this.process.once('error', () => resolve());
      this.process.once('exit', () => resolve());
    });

    let rest = Buffer.alloc(0);
    this.pipe(4)?.on('data', (data: Buffer) => {
      rest = Buffer.concat([rest, data]);
      for (let end = rest.indexOf(0); end >= 0; end = rest.indexOf(0)) {
        this.receive(JSON.parse(rest.toString('utf8', 0, end)));
        rest = rest.subarray(end + 1);
      }
    });
    // Either end may break while the browser closes; its exit tells the rest.
    [3, 4].forEach((number) => this.pipe(number)?.on('error', () => undefined));
  }

  /**
   * A command that nobody waits for may fail in silence: the page may have been closed meanwhile.
   *
   * @param sessionId Of the page that is meant; without it the browser itself.
   */
  send<M extends keyof Commands>(
    method: M,
    params?: Commands[M]['paramsType'][0],
    sessionId?: string,
  ): Promise<Commands[M]['returnType']> {
    const id = ++this.lastCall;
    this.pipe(3)?.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);

    const answer = new Promise<Commands[M]['returnType']>((resolve, reject) => this.calls.set(id, { resolve, reject }));
    answer.catch(() => undefined);

    return answer;
  }

  /** A listener may fail as well, without anybody else noticing. */
  on<E extends keyof Events>(event: E, listener: (params: Events[E][0], session: string) => unknown): void {
    this.listeners.set(event, [...(this.listeners.get(event) ?? []), listener]);
  }

  close(): void {
    void this.send('Browser.close');
    setTimeout(() => this.process.kill('SIGKILL'), PATIENCE_MS).unref();
  }

  /** There is none when the program could not be started. */
  private pipe(number: number): Duplex | undefined {
    return this.process.stdio[number] as Duplex | undefined;
  }

  private receive({ id = 0, result, error, method = '', params, sessionId = '' }: Message): void {
    const call = this.calls.get(id);
    this.calls.delete(id);
    if (error) {
      call?.reject(new Error(error.message));
    } else if (call) {
      call.resolve(result);
    } else {
      this.listeners.get(method)?.forEach((listener) => {
        new Promise((resolve) => resolve(listener(params, sessionId))).catch((error) => {
          if (process.env['DEBUG']) {
            console.error(method, error);
          }
        });
      });
    }
  }
}
