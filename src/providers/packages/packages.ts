import { Injectable, Injector, inject } from '@angular/core';
import { filter, first, skip, startWith } from 'rxjs';

import { CoreSite } from '@classes/site';
import { CoreConfigConstants } from '@configconstants';
import { WebDatabases } from '@platform/database/web-databases';
import { isDevice } from '@platform/environment';
import { hostConfirms } from '@platform/told';

import { CoreAppProvider } from '../app';
import { CoreConfigProvider } from '../config';
import { CoreEventsProvider } from '../events';
import { CoreFileProvider } from '../file';
import { CoreLoggerProvider } from '../logger';
import { CoreSitesProvider } from '../sites';
import type { CorePackageFrames } from './frames';

/** What a learning package finds as `API`, and who takes what it says there. */
export interface CorePackageApi {
  /** Of the file `<name>.package.ts` that makes the object (`CreatePackageApi`). */
  name: string;
  /** What the object knows from the start. It is asked for once everything that was said before has been taken. */
  getValues(): Promise<unknown>;
  /** Comes with each result to the service that the feature names in `packageResults`. `getValues` may still change it. */
  context: unknown;
}

/** The service of a feature that plays learning packages, also for those that ended in a crash. */
export interface CorePackageResultsTaker {
  /**
   * Keeps a result in the account's database. Results come in their order, each at least once: after a crash one may come
   * again. So does one that is rejected, before all others.
   */
  take(result: any, context: any, siteId: string): Promise<unknown>;
}

/** The setting that names the launches whose results may still lie in the frame's journal. */
export const PACKAGE_LAUNCHES = 'package_launches';
/** The setting that says whose packages have stored something on which origin. */
export const PACKAGE_ORIGINS = 'package_origins';

/**
 * Packages of files that others have made, such as exercises. Their scripts run on an origin of their own, out of reach
 * of the application; the code for that comes with the first package.
 */
@Injectable({ providedIn: 'root' })
export class CorePackagesProvider {
  /**
   * The origins on which packages run. Without any, no script of a package runs, because on the application's own
   * origin it could reach everything. A star in an origin stands for any name, so that every author gets a separate
   * one.
   */
  readonly origins = readOrigins();

  /**
   * Whether what lies on the device can run. It can't where all packages share an origin: one that removes the worker there
   * would keep those of all other accounts from running without a connection.
   */
  readonly runsStored = this.origins.some((origin) => origin.includes('*'));

  private readonly app = inject(CoreAppProvider);
  private readonly config = inject(CoreConfigProvider);
  private readonly databases = inject(WebDatabases);
  private readonly events = inject(CoreEventsProvider);
  private readonly file = inject(CoreFileProvider);
  private readonly injector = inject(Injector);
  private readonly logger = inject(CoreLoggerProvider).getInstance('CorePackagesProvider');
  private readonly sites = inject(CoreSitesProvider);

  /** Resolves once the packages of an account can begin without a connection, by account. */
  private readonly prepared = new Map<string, Promise<void>>();

  /**
   * Without a connection packages only run where their origin has been opened before. Whoever brings one to the device
   * calls this. Phones have their own.
   */
  prepareOffline(siteId: string): void {
    if (!isDevice() && this.runsStored && !this.prepared.has(siteId)) {
      const preparing = this.getFrames()
        .then((frames) => frames.prepareOffline(siteId))
        .catch((error) => this.logger.warn('Packages may not run offline', error));
      this.prepared.set(siteId, preparing);
    }
  }

  /** What was downloaded a moment ago is ready only then. */
  async preparedOffline(siteId: string): Promise<void> {
    await this.prepared.get(siteId);
  }

  async getFrames(): Promise<CorePackageFrames> {
    if (!(await hostConfirms())) {
      throw new Error('The host names other origins for packages now');
    }
    const { CorePackageFrames: Frames } = await import('./frames');

    return this.injector.get(Frames);
  }

  /** Collects results of packages that were not handed over before. */
  async start(): Promise<void> {
    if (!this.origins.length) {
      return;
    }
    this.events.on(CoreEventsProvider.SITE_DELETED, () => void this.wipeDeleted());
    this.events.on(CoreEventsProvider.PACKAGE_STATUS_CHANGED, ({ siteId }) => this.prepareOffline(siteId));
    // Another tab may have had them, and packages in it.
    this.databases.state
      .pipe(
        skip(1),
        filter((state) => state === 'ready'),
      )
      .subscribe(() => void this.collectResults());
    await this.collectResults();
    await this.wipeDeleted();
    if (!isDevice() && this.runsStored) {
      // The browser may have thrown away what the packages need, or the host has given them another origin.
      this.app.onlineChanges
        .pipe(startWith(this.app.isOnline()), first(Boolean))
        .subscribe(() => void this.prepareStored().catch(() => undefined));
    }
  }

  private async prepareStored(): Promise<void> {
    for (const siteId of await this.sites.getSitesIds()) {
      const folders = ['packages', 'h5p'].map((name) => this.file.getDir(`${CoreSite.folderPath(siteId)}/${name}`));
      if (await Promise.any(folders).catch(() => undefined)) {
        await (await this.getFrames()).prepareOffline(siteId);
      }
    }
  }

  private async collectResults(): Promise<void> {
    try {
      if ((await this.config.get(PACKAGE_LAUNCHES, '{}')) !== '{}') {
        await (await this.getFrames()).collectFromAll();
      }
    } catch (error) {
      this.logger.error('Results of packages wait for the next one', error);
    }
  }

  /** Deletes what the packages of deleted accounts have stored. Without a connection that happens at the next start. */
  private async wipeDeleted(): Promise<void> {
    try {
      if ((await this.config.get(PACKAGE_ORIGINS, '{}')) !== '{}') {
        await (await this.getFrames()).wipeDeleted();
      }
    } catch (error) {
      this.logger.error('What packages have kept waits for the next start', error);
    }
  }
}

function readOrigins(): string[] {
  if (isDevice()) {
    return [`${location.protocol}//*.${location.hostname}`];
  }

  return CoreConfigConstants.packageorigin
    .split(' ')
    .map((address) => address.replace(/\/$/, ''))
    .filter((address) => URL.canParse(address.replace('*', 'any')) && address !== globalThis.location?.origin);
}
