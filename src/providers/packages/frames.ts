import { Injectable, NgZone, inject } from '@angular/core';

import { lockWithDatabases } from '@platform/database/shared-lock';
import { WebDatabases } from '@platform/database/web-databases';
import { isDevice } from '@platform/environment';
import { openFolders } from '@platform/packages/hosts';
import {
  PACKAGE_EVENT,
  type PackageEvent,
  type PackageLaunch,
  type PackageOrder,
  type ResultsAnswer,
  type ResultsMessage,
} from '@platform/packages/protocol';

import { CoreConfigProvider } from '../config';
import { CoreLoggerProvider } from '../logger';
import { CoreTranslateProvider } from '../translate';
import { CorePackageOrigins, type OriginChoice, type PackageRun, aborted } from './origins';
import { type CorePackageApi, CorePackagesProvider, PACKAGE_LAUNCHES } from './packages';
import { CorePackageResults, type StoredLaunch } from './results';
import { CorePackageSources, type PackageSource, type PackageSourceOptions, applicationAddress } from './sources';
import { watchTaps } from './taps';

export interface CorePackageOptions extends Omit<PackageSourceOptions, 'site' | 'owner'> {
  api?: CorePackageApi;
}

export interface CorePackageFrameOptions extends CorePackageOptions, PackageSourceOptions {
  /** @param address Of the page, which may be another one after a link in the package. */
  shown?(address: string): void;
  /** The user hasn't started the package, so it must not replace another one that is running. */
  isInText?: boolean;
  /**
   * Its scripts can't run here, and the frame is free for something else.
   *
   * @param start Another author's page has the origin; this takes its place.
   */
  failed(start?: () => void): void;
  /** The user has started the package, but a package in another window uses the origin. */
  originTaken(): void;
  /** The device has no room for a result, which is lost. */
  diskFull(): void;
  /** @param isTapped Whether the browser knows that the user has tapped in the frame; otherwise nobody does. */
  openLink(url: string, isTapped: boolean): Promise<void>;
}

interface Page extends PackageSource {
  frame: HTMLIFrameElement;
  /** Of the page that was first shown. */
  address: string;
  options: CorePackageFrameOptions;
}

interface View extends Page, PackageRun {
  /** Empty until it has one. */
  origin: string;
  /** Before that the frame may not even be a part of the screen yet. */
  isThere: boolean;
  /** It has left an order unanswered. */
  isSilent?: boolean;
}

/** Not the way to the top, and no windows: the application opens links itself. The origin is another, so it may be kept. */
const FLAGS = 'allow-scripts allow-same-origin allow-forms allow-modals allow-downloads';
/** Some browsers are about to end pages without a word. Learning packages say the most important thing in `unload`. */
const ALLOWED = 'autoplay; fullscreen; encrypted-media; unload';
/** Browsers forget a tap by then. */
const LINK_PAUSE_MS = 5000;
/** Two quick taps on a link are meant as one. */
const DOUBLE_TAP_MS = 1000;
/** How long to wait for a package to carry out an order, in milliseconds. */
const ORDER_PATIENCE_MS = 5000;
const PATIENCE_MS = 10000;
/** From the frame's `load` on: a page that could not be had says nothing. */
const SILENCE_MS = 2000;
/** For a frame that is there. Browsers start no service worker while a host is silent, and say nothing. */
const START_PATIENCE_MS = 30000;
const STORE_PAUSE_MS = 5000;
/** Results are given up for lost only when nothing else can explain it. */
const JOURNAL_PATIENCE_MS = 60000;

/** Shows packages in frames with separate origins, and collects their results. */
@Injectable({ providedIn: 'root' })
export class CorePackageFrames {
  private readonly config = inject(CoreConfigProvider);
  private readonly databases = inject(WebDatabases);
  private readonly logger = inject(CoreLoggerProvider).getInstance('CorePackageFrames');
  private readonly origins = inject(CorePackageOrigins);
  private readonly packages = inject(CorePackagesProvider);
  private readonly results = inject(CorePackageResults);
  private readonly sources = inject(CorePackageSources);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly zone = inject(NgZone);
  private readonly views = new Map<HTMLIFrameElement, View>();

