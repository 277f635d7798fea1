import { changeFile } from '@platform/files/change-file';
import { FileSystemError } from '@platform/files/file-error';
import type { WriteRequest } from '@platform/files/protocol';
import { WebFiles } from '@platform/files/web-files';

type Item = MemoryFolder | MemoryFile;

function fail(name: string): never {
  throw new DOMException(name, name);
}

/** Bytes that all files together may take up. */
interface Disk {
  space: number;
}

class MemoryFile {
  readonly kind = 'file';
  bytes: Uint8Array<ArrayBuffer> = new Uint8Array();
  lastModified = Date.now();

  constructor(
    public name: string,
    public parent: MemoryFolder,
    private readonly disk: Disk,
  ) {}

  async getFile(): Promise<File> {
    if (this.parent.contents.get(this.name) !== this) {
      fail('NotFoundError');
    }

    return new File([this.bytes], this.name, { lastModified: this.lastModified });
  }

  async createWritable(): Promise<unknown> {
    const parts: BlobPart[] = [];

    return {
      write: async (part: BlobPart) => void parts.push(part),
      close: async () => this.put(new Uint8Array(await new Blob(parts).arrayBuffer())),
      abort: async () => undefined,
    };
  }

  async createSyncAccessHandle(): Promise<unknown> {
    return {
      write: (data: ArrayBuffer, { at }: { at: number }) => {
        const grown = new Uint8Array(Math.max(this.bytes.length, at + data.byteLength));
        grown.set(this.bytes);
        grown.set(new Uint8Array(data), at);
        try {
          this.put(grown);
        } catch {
          return 2 ** 32 - 8;
        }

        return data.byteLength;
      },
      truncate: (size: number) => {
        const cut = new Uint8Array(size);
        cut.set(this.bytes.subarray(0, size));
        this.put(cut);
      },
      flush: () => undefined,
      close: () => undefined,
    };
  }

  async move(folder: MemoryFolder, name: string): Promise<void> {
    if (folder.contents.get(name)?.kind === 'directory') {
      fail('InvalidModificationError');
    }
    this.parent.contents.delete(this.name);
    folder.contents.set(name, this);
    this.parent = folder;
    this.name = name;
  }

  private put(bytes: Uint8Array<ArrayBuffer>): void {
    const more = bytes.length - this.bytes.length;
    if (more > this.disk.space) {
      fail('QuotaExceededError');
    }
    this.disk.space -= more;
    this.bytes = bytes;
    this.lastModified = Date.now();
  }
}

class MemoryFolder {
  readonly kind = 'directory';
  readonly items = new Map<string, Item>();

  constructor(
    readonly name: string,
    private readonly disk: Disk,
    private readonly parent?: MemoryFolder,
  ) {}

  /** What the folder of this place holds, which may have been removed and made anew. */
  get contents(): Map<string, Item> {
    const current = this.parent ? this.parent.contents.get(this.name) : this;

    return current?.kind === 'directory' ? current.items : fail('NotFoundError');
  }

  async getDirectoryHandle(name: string, { create = false } = {}): Promise<MemoryFolder> {
    return this.get(name, create, 'directory', () => new MemoryFolder(name, this.disk, this)) as MemoryFolder;
  }

  async getFileHandle(name: string, { create = false } = {}): Promise<MemoryFile> {
    return this.get(name, create, 'file', () => new MemoryFile(name, this, this.disk)) as MemoryFile;
  }

  async removeEntry(name: string, { recursive = false } = {}): Promise<void> {
    const item = this.contents.get(name) ?? fail('NotFoundError');
    if (item.kind === 'directory' && item.items.size && !recursive) {
      fail('InvalidModificationError');
    }
    this.contents.delete(name);
    this.disk.space += sizeOf(item);
  }

  async *values(): AsyncGenerator<Item> {
    yield* this.contents.values();
  }

  async *keys(): AsyncGenerator<string> {
    yield* this.contents.keys();
  }

  private get(name: string, create: boolean, kind: Item['kind'], make: () => Item): Item {
    if (!name || name === '.' || name === '..' || name.includes('/')) {
      throw new TypeError('Name is not allowed.');
    }
    const item = this.contents.get(name) ?? (create ? make() : fail('NotFoundError'));
    if (item.kind !== kind) {
      fail('TypeMismatchError');
    }
    this.contents.set(name, item);

    return item;
  }
}

function sizeOf(item: Item): number {
  return item.kind === 'file'
    ? item.bytes.length
    : [...item.items.values()].reduce((sum, child) => sum + sizeOf(child), 0);
}

/** The web view's own file system, in memory. It refuses what the real one refuses, with the odd answer of a private window. */
export class MemoryFiles extends WebFiles {
  readonly disk: Disk = { space: Number.MAX_SAFE_INTEGER };
  private readonly top = new MemoryFolder('', this.disk) as unknown as FileSystemDirectoryHandle;

  override isAvailable(): boolean {
    return true;
  }

  override async getFreeSpace(): Promise<number> {
    return this.disk.space;
  }

  protected override async openRoot(): Promise<FileSystemDirectoryHandle> {
    return this.top;
  }

  protected override async change(request: Omit<WriteRequest, 'id'>): Promise<void> {
    try {
      await changeFile(this.top, request);
    } catch (error) {
      throw FileSystemError.from(error);
    }
  }
}

/** What Node lacks of the web view's way to read files. */
export class MemoryFileReader {
  result: string | ArrayBuffer | null = null;
  error: unknown = null;
  onloadend?: () => void;

  readAsText(file: Blob): void {
    this.read(file.text());
  }

  readAsArrayBuffer(file: Blob): void {
    this.read(file.arrayBuffer());
  }

  readAsDataURL(file: Blob): void {
    this.read(
      file
        .arrayBuffer()
        .then(
          (bytes) => `data:${file.type || 'application/octet-stream'};base64,${Buffer.from(bytes).toString('base64')}`,
        ),
    );
  }

  readAsBinaryString(file: Blob): void {
    this.read(file.arrayBuffer().then((bytes) => Buffer.from(bytes).toString('latin1')));
  }

  private read(content: Promise<string | ArrayBuffer>): void {
    void content
      .then(
        (result) => (this.result = result),
        (error) => (this.error = error),
      )
      .then(() => this.onloadend?.());
  }
}
