import { Injectable, inject } from '@angular/core';

import { hashText } from '@classes/hash';
import { lockWithDatabases } from '@platform/database/shared-lock';
import { WebDatabases } from '@platform/database/web-databases';

import { CoreConfigProvider } from '../config';
import { CoreSitesProvider } from '../sites';
import { CorePackagesProvider, PACKAGE_ORIGINS } from './packages';

/** Who runs on an origin. */
export interface PackageAuthor {
  siteId: string;
  /** Empty while the origin is not known to be clean. */
  author: string;
}

/** A package while it runs, in whichever window. */
export interface PackageRun extends PackageAuthor {
  id: string;
  end: AbortController;
}

/** Any needs a connection. Without one it can only be one that this device has seen, or the account's shared one. */
export type OriginChoice = 'any' | 'known' | 'shared';

interface Running {
  origin: string;
  /** Of the author. */
  name: string;
  id: string;
}

/** The names of running packages, which end with their window. */
const RUN = 'package-run';
/** A part of a host's name has at most 63 signs. */
const NAME_LENGTH = 32;
/** Begins the names of those that packages of one account share: names of a single author are nothing but a hash. */
const SHARED = 'shared';

/** Gives packages their origins: no two authors are ever on the same one, and the next one finds it empty. */
@Injectable({ providedIn: 'root' })
export class CorePackageOrigins {
  private readonly config = inject(CoreConfigProvider);
  private readonly databases = inject(WebDatabases);
  private readonly packages = inject(CorePackagesProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly own = this.packages.origins.find((origin) => origin.includes('*'));

  /**
   * Those for whoever has none of their own on this device, and no connection to get one. A package can spoil an origin, so
   * that nothing begins there without a connection: it must not be one of other accounts.
   */
  async sharedOf(siteId: string): Promise<string[]> {
    const name = SHARED + (await hashText(siteId)).slice(0, NAME_LENGTH - SHARED.length);

    return this.own ? [this.own.replace('*', name)] : this.packages.origins;
  }

  /**
   * The origin is the author's until the package ends.
   *
   * @returns Nothing when others have all that there are.
   */
  async takeOrigin(run: PackageRun, choice: OriginChoice): Promise<string | undefined> {
    const name = await nameOf(run);
    const shared = await this.sharedOf(run.siteId);
    const own = this.own?.replace('*', name);
    const isPossible = !!own && (choice === 'any' || (choice === 'known' && own in (await this.getUses())));

    return navigator.locks.request(RUN, async () => {
      const others = (await this.getRunning()).filter((other) => other.name !== name);
      const origin = isPossible ? own : shared.find((candidate) => !others.some((other) => other.origin === candidate));
      if (origin && !run.end.signal.aborted) {
        await hold(lockOf({ origin, name, id: run.id }), run.end.signal);
      }

      return origin;
    });
  }

  async isRunning(id: string): Promise<boolean> {
    return (await this.getRunning()).some((run) => run.id === id);
  }

  /** Resolves when the package doesn't run any more, in whichever window it does. */
  async ended(id: string): Promise<void> {
    const run = (await this.getRunning()).find((candidate) => candidate.id === id);
    if (run) {
      await navigator.locks.request(lockOf(run), () => undefined);
    }
  }

  /** @param act Gets to know whether others have left something there, and tells whether that is gone. */
  async enter(
    origin: string,
    { siteId, author }: PackageAuthor,
    act: (wipe: boolean) => Promise<boolean>,
  ): Promise<void> {
    // What one finds there, another may be about to wipe.
    await lockWithDatabases(this.databases, origin, async () => {
      const last = (await this.getUses())[origin];
      const wipe = last?.siteId !== siteId || last.author !== author;
      if (wipe) {
        // An end in between must not leave its traces under the other's name.
        await this.noteUse(origin, { siteId, author: '' });
      }
      if (await act(wipe)) {
        await this.noteUse(origin, { siteId, author });
      }
    });
  }

  /** The next one there finds everything wiped. */
  async distrust(origin: string): Promise<void> {
    const last = (await this.getUses())[origin];
    if (last) {
      await this.noteUse(origin, { ...last, author: '' });
    }
  }

  /** @param wipe Empties an origin; others are emptied also when one can't be. */
  async wipeDeleted(wipe: (origin: string) => Promise<boolean>): Promise<void> {
    const accounts = await this.sites.getSitesIds();
    for (const [origin, { siteId }] of Object.entries(await this.getUses())) {
      if (!accounts.includes(siteId)) {
        await lockWithDatabases(this.databases, origin, async () => {
          const isLeft = (await this.getUses())[origin]?.siteId === siteId;
          if (isLeft && (await wipe(origin).catch(() => false))) {
            await this.changeUses((uses) => delete uses[origin]);
          }
        });
      }
    }
  }

  private async getRunning(): Promise<Running[]> {
    const { held = [] } = await navigator.locks.query();

    return held
      .map((lock) => lock.name!.split(' '))
      .filter(([kind, origin]) => kind === RUN && origin)
      .map(([, origin, name, id]) => ({ origin, name, id }));
  }

  private noteUse(origin: string, author: PackageAuthor): Promise<void> {
    return this.changeUses((uses) => (uses[origin] = author));
  }

  private async getUses(): Promise<Record<string, PackageAuthor>> {
    return JSON.parse(await this.config.get(PACKAGE_ORIGINS, '{}'));
  }

  private async changeUses(change: (uses: Record<string, PackageAuthor>) => unknown): Promise<void> {
    await this.config.change(PACKAGE_ORIGINS, '{}', (text) => {
      const uses = JSON.parse(text);
      change(uses);

      return JSON.stringify(uses);
    });
  }
}

function lockOf({ origin, name, id }: Running): string {
  return [RUN, origin, name, id].join(' ');
}

async function nameOf({ siteId, author }: PackageAuthor): Promise<string> {
  return (await hashText(`${siteId}\n${author}`)).slice(0, NAME_LENGTH);
}

export function aborted(signal: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    signal.addEventListener('abort', () => resolve());
    if (signal.aborted) {
      resolve();
    }
  });
}

/** Resolves once the lock is there, which stays until the signal comes. */
function hold(lock: string, signal: AbortSignal): Promise<void> {
  return new Promise((held, reject) => {
    const keep = (): Promise<void> => {
      held();

      return aborted(signal);
    };
    navigator.locks.request(lock, keep).catch(reject);
  });
}