  /**
   * Shows a stored page or one of the site's files, with its scripts. A further page of the same package comes into the
   * same frame, beside the same `API`.
   *
   * What can't run, now or later, ends in `failed`.
   */
  show(frame: HTMLIFrameElement, address: string, options: CorePackageFrameOptions): void {
    [...this.views.values()]
      .filter(({ isThere }) => isThere)
      .forEach((known) => !known.frame.isConnected && this.close(known.frame));
    const found = this.packages.origins.length ? this.sources.find(address, options) : undefined;
    // A phone serves what it has.
    const canRun = found?.folders ? this.packages.runsStored : !isDevice();
    const source = canRun ? found : undefined;
    const current = this.views.get(frame);
    if (source && current?.folder === source.folder && current.options.api === options.api) {
      Object.assign(current, { page: source.page, options });
      void this.sendOrder(frame, { go: source.page });

      return;
    }

    this.close(frame);
    if (!source) {
      options.failed();

      return;
    }
    frame.setAttribute('allow', ALLOWED);
    this.open({ ...source, frame, address, options }, isDevice() || navigator.onLine ? 'any' : 'known');
  }

  has(frame: HTMLIFrameElement): boolean {
    return this.views.has(frame);
  }

  /**
   * The frame leaves its page. What the application says to the frame after that comes after the last words of the page,
   * without having to wait.
   *
   * @returns Once the page has said them. A screen that closes waits for it: a page that goes together with its frame isn't
   * asked before it goes, and hears no answers.
   */
  async clear(frame: HTMLIFrameElement): Promise<void> {
    await this.sendOrder(frame, { go: '' });
  }

  /**
   * Calls a function of the `API` of the package in the frame.
   *
   * @returns What the function gives, or nothing when the package doesn't answer.
   */
  call(frame: HTMLIFrameElement, name: string, ...args: unknown[]): Promise<unknown> {
    return this.sendOrder(frame, { call: name, args });
  }

  /** What a package said at its very end is still in its journal. */
  close(frame: HTMLIFrameElement): void {
    const view = this.views.get(frame);
    if (view) {
      this.views.delete(frame);
      view.end.abort();
      if (view.options.api) {
        this.collectResults().catch((error) => this.logger.error('Results of a package wait for later', error));
      }
    }
  }

  /** Stores the results that are left of packages that have ended, however they ended. */
  async collectResults(): Promise<void> {
    // Another window may be at it: whoever waits wants to know that all of them are there.
    await lockWithDatabases(this.databases, 'package-results', async () => {
      for (const [id, launch] of Object.entries(await this.getLaunches())) {
        if (!(await this.origins.isRunning(id))) {
          await this.collect(id, launch);
        }
      }
    });
    await this.results.deliver();
  }

  /** Those of packages that another tab is about to end, since it has lost the databases to this one, come later. */
  async collectFromAll(): Promise<void> {
    await this.collectResults();
    for (const id of Object.keys(await this.getLaunches())) {
      if (!this.isShown(id)) {
        void this.origins
          .ended(id)
          .then(() => this.collectResults())
          .catch((error) => this.logger.error('Results of another tab wait for later', error));
      }
    }
  }

  /** Has the browser keep the files of the origin that the account's packages share. */
  async prepareOffline(siteId: string): Promise<void> {
    for (const origin of await this.origins.sharedOf(siteId)) {
      await this.inHiddenFrame(origin, { ...this.launchOf('offline', origin), start: '' });
    }
  }

  /** Empties the origins of accounts that are gone. */
  async wipeDeleted(): Promise<void> {
    await this.origins.wipeDeleted(async (origin) => {
      const launch = { ...this.launchOf('wipe', origin), start: '', wipe: true };

      return (await this.inHiddenFrame(origin, launch)) === 'done';
    });
  }

  private open(page: Page, choice: OriginChoice): void {
    const id = `${Date.now()}-${crypto.randomUUID()}`;
    const view: View = { ...page, id, origin: '', isThere: false, end: new AbortController() };
    this.views.set(view.frame, view);
    this.begin(view, choice).catch((error) => this.fail(view, String(error)));
  }

