import { Injectable, NgZone, inject } from '@angular/core';

import { pathOf, storageAddress } from '@platform/files/entries';
import type { PackageFolder } from '@platform/packages/files.worker';
import {
  type FileAnswer,
  type FileRequest,
  PACKAGE_EVENT,
  type PackageEvent,
  type PackageLaunch,
  type PackageOrder,
  type ResultsAnswer,
  type ResultsMessage,
} from '@platform/packages/protocol';

import { CoreConfigProvider } from '../config';
import { CoreLoggerProvider } from '../logger';
import { type CorePackageApi, CorePackagesProvider, PACKAGE_LAUNCHES } from './packages';
import { CorePackageResults, type StoredLaunch } from './results';

export interface CorePackageOptions {
  api?: CorePackageApi;
  shown?(): void;
  /** Its scripts can't run here. */
  failed?(): void;
  openLink?(url: string): void;
}

/** Whose package it is, and where its files come from. */
interface PackageSource {
  siteId: string;
  /** Names the package among all others. */
  folder: string;
  page: string;
  /** Answers for the files until the signal comes. */
  serve(port: MessagePort, signal: AbortSignal): void;
}

interface View extends PackageSource {
  id: string;
  frame: HTMLIFrameElement;
  options: CorePackageOptions;
  isPaused: boolean;
  end: AbortController;
}

/** Not the way to the top, and no windows: the application opens links itself. The origin is another, so it may be kept. */
const FLAGS = 'allow-scripts allow-same-origin allow-forms allow-modals allow-downloads';
const ACCOUNT = 'package_account';
const PATIENCE_MS = 10000;
/** From the frame's `load` on: a page that could not be had says nothing. */
const SILENCE_MS = 2000;
/** Packages of these features share players, so that each may read the feature's whole folder. */
const SHARED_FOLDERS = /^sites\/[^/]+\/h5p(?=\/)/;
const FOLDER = /^sites\/([^/]+)\/[^/]+\/[^/]+(?=\/)/;

/** Shows packages in frames of their own origin, and brings home what they say. */
@Injectable({ providedIn: 'root' })
export class CorePackageFrames {
  private readonly config = inject(CoreConfigProvider);
  private readonly logger = inject(CoreLoggerProvider).getInstance('CorePackageFrames');
  private readonly packages = inject(CorePackagesProvider);
  private readonly results = inject(CorePackageResults);
  private readonly zone = inject(NgZone);
  private readonly views = new Map<HTMLIFrameElement, View>();
  private collecting: Promise<void> = Promise.resolve();

  private readonly address = `${this.packages.origin}/frame.html`;

  /** Gives the address that the frame has to load. A further page of the same package comes into the same frame. */
  showStored(frame: HTMLIFrameElement, address: string, options: CorePackageOptions): string | undefined {
    const path = pathOf(address);
    const [folder, siteId] = FOLDER.exec(path) ?? [];
    if (!folder || !this.packages.origin) {
      return undefined;
    }
    const root = SHARED_FOLDERS.exec(path)?.[0] ?? folder;
    const start = address.slice(storageAddress().length);
    const page = start.split('/').slice(root.split('/').length).join('/');

    return this.show(frame, { siteId, folder: root, page, serve: (port, signal) => serveFolder(root, port, signal) }, options);
  }

  /** Shows a page whose files are looked up one by one. */
  showFiles(
    frame: HTMLIFrameElement,
    { siteId, folder, page }: Pick<PackageSource, 'siteId' | 'folder' | 'page'>,
    find: (path: string) => Promise<Blob | null>,
    options: CorePackageOptions,
  ): string | undefined {
    const serve = (port: MessagePort): void => {
      port.onmessage = async ({ data: { id, path, isAddress } }: MessageEvent<FileRequest>): Promise<void> => {
        const file = isAddress ? null : await find(path).catch(() => null);
        port.postMessage({ id, file } satisfies FileAnswer);
      };
    };

    return this.packages.origin ? this.show(frame, { siteId, folder, page, serve }, options) : undefined;
  }

  /** The frame leaves its page, so that the package can say its last words. */
  clear(frame: HTMLIFrameElement): void {
    this.order(frame, { go: '' });
  }

  /** Calls a function of the `API` of the package in the frame. */
  call(frame: HTMLIFrameElement, name: string, ...args: unknown[]): void {
    this.order(frame, { call: name, args });
  }

  /** What a package said at its very end is still in its journal. */
  close(frame: HTMLIFrameElement): void {
    const view = this.views.get(frame);
    if (view) {
      this.views.delete(frame);
      view.end.abort();
      if (view.options.api) {
        this.resumeOthers();
        this.collectResults().catch((error) => this.logger.error('Results of a package wait for later', error));
      }
    }
  }

