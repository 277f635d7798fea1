import { Injectable, NgZone, inject } from '@angular/core';

import type { CoreSite } from '@classes/site';
import { addressOf, pathOf, storageAddress } from '@platform/files/entries';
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
import { type CoreMediaOwner, CoreSiteMedia } from '../site-media';
import { type CorePackageApi, CorePackagesProvider, PACKAGE_LAUNCHES } from './packages';
import { CorePackageResults, type StoredLaunch } from './results';

export interface CorePackageOptions {
  api?: CorePackageApi;
  /** Path of what the package may read, or its address on the site, when that is more than the folder of the page. */
  folder?: string;
}

export interface CorePackageFrameOptions extends CorePackageOptions {
  /** Whose page it is when it isn't stored. */
  site?: CoreSite;
  owner?: CoreMediaOwner;
  /** @param address Of the page, which may be another one after a link in the package. */
  shown?(address: string): void;
  /** Its scripts can't run here, and the frame is free for something else. */
  failed(): void;
  openLink(url: string): void;
}

/** Whose package it is, and where its files come from. */
interface PackageSource {
  siteId: string;
  /** Its address names the package among all others. */
  folder: string;
  /** Below the folder, as in an address. */
  page: string;
  /** Answers for the files until the signal comes. */
  serve(port: MessagePort, signal: AbortSignal): void;
}

interface View extends PackageSource {
  id: string;
  frame: HTMLIFrameElement;
  options: CorePackageFrameOptions;
  isPaused: boolean;
  end: AbortController;
}

/** Not the way to the top, and no windows: the application opens links itself. The origin is another, so it may be kept. */
const FLAGS = 'allow-scripts allow-same-origin allow-forms allow-modals allow-downloads';
const ACCOUNT = 'package_account';
const PATIENCE_MS = 10000;
/** From the frame's `load` on: a page that could not be had says nothing. */
const SILENCE_MS = 2000;
/** Results are given up for lost only when nothing else can explain it. */
const JOURNAL_PATIENCE_MS = 60000;
const STORED_PACKAGE = /^sites\/([^/]+)\/(?!filepool\/)[^/]+\/[^/]+(?=\/)/;

/** Shows packages in frames of their own origin, and brings home what they say. */
@Injectable({ providedIn: 'root' })
export class CorePackageFrames {
  private readonly config = inject(CoreConfigProvider);
  private readonly logger = inject(CoreLoggerProvider).getInstance('CorePackageFrames');
  private readonly media = inject(CoreSiteMedia);
  private readonly packages = inject(CorePackagesProvider);
  private readonly results = inject(CorePackageResults);
  private readonly zone = inject(NgZone);
  private readonly views = new Map<HTMLIFrameElement, View>();
  private collecting: Promise<void> = Promise.resolve();

  private readonly address = `${this.packages.origin}/frame.html`;

  /**
   * Shows a stored page or one of the site's files, with its scripts. A further page of the same package comes into the
   * same frame, beside the same `API`.
   *
   * What can't run, now or later, ends in `failed`.
   */
  show(frame: HTMLIFrameElement, address: string, options: CorePackageFrameOptions): void {
    [...this.views.keys()].filter((known) => !known.isConnected).forEach((known) => this.close(known));
    const source = this.packages.origin ? this.findSource(address, options) : undefined;
    const current = this.views.get(frame);
    if (source && current?.folder === source.folder && current.options.api === options.api) {
      Object.assign(current, { page: source.page, options });
      this.order(frame, { go: source.page });

      return;
    }

    this.close(frame);
    // Packages share an origin, and could reach into one another: none runs beside one whose results count.
    if (!source || (!options.api && this.hasResults())) {
      options.failed();

      return;
    }
    if (options.api) {
      this.pauseOthers();
    }
    const id = `${Date.now()}-${crypto.randomUUID()}`;
    const view: View = { ...source, id, frame, options, isPaused: false, end: new AbortController() };
    this.views.set(frame, view);
    frame.setAttribute('allow', 'autoplay; fullscreen; encrypted-media');
    this.follow(view);
    this.load(frame);
  }