  private async begin(view: View, choice: OriginChoice): Promise<void> {
    const shared = await this.origins.sharedOf(view.siteId);
    let origin = await this.origins.takeOrigin(view, choice);
    if (!origin && !view.options.isInText) {
      this.stopOthers(view, shared);
      origin = await this.origins.takeOrigin(view, choice);
    }
    if (view.end.signal.aborted) {
      return;
    }
    if (!origin) {
      this.stop(view);
      if (!view.options.isInText) {
        this.zone.run(() => view.options.originTaken());
      }

      return;
    }
    view.origin = origin;
    this.listenToFrame(view, () => {
      if (!shared.includes(origin)) {
        // What calls itself a connection may lead nowhere, and the browser may have thrown away what it knew.
        this.close(view.frame);
        this.open(view, choice === 'any' ? 'known' : 'shared');
      } else {
        this.fail(view, 'The frame is silent');
      }
    });
    this.load(view.frame, origin);
  }

  /** Stops packages that use the same origin, because the user has started this one. */
  private stopOthers(view: View, [shared]: string[]): void {
    for (const other of this.views.values()) {
      if (other.origin === shared && (other.siteId !== view.siteId || other.author !== view.author)) {
        this.stop(other);
      }
    }
  }

  /** The user can start it again, which stops whatever has its place then. */
  private stop(view: View): void {
    const { frame, options } = view;
    this.close(frame);
    // At once, and in place of the package: it must be no step on the way back.
    frame.contentWindow?.location.replace('about:blank');
    this.zone.run(() => options.failed(() => this.startAgain(view)));
  }

  private startAgain({ frame, address, options }: View): void {
    this.show(frame, address, { ...options, isInText: false });
  }

  private load(frame: HTMLIFrameElement, origin: string): void {
    frame.setAttribute('sandbox', FLAGS);
    frame.removeAttribute('srcdoc');
    if (frame.src === pageOf(origin)) {
      // Set anew, it would be one more step on the way back.
      frame.contentWindow?.location.replace(frame.src);
    } else {
      frame.src = pageOf(origin);
    }
  }

  private fail(view: View, reason: string): void {
    if (!view.end.signal.aborted) {
      this.logger.warn('The scripts of a package could not run', reason);
      this.close(view.frame);
      // A busy device may only have been too slow for what nobody has asked for yet.
      const again = view.options.isInText && (() => this.startAgain(view));
      this.zone.run(() => view.options.failed(again || undefined));
    }
  }

  private listenToFrame(view: View, silent: () => void): void {
    const { frame, origin, end } = view;
    let nextLink = 0;
    let isFull = false;
    let start = (): void => undefined;

    const hear = (event: PackageEvent, isTapped?: boolean): void => {
      switch (event.type) {
        case 'ready':
          view.isThere = true;
          this.launch(view, new Promise((resolve) => (start = resolve))).catch((error) =>
            this.fail(view, String(error)),
          );
          break;
        case 'started':
          start();
          break;
        case 'shown':
          this.zone.run(() => view.options.shown?.(this.ownAddress(view, event.url)));
          break;
        case 'full':
          if (!isFull) {
            isFull = true;
            this.zone.run(() => view.options.diskFull());
          }
          break;
        case 'link':
          // A package can't open anything by itself, and one tap opens one page.
          if (/^(https?|mailto|tel):/i.test(event.url) && isTapped !== false && performance.now() > nextLink) {
            // Without the browser's word nobody knows whether the next one comes from the same tap.
            nextLink = isTapped ? performance.now() + LINK_PAUSE_MS : Infinity;
            void this.zone
              .run(() => view.options.openLink(this.ownAddress(view, event.url), !!isTapped))
              .finally(() => {
                if (!isTapped) {
                  nextLink = performance.now() + LINK_PAUSE_MS;
                }
              });
          }
          break;
        case 'untapped':
          // What is tapped from now on is another tap.
          nextLink = Math.min(nextLink, performance.now() + DOUBLE_TAP_MS);
          break;
        case 'failed':
          // A package may have damaged what is stored on its origin.
          void this.origins.distrust(origin);
          this.fail(view, event.reason);
      }
    };
    const expect = (time: number): unknown =>
      setTimeout(() => {
        if (!view.isThere && !end.signal.aborted) {
          silent();
        }
      }, time);

    this.zone.runOutsideAngular(() => {
      listen(frame, origin, hear, end.signal);
      expect(PATIENCE_MS);
      frame.addEventListener('load', () => frame.src === pageOf(origin) && expect(SILENCE_MS), { signal: end.signal });
    });
  }

