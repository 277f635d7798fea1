import type { FileAnswer, FileRequest, PackageResult, ResultsAnswer, ResultsMessage } from './protocol';

/**
 * Runs beside a package in a thread of its own, which the package can't keep busy: hands its files over, and keeps its
 * results until the application has stored them.
 */
type Order = { launch: string; copies: PackageResult[]; hasResults: boolean } | { entry: PackageResult };

const FOLDER = 'journal';
const LOCK_TRIES = 100;
let journal: FileSystemSyncAccessHandle;
let results: MessagePort;
let last = 0;

onmessage = async ({ data, ports }: MessageEvent<Order>): Promise<void> => {
  if ('entry' in data) {
    keep(data.entry);

    return;
  }
  try {
    if (data.hasResults) {
      await open(data.launch, data.copies, ports[0]);
    }
    if (ports[1]) {
      handOver(data.launch, ports[1]);
    }
    postMessage({});
  } catch (error) {
    postMessage({ error: String(error) });
  }
};

async function open(launch: string, copies: PackageResult[], port: MessagePort): Promise<void> {
  const folder = await (await navigator.storage.getDirectory()).getDirectoryHandle(FOLDER, { create: true });
  journal = await lock(await folder.getFileHandle(launch, { create: true }));
  const written = read();
  const left = [...written, ...copies.filter(({ n }) => !written.some((entry) => entry.n === n))].sort(
    (a, b) => a.n - b.n,
  );
  last = left.at(-1)?.n ?? 0;

  results = port;
  results.onmessage = async ({ data }: MessageEvent<ResultsAnswer>): Promise<void> => {
    if ('stored' in data) {
      if (data.stored === last) {
        journal.truncate(0);
      }
      postMessage({ stored: data.stored });
    } else {
      journal.close();
      await folder.removeEntry(launch);
      tell({ closed: true });
    }
  };
  tell({ left });
}

/** The lock of a page that was closed lives a little longer than the page. */
async function lock(file: FileSystemFileHandle): Promise<FileSystemSyncAccessHandle> {
  for (let tries = 1; ; tries++) {
    try {
      return await file.createSyncAccessHandle();
    } catch (error) {
      if (tries === LOCK_TRIES) {
        throw error;
      }
      await new Promise((resolve) => setTimeout(resolve, 50));
    }
  }
}

function read(): PackageResult[] {
  const bytes = new Uint8Array(journal.getSize());
  journal.read(bytes, { at: 0 });

  return new TextDecoder()
    .decode(bytes)
    .split('\n')
    .flatMap((line) => {
      try {
        return [JSON.parse(line)];
      } catch {
        // The last line may be cut off: then its `save` never returned.
        return [];
      }
    });
}

function keep(entry: PackageResult): void {
  last = entry.n;
  // The system has it with the write, so that it outlives the browser; `flush` is for a power cut.
  journal.write(new TextEncoder().encode(`${JSON.stringify(entry)}\n`), { at: journal.getSize() });
  journal.flush();
  tell({ added: entry });
}

function tell(message: ResultsMessage): void {
  results.postMessage(message);
}

/** The service worker can't keep a port: it is stopped when it has nothing to do, and starts without its memory. */
function handOver(launch: string, files: MessagePort): void {
  const channel = new BroadcastChannel(launch);
  channel.onmessage = ({ data }: MessageEvent<FileRequest | FileAnswer>) => {
    if (!('file' in data)) {
      files.postMessage(data);
    }
  };
  files.onmessage = ({ data }: MessageEvent<FileAnswer>) => channel.postMessage(data);
}