  has(frame: HTMLIFrameElement): boolean {
    return this.views.has(frame);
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
      for (const [id, launch] of Object.entries(await this.getLaunches())) {
        if (![...this.views.values()].some((view) => view.id === id)) {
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

  private findSource(address: string, { site, owner, folder }: CorePackageFrameOptions): PackageSource | undefined {
    const [, siteId] = address.startsWith(storageAddress()) ? (/^sites\/([^/]+)\//.exec(pathOf(address)) ?? []) : [];
    const root = siteId && (folder ?? STORED_PACKAGE.exec(pathOf(address))?.[0]);

    if (root) {
      const path = address.slice(storageAddress().length).split('/');

      return {
        siteId,
        folder: `${addressOf(root)}/`,
        page: path.slice(root.split('/').length).join('/'),
        serve: (port, signal) => serveFolder(root, port, signal),
      };
    }
    if (siteId) {
      return sourceBeside(address, siteId, () => fetch(address), true);
    }

    if (!site) {
      return undefined;
    }
    const load = async (url: string): Promise<Response> => {
      const source = await this.media.getSource(url, { ...owner, siteId: site.getId() });

      return source.startsWith(storageAddress())
        ? fetch(source)
        : fetch(url, { headers: { Authorization: `Bearer ${site.getToken()}` } });
    };

    return sourceBeside(address, site.getId(), load, undefined, folder);
  }

  private load(frame: HTMLIFrameElement): void {
    frame.setAttribute('sandbox', FLAGS);
    frame.removeAttribute('srcdoc');
    frame.src = this.address;
  }

  private follow(view: View): void {
    const { frame, end } = view;
    let isThere = false;
    const fail = (reason: string): void => {
      if (!end.signal.aborted) {
        this.logger.warn('The scripts of a package could not run', reason);
        this.close(frame);
        this.zone.run(() => view.options.failed());
      }
    };
    const hear = (event: PackageEvent): void => {
      switch (event.type) {
        case 'ready':
          isThere = true;
          this.launch(view).catch((error) => fail(String(error)));
          break;
        case 'started':
          void this.config.set(ACCOUNT, view.siteId);
          break;
        case 'shown':
          this.zone.run(() => view.options.shown?.(this.ownAddress(view, event.url)));
          break;
        case 'link':
          // A package can't open anything by itself.
          if (/^(https?|mailto|tel):/i.test(event.url) && (navigator.userActivation?.isActive ?? true)) {
            this.zone.run(() => view.options.openLink(this.ownAddress(view, event.url)));
          }
          break;
        case 'failed':
          fail(event.reason);
      }
    };
    const expect = (time: number): unknown => setTimeout(() => isThere || fail('The frame is silent'), time);

    this.zone.runOutsideAngular(() => {
      this.listen(frame, hear, end.signal);
      expect(PATIENCE_MS);
      frame.addEventListener('load', () => frame.src === this.address && expect(SILENCE_MS), { signal: end.signal });
    });
  }

  /** What a link means that leads to a file of the package, or to another page of the site from which the package came. */
  private ownAddress({ id, folder, options: { site } }: View, url: string): string {
    const { origin } = this.packages;
    const start = `${origin}/package/${id}/`;
    if (url.startsWith(start)) {
      return folder + url.slice(start.length);
    }

    return site && url.startsWith(`${origin}/`) ? new URL(url.slice(origin.length), site.getURL()).href : url;
  }

  /** The frame begins anew whenever it is loaded, also after a pause. */
  private async launch(view: View): Promise<void> {
    const { api } = view.options;
    const { id, siteId, end } = view;
    const launch = api && { siteId, name: api.name, context: api.context };
    if (launch) {
      // It has to be known before the package runs, or nobody would ask for its results after a crash.
      await this.changeLaunches((launches) => (launches[id] = launch));
    }
    // What others have left in their journals must be safe from this one.
    await this.collectResults();
    const wipe = (await this.config.get(ACCOUNT, '')) !== siteId;
    if (wipe) {
      // Until the new one has begun: an end in between must not leave its traces under the other's name.
      await this.config.set(ACCOUNT, '');
    }
    const object = api && { name: api.name, values: await api.getValues() };
    if (end.signal.aborted) {
      return;
    }

    const files = new MessageChannel();
    view.serve(files.port1, end.signal);
    const results = new MessageChannel();
    if (launch) {
      this.takeResults(id, results.port1, launch).catch(() => undefined);
    }
    this.post(view.frame, { ...this.launchOf(id), start: view.page, wipe, api: object }, [results.port2, files.port2]);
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
          await this.results.store(`${id}/${n}`, launch, result);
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
    frame.hidden = true;

    try {
      return await this.zone.runOutsideAngular(
        () =>
          new Promise<'done' | 'stuck' | 'silent'>((resolve, reject) => {
            let isThere = false;
            const hear = ({ type }: PackageEvent): void => {
              if (type === 'ready') {
                isThere = true;
                this.post(frame, launch, [results]);
              } else if (type === 'started') {
                resolve('done');
              } else if (type === 'failed') {
                resolve('stuck');
              }
            };
            this.listen(frame, hear, end.signal);
            isEmpty?.then(() => resolve('done'), reject);
            frame.onload = () => setTimeout(() => isThere || resolve('silent'), SILENCE_MS);
            setTimeout(() => isThere || resolve('silent'), PATIENCE_MS);
            setTimeout(resolve, JOURNAL_PATIENCE_MS, 'stuck');
            this.load(frame);
            document.body.append(frame);
          }),
      );
    } finally {
      end.abort();
      frame.remove();
    }
  }

  private hasResults(): boolean {
    return [...this.views.values()].some(({ options }) => options.api);
  }

  /** Pages of other screens wait until the learning package is closed. */
  private pauseOthers(): void {
    for (const view of this.views.values()) {
      if (!view.options.api) {
        view.isPaused = true;
        view.frame.src = 'about:blank';
      }
    }
  }

  private resumeOthers(): void {
    for (const view of this.hasResults() ? [] : this.views.values()) {
      if (view.isPaused) {
        view.isPaused = false;
        this.load(view.frame);
      }
    }
  }

  private launchOf(launch: string): PackageLaunch {
    return {
      launch,
      application: applicationAddress(),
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
  worker.postMessage({ folder, application: applicationAddress() } satisfies PackageFolder, [port]);
  signal.addEventListener('abort', () => worker.terminate());
}

/**
 * The files come one by one: those that lie beside the page and below it.
 *
 * @param isAlone The files beside it have nothing to do with the page.
 */
function sourceBeside(
  address: string,
  siteId: string,
  load: (url: string) => Promise<Response>,
  isAlone = new URL('.', address).pathname.endsWith('/pluginfile/'),
  folder = new URL('.', address).href,
): PackageSource {
  const [own] = new URL(address).href.split(/[?#]/);
  const find = async (path: string): Promise<Blob | null> => {
    const url = new URL(path.split('/').map(encodeURIComponent).join('/'), folder).href;
    const response = (isAlone ? url === own : url.startsWith(folder)) ? await load(url) : undefined;

    return response?.ok ? response.blob() : null;
  };

  return {
    siteId,
    folder,
    page: new URL(address).href.slice(folder.length),
    serve: (port) => {
      port.onmessage = async ({ data: { id, path, isAddress } }: MessageEvent<FileRequest>): Promise<void> => {
        const file = isAddress ? null : await find(path).catch(() => null);
        port.postMessage({ id, file } satisfies FileAnswer);
      };
    },
  };
}

function applicationAddress(): string {
  return new URL('.', document.baseURI).href;
}