  /** What a link means that leads to a file of the package, or to another page of the site from which the package came. */
  private ownAddress({ id, folder, origin, options: { site } }: View, url: string): string {
    const start = `${origin}/package/${id}/`;
    if (url.startsWith(start)) {
      return folder + url.slice(start.length);
    }

    return site && url.startsWith(`${origin}/`) ? new URL(url.slice(origin.length), site.getURL()).href : url;
  }

  /** The frame begins anew whenever it is loaded. */
  private async launch(view: View, started: Promise<void>): Promise<void> {
    const { id, siteId, origin, end, options } = view;
    const { api } = options;
    await this.origins.enter(origin, view, async (wipe) => {
      // What others have left in their journals must be safe from this one.
      await this.collectResults();
      const object = api && { name: api.name, values: await api.getValues() };
      const launch = api && { siteId, name: api.name, context: api.context, origin };
      if (launch) {
        // It has to be known before the package runs, or nobody would ask for its results after a crash.
        await this.changeLaunches((launches) => (launches[id] = launch));
      }
      if (end.signal.aborted) {
        return false;
      }

      const files = new MessageChannel();
      if (isDevice()) {
        await openFolders(origin, id, view.folders!);
      } else {
        view.serve(files.port1, end.signal);
      }
      const results = new MessageChannel();
      if (launch) {
        this.takeResults(id, results.port1, launch).catch(() => undefined);
      }
      const order = { ...this.launchOf(id, origin), start: view.page, wipe, api: object };
      post(view.frame, origin, order, [results.port2, files.port2]);

      return Promise.race([
        started.then(() => true),
        aborted(end.signal).then(() => false),
        new Promise<never>((_, reject) => setTimeout(reject, START_PATIENCE_MS, 'The frame does not start')),
      ]);
    });
  }

  private async collect(id: string, launch: StoredLaunch): Promise<void> {
    const { origin } = launch;
    const results = new MessageChannel();
    const isEmpty = this.takeResults(id, results.port1, launch);
    const state = await this.inHiddenFrame(origin, this.launchOf(id, origin), results.port2, isEmpty);

    if (state === 'silent') {
      return; // No connection, and the origin was never opened: the results wait.
    }
    if (state === 'stuck') {
      // A package can spoil its journal. It must not keep others from starting.
      await this.origins.distrust(origin);
    }
    await this.changeLaunches((launches) => delete launches[id]);
  }

  /** Resolves when none is left, which says something once the package has ended. */
  private takeResults(id: string, port: MessagePort, launch: StoredLaunch): Promise<void> {
    return new Promise((resolve, reject) => {
      const take = async ({ next }: ResultsMessage): Promise<void> => {
        if (!next) {
          resolve();

          return;
        }
        // Another tab that has got the databases meanwhile may have taken everything.
        if (id in (await this.getLaunches())) {
          await this.results.store(`${id}/${next.n}`, launch, next.result);
        }
        if (this.isShown(id)) {
          // What the package says faster than its feature takes it is replaced on the other side meanwhile.
          await this.results.deliver();
        }
        port.postMessage({ stored: next.n } satisfies ResultsAnswer);
      };
      const tryToTake = (message: ResultsMessage): Promise<void> =>
        take(message).catch((error) => {
          this.logger.error('A result of a package could not be stored', error);
          if (this.isShown(id)) {
            // Another window may have the databases for a while.
            setTimeout(tryToTake, STORE_PAUSE_MS, message);
          } else {
            reject(error);
          }
        });
      port.onmessage = ({ data }: MessageEvent<ResultsMessage>) => void tryToTake(data);
    });
  }

