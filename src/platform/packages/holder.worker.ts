import { typeOf } from '../service-worker/stored-files';
import { Journal } from './journal';
import type { FileAnswer, FileRequest, PackageResult, ResultsAnswer, ResultsMessage } from './protocol';

/**
 * Runs beside a package in a thread of its own, which the package can't keep busy: hands its files over, and keeps its
 * results until the application has stored them.
 */
export type HolderOrder =
  | { launch: string; copies: PackageResult[]; hasResults: boolean }
  /** An address to take back, which shows that this can be seen. */
  | { proof: string }
  /** The addresses are taken back when the entry is settled, the second one only if it could not be kept. */
  | { entry: PackageResult; settled: string; refused: string }
  | FileOrder;

/**
 * A file that the frame waits for (`direct-reads.ts`). It learns the address of a list, in which stand the addresses of that
 * file, if there is one, and of others.
 */
export interface FileOrder {
  file: Pick<FileRequest, 'path' | 'isAddress'>;
  /** The digits of the list's address, in binary: what is taken back is a one. */
  bits: string[];
  /** Taken back at the end. */
  done: string;
}

export type HolderAnswer = { settled: number; isRefused: boolean } | { error?: string };

/** By their keys, the oldest first. */
const waiting = new Map<string, PackageResult>();
/** Files that the frame itself waits for, by their requests. */
const reads = new Map<string, FileOrder>();
let journal: Journal;
let files: MessagePort;
let results: MessagePort;
let last: Promise<void> = Promise.resolve();
let sent = 0;

onmessage = ({ data, ports }: MessageEvent<HolderOrder>): void => {
  if ('proof' in data) {
    URL.revokeObjectURL(data.proof);
  } else if ('file' in data) {
    const id = crypto.randomUUID();
    reads.set(id, data);
    files.postMessage({ id, ...data.file, withNeighbours: true } satisfies FileRequest);
  } else if ('entry' in data) {
    const { entry, settled, refused } = data;
    last = last.then(() => keep(entry, settled, refused));
  } else {
    last = open(data, ports).then(
      () => postMessage({} satisfies HolderAnswer),
      (error) => postMessage({ error: String(error) } satisfies HolderAnswer),
    );
  }
};

async function open(
  { launch, copies, hasResults }: Extract<HolderOrder, { launch: string }>,
  [resultsPort, filesPort]: readonly MessagePort[],
): Promise<void> {
  if (hasResults) {
    journal = await Journal.open(launch);
    const left = [...(await journal.read()), ...copies].sort((a, b) => a.n - b.n);
    left.forEach(wait);
    await journal.keep([...waiting.values()]);
    results = resultsPort;
    results.onmessage = ({ data }: MessageEvent<ResultsAnswer>) => (last = last.then(() => forget(data.stored)));
    giveNext();
  }
  if (filesPort) {
    files = filesPort;
    handOver(launch);
  }
}

/** In place of what was said before under the same key, and after everything else. */
function wait(entry: PackageResult): void {
  waiting.delete(entry.key);
  waiting.set(entry.key, entry);
}

async function keep(entry: PackageResult, settled: string, refused: string): Promise<void> {
  let isRefused = false;
  try {
    await journal.keep([entry]);
    wait(entry);
  } catch {
    isRefused = true;
    URL.revokeObjectURL(refused);
  }
  URL.revokeObjectURL(settled);
  postMessage({ settled: entry.n, isRefused } satisfies HolderAnswer);
  giveNext();
}

/** Unless the package has said something newer under the same key. */
async function forget(n: number): Promise<void> {
  const entry = [...waiting.values()].find((one) => one.n === n);
  if (entry) {
    waiting.delete(entry.key);
    // What stays in the journal comes once more, which does no harm.
    await journal.remove(entry.key).catch(() => undefined);
  }
  sent = 0;
  giveNext();
}

/** One at a time: what is said faster than the application stores it is replaced here, and never sent. */
function giveNext(): void {
  const [next] = waiting.values();
  if (!sent) {
    sent = next?.n ?? 0;
    results.postMessage({ next } satisfies ResultsMessage);
  }
}

/** The service worker can't keep a port: it is stopped when it has nothing to do, and starts without its memory. */
function handOver(launch: string): void {
  const channel = new BroadcastChannel(launch);
  channel.onmessage = ({ data }: MessageEvent<FileRequest | FileAnswer>) => {
    if (!('file' in data)) {
      files.postMessage(data);
    }
  };
  files.onmessage = ({ data }: MessageEvent<FileAnswer>) => {
    const order = reads.get(data.id);
    if (order) {
      reads.delete(data.id);
      void list(data, order.file.path).then((addresses) => tell(addresses, order));
    } else {
      channel.postMessage(data);
    }
  };
}

async function list({ file, neighbours }: FileAnswer, path: string): Promise<Record<string, string>> {
  const found = Object.entries({ ...neighbours, ...(file && { [path]: file }) }).map(async ([name, one]) => {
    const typed = one.slice(0, one.size, await typeOf(one, name));

    return [name, URL.createObjectURL(typed)];
  });

  return Object.fromEntries(await Promise.all(found));
}

function tell(addresses: Record<string, string>, { bits, done }: FileOrder): void {
  const address = URL.createObjectURL(new Blob([JSON.stringify(addresses)]));
  const digits = [...address.split('/').pop()!.replaceAll('-', '')];
  const binary = digits.map((digit) => parseInt(digit, 16).toString(2).padStart(4, '0')).join('');
  bits.forEach((bit, i) => binary[i] === '1' && URL.revokeObjectURL(bit));
  URL.revokeObjectURL(done);
}