  /** Stores the results that are left of packages that have ended, however they ended. */
  async collectResults(): Promise<void> {
    const collect = async (): Promise<void> => {
      const open = [...this.views.values()].map(({ id }) => id);
      for (const [id, launch] of Object.entries(await this.getLaunches())) {
        if (!open.includes(id)) {
          await this.collect(id, launch);
        }
      }
    };
    this.collecting = this.collecting.catch(() => undefined).then(collect);

    await this.collecting;
    await this.results.deliver();
  }

  /** Has the browser keep the files of the origin. */
  async prepareOffline(): Promise<void> {
    await this.inHiddenFrame({ ...this.launchOf('offline'), start: '' }, new MessageChannel().port2);
  }

  private show(frame: HTMLIFrameElement, source: PackageSource, options: CorePackageOptions): string {
    const current = this.views.get(frame);
    if (current?.folder === source.folder && current.options.api?.context === options.api?.context) {
      Object.assign(current, { page: source.page, options });
      this.order(frame, { go: source.page });

      return this.address;
    }

    this.close(frame);
    const view: View = {
      ...source,
      id: `${Date.now()}-${crypto.randomUUID()}`,
      frame,
      options,
      isPaused: false,
      end: new AbortController(),
    };
    this.views.set(frame, view);
    if (options.api) {
      this.pauseOthers(view);
    }
    frame.setAttribute('sandbox', FLAGS);
    frame.setAttribute('allow', 'autoplay; fullscreen; encrypted-media');
    this.follow(view);

    return this.address;
  }

  private follow(view: View): void {
    const { frame, end } = view;
    let isThere = false;
    const fail = (reason: string): void => {
      if (!end.signal.aborted) {
        this.logger.warn('The scripts of a package could not run', reason);
        this.close(frame);
        this.zone.run(() => view.options.failed?.());
      }
    };
    const listen = (event: PackageEvent): void => {
      switch (event.type) {
        case 'ready':
          isThere = true;
          this.launch(view).catch((error) => fail(String(error)));
          break;
        case 'started':
          void this.config.set(ACCOUNT, view.siteId);
          break;
        case 'shown':
          this.zone.run(() => view.options.shown?.());
          break;
        case 'link':
          // A package can't open anything by itself.
          if (navigator.userActivation?.isActive ?? true) {
            this.zone.run(() => view.options.openLink?.(event.url));
          }
          break;
        case 'failed':
          fail(event.reason);
      }
    };
    const expect = (time: number): unknown => setTimeout(() => isThere || fail('The frame is silent'), time);

    this.zone.runOutsideAngular(() => {
      this.listen(frame, listen, end.signal);
      expect(PATIENCE_MS);
      frame.addEventListener('load', () => frame.src === this.address && expect(SILENCE_MS), { signal: end.signal });
    });
  }

  /** The frame begins anew whenever it is loaded, also after a pause. */
  private async launch(view: View): Promise<void> {
    const { api } = view.options;
    const { id, siteId, end } = view;
    const script = api && (await (await fetch(new URL(api.script, document.baseURI))).text());
    if (api) {
      // It has to be known before the package runs, or nobody would ask for its results after a crash.
      await this.changeLaunches((launches) => (launches[id] = { siteId, results: api.results, context: api.context }));
    }
    // What others have left in their journals must be safe from this one.
    await this.collectResults();
    const wipe = (await this.config.get(ACCOUNT, '')) !== siteId;
    if (wipe) {
      await this.config.set(ACCOUNT, '');
    }
    if (end.signal.aborted) {
      return;
    }

    const files = new MessageChannel();
    view.serve(files.port1, end.signal);
    const results = new MessageChannel();
    if (api) {
      void this.takeResults(id, results.port1, { siteId, results: api.results, context: api.context });
    }
    this.post(
      view.frame,
      { ...this.launchOf(id), start: view.page, wipe, api: api && { script: script!, values: api.values } },
      [results.port2, files.port2],
    );
  }

  private async collect(id: string, launch: StoredLaunch): Promise<void> {
    const results = new MessageChannel();
    const isEmpty = this.takeResults(id, results.port1, launch, true);
    const state = await this.inHiddenFrame(this.launchOf(id), results.port2, isEmpty);

    if (state === 'silent') {
      return; // No connection, and the origin was never opened: the results wait.
    }
    if (state === 'stuck') {
      // A package can spoil its journal. It must not keep others from starting; the next one finds everything wiped.
      await this.config.set(ACCOUNT, '');
    }
    await this.changeLaunches((launches) => delete launches[id]);
  }