  private isShown(id: string): boolean {
    return [...this.views.values()].some((view) => view.id === id);
  }

  private async inHiddenFrame(
    origin: string,
    launch: PackageLaunch,
    results = new MessageChannel().port2,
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
                post(frame, origin, launch, [results]);
              } else if (type === 'started') {
                resolve('done');
              } else if (type === 'failed') {
                resolve('stuck');
              }
            };
            listen(frame, origin, hear, end.signal);
            isEmpty?.then(() => resolve('done'), reject);
            frame.onload = () => setTimeout(() => isThere || resolve('silent'), SILENCE_MS);
            setTimeout(() => isThere || resolve('silent'), PATIENCE_MS);
            // Without the databases nothing can be taken, whatever the journal is like.
            setTimeout(
              () => resolve(this.databases.state.value === 'elsewhere' ? 'silent' : 'stuck'),
              JOURNAL_PATIENCE_MS,
            );
            this.load(frame, origin);
            document.body.append(frame);
          }),
      );
    } finally {
      end.abort();
      frame.remove();
    }
  }

  private launchOf(launch: string, origin: string): PackageLaunch {
    return {
      launch,
      application: applicationAddress(),
      closeLabel: this.translate.instant('core.close'),
      direction: document.documentElement.dir,
      // Another port shares the cookies of the host: they may be those of other programs there.
      ownsCookies: new URL(origin).hostname !== location.hostname,
      hasFiles: isDevice(),
    };
  }

  private async sendOrder(frame: HTMLIFrameElement, order: PackageOrder): Promise<unknown> {
    const view = this.views.get(frame);
    if (!view?.origin) {
      return undefined;
    }
    const { port1, port2 } = new MessageChannel();
    post(frame, view.origin, order, [port2]);

    return new Promise((resolve) => {
      const finish = (isSilent: boolean, answer?: unknown): void => {
        clearTimeout(patience);
        view.isSilent = isSilent;
        resolve(answer);
      };
      // Orders are obeyed in turn: while one is left, the next one would wait for the same.
      const patience = setTimeout(finish, view.isSilent ? 0 : ORDER_PATIENCE_MS, true);
      port1.onmessage = ({ data }) => finish(false, data);
      void aborted(view.end.signal).then(() => finish(false));
    });
  }

  private async getLaunches(): Promise<Record<string, StoredLaunch>> {
    return JSON.parse(await this.config.get(PACKAGE_LAUNCHES, '{}'));
  }

  private async changeLaunches(change: (launches: Record<string, StoredLaunch>) => unknown): Promise<void> {
    await this.config.change(PACKAGE_LAUNCHES, '{}', (text) => {
      const launches = JSON.parse(text);
      change(launches);

      return JSON.stringify(launches);
    });
  }
}

function pageOf(origin: string): string {
  return `${origin}/frame.html`;
}

function post(
  frame: HTMLIFrameElement,
  origin: string,
  message: PackageLaunch | PackageOrder,
  ports: MessagePort[],
): void {
  frame.contentWindow?.postMessage({ [PACKAGE_EVENT]: message }, origin, ports);
}

function listen(
  frame: HTMLIFrameElement,
  expected: string,
  callback: (event: PackageEvent, isTapped?: boolean) => void,
  signal: AbortSignal,
): void {
  const mayBeTapped = watchTaps(signal);
  const receive = (message: MessageEvent & { userActivation?: UserActivation | null }): void => {
    const { source, origin, data, userActivation } = message;
    const event = data?.[PACKAGE_EVENT];
    if (event && source === frame.contentWindow && origin === expected) {
      if (event.type === 'untapped' && userActivation?.isActive !== false) {
        // Only the browser's word counts: a package that keeps its thread busy still has its tap.
        return;
      }
      // Some browsers say whether the user has tapped in the frame that speaks.
      const isTapped = 'userActivation' in message ? !!userActivation?.isActive : undefined;
      callback(event, isTapped ?? (event.type === 'link' && !mayBeTapped() ? false : undefined));
    }
  };
  addEventListener('message', receive, { signal });
}
