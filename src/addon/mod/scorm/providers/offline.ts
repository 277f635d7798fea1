import { Injectable, inject } from '@angular/core';

import { CoreConfigProvider } from '@providers/config';
import { isWaiting } from '@providers/offline/item';
import { CoreOfflineBaseProvider } from '@providers/offline/offline-base';
import { PATIENCE } from '@providers/offline/queue';

import type { AddonModScormSavedRecord, AddonModScormScoState } from '../server';

/** What was done in an entry and is not on the site yet. */
export interface AddonModScormChange extends AddonModScormScoState {
  /** What it held before. */
  before: Record<string, string>;
  /** All that it holds on this device, whatever others have made of it. Older versions have stored none. */
  whole?: Record<string, string>;
}

/** What was done in an attempt, from opening the player to closing it, and is not on the site yet. */
export interface AddonModScormWork {
  scormid: number;
  cmid: number;
  /** Of the package. */
  name: string;
  /** `key` of the attempt. */
  attempt: string;
  /** The site may give it another one. */
  number: number;
  /** Names that time. What the site has refused of an earlier one stays apart. */
  run: string;
  device: string;
  /** By the ids of the entries. */
  scoes: Record<number, AddonModScormChange>;
}

/** Keeps results on the device until the site has them. */
@Injectable({ providedIn: 'root' })
export class AddonModScormOfflineProvider extends CoreOfflineBaseProvider<
  AddonModScormWork,
  number,
  AddonModScormSavedRecord
> {
  readonly component = 'AddonModScorm';
  private readonly config = inject(CoreConfigProvider);

  /** What is read and stored again must not change between the two. */
  private adding: Promise<unknown> = Promise.resolve();

  protected syncIdOf = ({ scormid }: AddonModScormWork): number => scormid;

  /** Adds results to those that wait already, and sends them behind the user's back. */
  add(work: Omit<AddonModScormWork, 'device'>, siteId = this.sites.getCurrentSiteId()): Promise<void> {
    const added = this.adding.then(async () => {
      // What another run has done since must not come after this.
      const last = (await this.getItems(work.scormid, siteId, 0)).at(-1);
      const own = last?.work.run === work.run ? last : undefined;
      const scoes = own?.isTaken ? {} : { ...own?.work.scoes };
      for (const [id, change] of Object.entries(work.scoes)) {
        const earlier = scoes[Number(id)];
        scoes[Number(id)] = earlier
          ? {
              ...earlier,
              whole: { ...earlier.whole, ...change.whole },
              tracks: { ...earlier.tracks, ...change.tracks },
            }
          : change;
      }
      const item = await this.keep(
        { ...work, scoes, device: await this.getDevice() },
        {
          // Contents save much, and often: a new piece each time would fill the device.
          localId: own?.localId,
          // The site knows by `revision` what results go on from, and needs none of the earlier ones for that.
          base: own?.isTaken ? { work: { ...own.work, scoes: {} } } : undefined,
        },
        siteId,
      );
      // Nobody waits for the site. The user is told of a refusal.
      await this.queue.sendItem(item, 0).catch(() => undefined);
    });
    this.adding = added.catch(() => undefined);

    return added;
  }

  /** Sends what waits now, also while the player holds the package. The user is told of what the site refuses. */
  async sendNow(scormId: number, siteId: string): Promise<void> {
    await this.queue.send(siteId, this.component, scormId);
    await this.queue.tellCurrentUser(siteId);
  }

  /**
   * Gives the site a moment to take what waits, so that its answers hold everything.
   *
   * @returns Whether it has all of it. Otherwise there is no need to wait for its answers.
   */
  async settle(scormId: number, siteId: string): Promise<boolean> {
    const hasWork = async (): Promise<boolean> => (await this.getItems(scormId, siteId)).some(isWaiting);
    if (!(await hasWork())) {
      return true;
    }
    if (!(await this.sites.getSite(siteId)).isSilent) {
      await Promise.race([
        this.sendNow(scormId, siteId).catch(() => undefined),
        new Promise((resolve) => setTimeout(resolve, PATIENCE)),
      ]);
    }

    return !(await hasWork());
  }

  /** The name under which the site tells this device from others. */
  async getDevice(): Promise<string> {
    let device = await this.config.get('scorm_device', '');
    if (!device) {
      device = crypto.randomUUID();
      await this.config.set('scorm_device', device);
    }

    return device;
  }
}