  /** Resolves once the journal is gone, which happens when the package has ended. */
  private takeResults(id: string, port: MessagePort, launch: StoredLaunch, hasEnded = false): Promise<void> {
    const answer = (message: ResultsAnswer): void => port.postMessage(message);

    return new Promise((resolve, reject) => {
      const take = async (message: ResultsMessage): Promise<void> => {
        if ('closed' in message) {
          resolve();

          return;
        }
        for (const { n, result } of 'left' in message ? message.left : [message.added]) {
          await this.results.store(`${id}/${n}`, { ...launch, result });
          answer({ stored: n });
        }
        if (hasEnded) {
          answer({ done: true });
        } else {
          await this.results.deliver();
        }
      };
      port.onmessage = ({ data }: MessageEvent<ResultsMessage>) => {
        take(data).catch((error) => {
          this.logger.error('A result of a package could not be stored', error);
          reject(error);
        });
      };
    });
  }

  private async inHiddenFrame(
    launch: PackageLaunch,
    results: MessagePort,
    isEmpty?: Promise<void>,
  ): Promise<'done' | 'stuck' | 'silent'> {
    const frame = document.createElement('iframe');
    const end = new AbortController();
    let isThere = false;
    frame.hidden = true;
    frame.setAttribute('sandbox', FLAGS);
    frame.src = this.address;

    try {
      return await this.zone.runOutsideAngular(
        () =>
          new Promise<'done' | 'stuck' | 'silent'>((resolve, reject) => {
            this.listen(
              frame,
              (event) => {
                if (event.type === 'ready') {
                  isThere = true;
                  this.post(frame, launch, [results]);
                } else if (event.type === 'started') {
                  resolve('done');
                }
              },
              end.signal,
            );
            isEmpty?.then(() => resolve('done'), reject);
            frame.onload = () => setTimeout(() => isThere || resolve('silent'), SILENCE_MS);
            setTimeout(() => resolve(isThere ? 'stuck' : 'silent'), PATIENCE_MS);
            document.body.append(frame);
          }),
      );
    } finally {
      end.abort();
      frame.remove();
    }
  }

  /**
   * Packages share an origin, and could reach into one another. So none runs beside one whose results count: pages of
   * other screens wait until it is closed.
   */
  private pauseOthers(view: View): void {
    for (const other of this.views.values()) {
      if (other !== view && !other.options.api) {
        other.isPaused = true;
        other.frame.src = 'about:blank';
      }
    }
  }

  private resumeOthers(): void {
    for (const view of this.views.values()) {
      if (view.isPaused) {
        view.isPaused = false;
        view.frame.src = this.address;
      }
    }
  }

  private launchOf(launch: string): PackageLaunch {
    return {
      launch,
      application: storageAddress().replace(/[^/]+\/$/, ''),
      wipe: false,
      // Another port shares the cookies of the host: they may be those of other programs there.
      ownsCookies: new URL(this.packages.origin).hostname !== location.hostname,
    };
  }

  private order(frame: HTMLIFrameElement, order: PackageOrder): void {
    if (this.views.has(frame)) {
      this.post(frame, order);
    }
  }

  private post(frame: HTMLIFrameElement, message: PackageLaunch | PackageOrder, ports: MessagePort[] = []): void {
    frame.contentWindow?.postMessage({ [PACKAGE_EVENT]: message }, this.packages.origin, ports);
  }

  private listen(frame: HTMLIFrameElement, callback: (event: PackageEvent) => void, signal: AbortSignal): void {
    const receive = ({ source, origin, data }: MessageEvent): void => {
      const event = data?.[PACKAGE_EVENT];
      if (event && source === frame.contentWindow && origin === this.packages.origin) {
        callback(event);
      }
    };
    addEventListener('message', receive, { signal });
  }

  private async getLaunches(): Promise<Record<string, StoredLaunch>> {
    return JSON.parse(await this.config.get(PACKAGE_LAUNCHES, '{}'));
  }

  private async changeLaunches(change: (launches: Record<string, StoredLaunch>) => unknown): Promise<void> {
    await navigator.locks.request(PACKAGE_LAUNCHES, async () => {
      const launches = await this.getLaunches();
      change(launches);
      await this.config.set(PACKAGE_LAUNCHES, JSON.stringify(launches));
    });
  }
}

function serveFolder(folder: string, port: MessagePort, signal: AbortSignal): void {
  const worker = new Worker(new URL('../../platform/packages/files.worker', import.meta.url), { type: 'module' });
  const application = storageAddress().replace(/[^/]+\/$/, '');
  worker.postMessage({ folder, application } satisfies PackageFolder, [port]);
  signal.addEventListener('abort', () => worker.terminate());
}
