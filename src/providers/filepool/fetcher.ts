import { Injectable, inject } from '@angular/core';
import { first } from 'rxjs';

import { CoreCanceledError, CoreFileErrorCode, CoreNetworkError, CoreWSError } from '@classes/errors';
import type { CoreSite } from '@classes/site';
import { LARGE_PIECE, LargePieces } from '@platform/files/large-pieces';

import { CoreAppProvider } from '../app';
import { CoreFileProvider } from '../file';
import { CoreSitesProvider } from '../sites';
import { CoreTranslateProvider } from '../translate';

/** How far a download has come, in bytes. The total is missing while the site hasn't said it. */
export interface CoreDownloadProgress {
  loaded: number;
  total?: number;
}

/** Which file to fetch, and how. */
export interface FileRequest {
  /** The account that the file is fetched for. */
  site: CoreSite;
  url: string;
  /** The path for the content. If an earlier attempt has stored a part there, the download continues from it. */
  partPath: string;
  /** Tag of a copy that is good enough if the file is still the same. */
  storedTag?: string | null;
  /** Larger files aren't downloaded. */
  maxSize?: number;
  /** Waits for the connection to come back, however long it takes. */
  patient: boolean;
  /** The web view is showing the file from the same address. */
  isShown?: boolean;
  signal: AbortSignal;
  onProgress(progress: CoreDownloadProgress): void;
}

export interface FetchedFile {
  size: number;
  tag?: string;
  mimetype?: string;
  /** In seconds. */
  timemodified?: number;
}

/** The connection broke off or the site is busy: another attempt may succeed. */
class InterruptedError extends Error {}
/** The stored part belongs to an older version of the file. */
class PartOutdatedError extends Error {}

interface Part {
  size: number;
  tag: string;
}

/** The reason for interrupting a download that is continued later. */
export const POSTPONED = 'postponed';
/** The ending of the file beside a part, which has the tag of the version that the part belongs to. */
const TAG = '.tag';
const SILENCE_MS = 60000;
const MAX_PAUSE_MS = 30000;
/** How many attempts in a row may bring nothing new. */
const MAX_ATTEMPTS = 4;

/** Fetches files of sites piece by piece, and goes on where a download broke off. */
@Injectable({ providedIn: 'root' })
export class CoreFileFetcher {
  /** Pause before the second attempt; each further one is twice as long. */
  static firstPause = 1000;

