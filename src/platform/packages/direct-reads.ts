import { decodePath } from '../files/addresses';
import type { FileOrder } from './holder.worker';
import { exists, isGone, newAddress } from './looks';

const DIGITS = 32;
const BITS_OF_DIGIT = 4;
const PATIENCE_MS = 15000;

/**
 * Chromium sends the requests for which a page's thread waits past the service worker, to a server that has no packages.
 * But it gives such a thread what lies at a blob's address, and the holder makes one for each file that is asked for so.
 */
export class DirectReads {
  private readonly known = new Map<string, string>();
  /** What was not taken back serves again. */
  private left: string[] = [];

  /**
   * @param folder Address of the package.
   * @param application Its address, below which a package may read too.
   */
  constructor(
    private readonly folder: string,
    private readonly application: string,
    private readonly command: (order: FileOrder) => void,
  ) {}

  /** Called by each page of the package before its own scripts run. */
  readonly serve = (page: Window & typeof globalThis): void => {
    const { prototype } = page.XMLHttpRequest;
    const { open } = prototype;
    const find = (method: string, url: string | URL): string | undefined =>
      /^(get|head)$/i.test(method) ? this.find(new URL(url, page.document.baseURI)) : undefined;

    // Frames that a script fills itself ask for no page.
    page.document.addEventListener('load', ({ target }) => this.serveEmpty(target as HTMLIFrameElement), true);
    prototype.open = function (this: XMLHttpRequest, ...args: [string, string | URL, ...unknown[]]): void {
      // Of an earlier request.
      Reflect.deleteProperty(this, 'status');
      const address = args.length > 2 && !args[2] ? find(args[0], args[1]) : undefined;
      if (address === undefined) {
        open.apply(this, args as unknown as Parameters<typeof open>);
      } else {
        open.call(this, 'GET', address || 'data:text/plain,', false);
      }
      if (address === '') {
        Object.defineProperty(this, 'status', { value: 404, configurable: true });
      }
    };
  };

  private serveEmpty({ contentWindow: page }: HTMLIFrameElement): void {
    try {
      if (page?.location.href === 'about:blank') {
        this.serve(page as Window & typeof globalThis);
      }
    } catch {
      // Of another site.
    }
  }

  /** Empty when the package has no such file, nothing when it is none of the package's. */
  private find({ origin, pathname }: URL): string | undefined {
    const url = origin + pathname;
    const isOwn = url.startsWith(this.folder);
    if (!isOwn && !url.startsWith(this.application)) {
      return undefined;
    }
    const path = isOwn ? decodePath(url.slice(this.folder.length)) : url;
    if (!this.known.has(path)) {
      const list = this.ask({ path, isAddress: !isOwn });
      if (!list) {
        return '';
      }
      this.known.set(path, '');
      Object.entries(list).forEach(([name, address]) => this.known.set(name, address));
    }

    return this.known.get(path);
  }

  /** Nothing when no answer came in time. */
  private ask(file: FileOrder['file']): Record<string, string> | undefined {
    const bits = Array.from({ length: DIGITS * BITS_OF_DIGIT }, (_, i) => this.left[i] ?? newAddress());
    const done = newAddress();
    this.left = [];
    this.command({ file, bits, done });
    if (!isGone(done, PATIENCE_MS)) {
      return undefined;
    }
    this.left = bits.filter(exists);
    const digits = Array.from({ length: DIGITS }, (_, i) => {
      const digit = bits.slice(i * BITS_OF_DIGIT, (i + 1) * BITS_OF_DIGIT);

      return parseInt(digit.map((bit) => (this.left.includes(bit) ? '0' : '1')).join(''), 2).toString(16);
    }).join('');
    const request = new XMLHttpRequest();
    request.open(
      'GET',
      `blob:${location.origin}/${digits.replace(/^(.{8})(.{4})(.{4})(.{4})/, '$1-$2-$3-$4-')}`,
      false,
    );
    request.send();

    return JSON.parse(request.responseText);
  }
}