  private readonly app = inject(CoreAppProvider);
  private readonly file = inject(CoreFileProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly oldKeys = new WeakMap<CoreSite, string | undefined>();

  /** Size in bytes, as the site says it. */
  async getSize(site: CoreSite, url: string): Promise<number> {
    try {
      const response = await this.send(site, url, { method: 'HEAD', signal: AbortSignal.timeout(SILENCE_MS) });
      this.checkStatus(response);
      const length = response.headers.get('Content-Length');
      if (length !== null) {
        return Number(length);
      }
    } catch (error) {
      throw error instanceof InterruptedError ? this.networkError() : error;
    }
    throw new CoreWSError('unknownsize', '');
  }

  /** Fetches a file. Resolves with nothing when the stored copy is still current. */
  async fetch(request: FileRequest): Promise<FetchedFile | undefined> {
    let attempts = 0;

    for (;;) {
      const part = await this.findPart(request.partPath);

      try {
        return await this.attempt(request, part, !attempts);
      } catch (error) {
        if (request.signal.aborted) {
          throw new CoreCanceledError();
        }
        if (error instanceof PartOutdatedError && part.size) {
          await this.removePart(request.partPath);
          continue;
        }
        if (!(error instanceof InterruptedError)) {
          throw this.explain(error);
        }
      }

      attempts = (await this.findPart(request.partPath)).size > part.size ? 1 : attempts + 1;
      const online = this.app.isOnline();
      if (online ? attempts >= MAX_ATTEMPTS : !request.patient) {
        throw this.networkError();
      }
      if (!online) {
        await waitFor(request.signal, (done) => this.app.onlineChanges.pipe(first(Boolean)).subscribe(done));
        attempts = 0;
      } else {
        const pause = Math.min(CoreFileFetcher.firstPause * 2 ** (attempts - 1), MAX_PAUSE_MS);
        await waitFor(request.signal, (done) => setTimeout(done, pause));
      }
    }
  }

  /** Whether this is the name of a file with a tag. */
  isTag(name: string): boolean {
    return name.endsWith(TAG);
  }

  async removePart(path: string): Promise<void> {
    await Promise.all([path, path + TAG].map((file) => this.file.removeFile(file).catch(() => undefined)));
  }

  /**
   * Gives the part that an earlier attempt has stored, also before a restart. Without its tag it can't be continued.
   */
  private async findPart(path: string): Promise<Part> {
    const size = await this.file.getFileSize(path).catch(() => 0);
    const tag = size ? await this.file.readFile(path + TAG).catch(() => '') : '';

    return tag ? { size, tag } : { size: 0, tag };
  }

  private async attempt(request: FileRequest, part: Part, isFirst: boolean): Promise<FetchedFile | undefined> {
    const silence = new AbortController();
    let timer = setTimeout(() => silence.abort(), SILENCE_MS);
    const signOfLife = (): void => {
      clearTimeout(timer);
      timer = setTimeout(() => silence.abort(), SILENCE_MS);
    };

    try {
      const response = await this.send(request.site, request.url, {
        headers: part.size
          ? { Range: `bytes=${part.size}-`, 'If-Range': part.tag }
          : request.storedTag
            ? { 'If-None-Match': request.storedTag }
            : {},
        // Asks the site whether the browser's copy is right, so a picture comes once for the screen and for here. What a
        // site answers to that may not be for our eyes; then it is fetched alone.
        cache: request.isShown && isFirst && !part.size && !request.storedTag ? 'no-cache' : 'no-store',
        signal: AbortSignal.any([request.signal, silence.signal]),
      });
      if (response.status === 304) {
        return undefined;
      }
      if (response.status === 416) {
        throw new PartOutdatedError();
      }
      this.checkStatus(response);

      return await this.store(request, response, part.size, signOfLife);
    } finally {
      clearTimeout(timer);
    }
  }

  private async store(
    request: FileRequest,
    response: Response,
    stored: number,
    signOfLife: () => void,
  ): Promise<FetchedFile> {
    const { headers } = response;
    const [, start, whole] = /^bytes (\d+)-\d+\/(\d+)$/.exec(headers.get('Content-Range') ?? '') ?? [];
    const continues = response.status === 206;
    if (continues && Number(start) !== stored) {
      await response.body?.cancel();
      throw new PartOutdatedError();
    }
    const length = headers.get('Content-Length');
    const total = continues ? Number(whole) : length === null ? undefined : Number(length);
    await this.checkRoom(request, response, total, continues ? stored : 0);

    if (stored && !continues) {
      await this.removePart(request.partPath);
    }
    const writer = new PartWriter(this.file, request.partPath, headers.get('ETag') ?? '', continues);
    const reader = response.body!.getReader();
    let loaded = continues ? stored : 0;
    request.onProgress({ loaded, total });

    for (;;) {
      const { done, value } = await reader.read().catch(async (error) => {
        if (!request.signal.aborted || request.signal.reason === POSTPONED) {
          await writer.save();
        }
        throw new InterruptedError(String(error));
      });
      if (done) {
        break;
      }
      signOfLife();
      await writer.add(value);
      loaded += value.length;
      request.onProgress({ loaded, total });
    }
    await writer.finish();
    if (continues && loaded !== total) {
      throw new PartOutdatedError();
    }
    if (continues || writer.hasTag) {
      await this.file.removeFile(request.partPath + TAG).catch(() => undefined);
    }

    const modified = Date.parse(headers.get('Last-Modified') ?? '');

    return {
      size: loaded,
      tag: headers.get('ETag') ?? undefined,
      mimetype: headers.get('Content-Type')?.replace(/;.*/, '').trim() || undefined,
      timemodified: modified ? Math.floor(modified / 1000) : undefined,
    };
  }

  private async checkRoom(
    { maxSize }: FileRequest,
    response: Response,
    total: number | undefined,
    stored: number,
  ): Promise<void> {
    if (maxSize !== undefined && (total ?? 0) > maxSize) {
      await response.body?.cancel();
      throw new CoreCanceledError();
    }
    if (total !== undefined && total > LARGE_PIECE && total - stored > (await this.file.getFreeSpace())) {
      await response.body?.cancel();
      throw { code: CoreFileErrorCode.QuotaExceeded };
    }
  }

  /**
   * With the file key in the address, as the web view loads the site's files itself: browsers ask a site for permission
   * before they send it a token, which takes as long as a small file. The key may be an old one; the token tells then.
   */
  private async send(
    site: CoreSite,
    url: string,
    options: RequestInit & { headers?: Record<string, string> },
  ): Promise<Response> {
    const complete = { cache: 'no-store', credentials: 'omit', ...options } as const;
    const address = site.getFileUrl(url);
    const hasKey = address !== url;
    if (hasKey) {
      const response = await orInterrupted(fetch(address, complete));
      if (response.status !== 401) {
        return response;
      }
      void response.body?.cancel();
    }

    const response = await orInterrupted(site.fetch(url, complete));
    if (hasKey && response.ok) {
      this.renewKey(site);
    }

    return response;
  }

  /** Gets a new key after the old one has expired. The web view uses it for pictures, and reports no errors. */
  private renewKey(site: CoreSite): void {
    const key = site.getInfo()?.filekey;
    if (this.oldKeys.get(site) !== key) {
      this.oldKeys.set(site, key);
      this.sites.updateSiteInfo(site.getId()).catch(() => this.oldKeys.delete(site));
    }
  }

  private networkError(): CoreNetworkError {
    return new CoreNetworkError(
      this.translate.instant(this.app.isOnline() ? 'core.cannotconnect' : 'core.networkerrormsg'),
    );
  }

  private checkStatus({ ok, status, body }: Response): void {
    if (ok) {
      return;
    }
    void body?.cancel();
    if (status >= 500 || status === 408 || status === 429) {
      throw new InterruptedError(String(status));
    }
    if (status === 401) {
      throw new CoreWSError('invalidtoken', this.translate.instant('core.errorsignedout'));
    }
    throw status === 403
      ? new CoreWSError('filerefused', this.translate.instant('core.errorfilerefused'))
      : new CoreWSError('filegone', this.translate.instant('core.errorfilegone'));
  }

  private explain(error: unknown): unknown {
    return (error as { code?: number })?.code === CoreFileErrorCode.QuotaExceeded
      ? new CoreWSError('notenoughspace', this.translate.instant('core.errornospace'))
      : error;
  }
}

/** Writes a part, with the tag beside it that lets a later attempt go on from there. */
class PartWriter {
  hasTag = false;
  private readonly pieces = new LargePieces((content) => this.write(content));
  private readonly tag: string;
  private isComplete = false;

  constructor(
    private readonly file: CoreFileProvider,
    private readonly path: string,
    tag: string,
    private started: boolean,
  ) {
    // Weak tags only mean that the content is similar, so two halves with the same one may not fit.
    this.tag = tag.startsWith('W/') ? '' : tag;
  }

  add(piece: Uint8Array): Promise<void> {
    return this.pieces.add(piece);
  }

  /** Stores what has arrived before the connection broke, so that it needn't be sent again. */
  async save(): Promise<void> {
    if (!this.pieces.isEmpty) {
      await this.pieces.flush();
    }
  }

  async finish(): Promise<void> {
    this.isComplete = true;
    if (!this.pieces.isEmpty || !this.started) {
      await this.pieces.flush();
    }
  }

  private async write(content: ArrayBuffer): Promise<void> {
    if (this.started) {
      await this.file.appendFile(this.path, content);

      return;
    }
    await this.file.writeFile(this.path, content);
    this.started = true;
    if (this.tag && !this.isComplete) {
      await this.file.writeFile(this.path + TAG, this.tag);
      this.hasTag = true;
    }
  }
}

function orInterrupted(request: Promise<Response>): Promise<Response> {
  return request.catch((error) => Promise.reject(new InterruptedError(String(error))));
}

async function waitFor(signal: AbortSignal, start: (done: () => void) => unknown): Promise<void> {
  await new Promise<void>((resolve) => {
    signal.addEventListener('abort', () => resolve(), { once: true });
    start(resolve);
  });
  if (signal.aborted) {
    throw new CoreCanceledError();
  }
}
