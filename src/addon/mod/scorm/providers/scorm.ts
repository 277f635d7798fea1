import { Injectable, inject } from '@angular/core';

import { CoreError } from '@classes/errors';
import type { CoreSiteWSPreSets } from '@classes/site';
import { CoreCourseProvider } from '@core/course/providers/course';
import { CoreEventsProvider } from '@providers/events';
import { CoreFileProvider } from '@providers/file';
import type { CoreOfflineItem } from '@providers/offline/item';
import { type CorePackageResultsTaker } from '@providers/packages/packages';
import { CorePackageStore, type CoreStoredPackage, placeInPackage } from '@providers/packages/store';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';

import { findAttempt, withSaved } from '../classes/attempts';
import * as constants from '../classes/constants';
import { outweighs } from '../classes/contents';
import type { AddonModScormResult } from '../scorm.package';
import type {
  AddonModScormAttemptRecord,
  AddonModScormAttemptsRecord,
  AddonModScormPackageRecord,
  AddonModScormRecord,
  AddonModScormSco,
  AddonModScormScoState,
} from '../server';
import { AddonModScormOfflineProvider, type AddonModScormWork } from './offline';
import { AddonModScormRunsProvider } from './runs';

/** An attempt with everything that the device knows of it. */
export interface AddonModScormAttempt extends AddonModScormAttemptRecord {
  scoes: Record<number, AddonModScormScoState>;
  /** The site has it. */
  isKnown?: boolean;
  /** The site keeps to itself what it holds: nobody goes on with it. */
  isClosed?: boolean;
  /** Some of it is not on the site yet. */
  isOffline?: boolean;
  /** The site doesn't take it, perhaps because it is one too many. */
  isRefused?: boolean;
}

export interface AddonModScormAttempts extends AddonModScormAttemptsRecord {
  attempts: AddonModScormAttempt[];
}

/** What is being played, and so what results belong to. Contents have no say in it. */
export interface AddonModScormPlay {
  scormid: number;
  cmid: number;
  name: string;
  /** `key` of the attempt. */
  attempt: string;
  number: number;
  /** Names this run of the player. */
  run: string;
  scoid: number;
  /** Of the entry, when it was opened. */
  revision: number;
  /** What the entry held then. */
  begunWith: Record<string, string>;
  /** Nothing of it is stored. */
  isReview: boolean;
}

/** Reads packages and attempts, and takes what contents report. */
@Injectable({ providedIn: 'root' })
export class AddonModScormProvider implements CorePackageResultsTaker {
  static readonly COMPONENT = 'AddonModScorm';
  static readonly MODENORMAL = constants.MODENORMAL;
  static readonly MODEBROWSE = constants.MODEBROWSE;
  static readonly MODEREVIEW = constants.MODEREVIEW;
  static readonly UPDATE_TOC_EVENT = constants.UPDATE_TOC_EVENT;
  static readonly LAUNCH_NEXT_SCO_EVENT = constants.LAUNCH_NEXT_SCO_EVENT;
  static readonly LAUNCH_PREV_SCO_EVENT = constants.LAUNCH_PREV_SCO_EVENT;

  private readonly course = inject(CoreCourseProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly file = inject(CoreFileProvider);
  private readonly offline = inject(AddonModScormOfflineProvider);
  private readonly packages = inject(CorePackageStore);
  private readonly runs = inject(AddonModScormRunsProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly translate = inject(CoreTranslateProvider);

  async getScorm(cmid: number, siteId?: string, preSets?: CoreSiteWSPreSets): Promise<AddonModScormPackageRecord> {
    return (await this.sites.getSite(siteId)).read('mod_scorm_get_scorm', { cmid }, preSets);
  }

  /** All attempts by their numbers, with what waits on the device. The last ones may be there alone. */
  async getAttempts(
    scormid: number,
    siteId = this.sites.getCurrentSiteId(),
    preSets?: CoreSiteWSPreSets,
  ): Promise<AddonModScormAttempts> {
    // What is sent in between must stand in one of the two.
    const items = await this.offline.getItems(scormid, siteId);

    return this.joinAttempts(await this.readAttempts(scormid, siteId, preSets), items);
  }

  /** Those that the site knows. */
  async readAttempts(
    scormid: number,
    siteId: string,
    preSets?: CoreSiteWSPreSets,
  ): Promise<AddonModScormAttemptsRecord> {
    return (await this.sites.getSite(siteId)).read('mod_scorm_get_attempts', { scormid }, preSets);
  }

  /** The same with the learner's own work. */
  joinAttempts(
    answer: AddonModScormAttemptsRecord,
    items: CoreOfflineItem<AddonModScormWork>[],
  ): AddonModScormAttempts {
    const { attempts: known, grade } = items
      .filter(({ isTaken }) => isTaken)
      .reduce((all, item) => withSaved(all, item.answer), answer);
    const attempts: AddonModScormAttempt[] = known.map((attempt) => ({
      ...attempt,
      scoes: { ...attempt.scoes },
      isKnown: true,
      isClosed: !attempt.scoes,
    }));

    for (const { work, isRefused } of items.filter(({ isTaken }) => !isTaken)) {
      let attempt = findAttempt(attempts, work.attempt, work.device);
      if (attempt && isRefused && !attempt.isRefused) {
        // The attempt is what the site has.
        continue;
      }
      if (!attempt) {
        attempt = { key: work.attempt, number: (attempts.at(-1)?.number ?? 0) + 1, grade: -1, scoes: {}, isRefused };
        attempts.push(attempt);
      }
      attempt.isOffline = true;
      for (const [id, { revision, before, tracks }] of Object.entries(work.scoes)) {
        const state = attempt.scoes[Number(id)];
        attempt.scoes[Number(id)] = {
          revision: state?.revision ?? revision,
          tracks: { ...(state?.tracks ?? before), ...tracks },
        };
      }
    }

    return { attempts, grade };
  }

  /** An attempt as the device knows it. Nothing for one that has not begun. */
  async getAttempt(scormid: number, key: string, siteId?: string): Promise<AddonModScormAttempt | undefined> {
    const { attempts } = await this.getAttempts(scormid, siteId, { lastKnown: true });

    return findAttempt(attempts, key, await this.offline.getDevice());
  }

  async invalidateAllScormData(cmid: number, scormid: number | undefined, siteId?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    await Promise.all([
      site.invalidate('mod_scorm_get_scorm', { cmid }),
      scormid && site.invalidate('mod_scorm_get_attempts', { scormid }),
      this.course.invalidateModule(cmid, site.getId()),
    ]);
  }

  /**
   * The page of an entry: from the version on the device, or on the web. Rejects when the package lacks it.
   *
   * @param played The version whose entries are being played. There may be a newer one by now.
   */
  async getScoSrc(
    { coursemodule: moduleId }: AddonModScormRecord,
    { launch }: AddonModScormSco,
    siteId = this.sites.getCurrentSiteId(),
    played?: CoreStoredPackage,
  ): Promise<{ src: string; stored?: CoreStoredPackage }> {
    if (/^https?:\/\//i.test(launch)) {
      return { src: launch, stored: played };
    }
    const owner = { siteId, component: AddonModScormProvider.COMPONENT, moduleId };
    const stored = played ?? (await this.packages.find(owner));
    if (!stored) {
      // It may be whole, and only not to be shown at this moment.
      throw new CoreError(this.translate.instant('addon.mod_scorm.errorgetscorm'));
    }
    const [path] = launch.split(/[?#]/);
    const place = placeInPackage(path);
    if (!(await this.file.getFile(`${stored.folder}/${place}`).catch(() => undefined))) {
      throw new CoreError(this.translate.instant('addon.mod_scorm.errormissingpage'));
    }

    return { src: stored.getAddress(place) + launch.slice(path.length), stored };
  }

  /** Reports that an entry was opened. */
  async logLaunchSco(scormid: number, scoid: number, siteId?: string): Promise<void> {
    await (await this.sites.getSite(siteId)).call('mod_scorm_launch_sco', { scormid, scoid });
  }

  /**
   * Keeps results on the device, and sends them. What is there already isn't sent again. If another run has begun with the
   * entry meanwhile, the better result of the two stays, and stays whole.
   */
  async saveTracks(
    play: AddonModScormPlay,
    tracks: Record<string, string>,
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<void> {
    if (play.isReview) {
      return;
    }
    const { scormid, cmid, name, attempt, number, run, scoid, revision, begunWith } = play;
    const known = await this.getAttempt(scormid, attempt, siteId).catch(() => undefined);
    const before = known?.scoes[scoid]?.tracks ?? {};
    const whole = { ...begunWith, ...tracks };
    let current = tracks;
    if (await this.runs.isOver(play, siteId)) {
      if (!outweighs(whole, before)) {
        return;
      }
      current = { ...Object.fromEntries(Object.keys(before).map((element) => [element, ''])), ...whole };
      await this.runs.begin(play, siteId);
    }
    const changes = Object.entries(current).filter(([element, value]) => value !== (before[element] ?? ''));
    if (changes.length) {
      const scoes = { [scoid]: { revision, before, whole, tracks: Object.fromEntries(changes) } };
      await this.offline.add({ scormid, cmid, name, attempt, number, run, scoes }, siteId);
    }
  }

  async take(result: AddonModScormResult, play: AddonModScormPlay, siteId: string): Promise<void> {
    const data = { scormId: play.scormid, scoId: play.scoid, attempt: play.number };
    if ('event' in result) {
      const event = result.event === 'next' ? constants.LAUNCH_NEXT_SCO_EVENT : constants.LAUNCH_PREV_SCO_EVENT;
      this.events.trigger(event, data, siteId);
    } else {
      // Contents can say anything here.
      const tracks = Object.entries(result.tracks ?? {}).filter(([element]) => /^cmi\.[\w.]{1,200}$/.test(element));
      await this.saveTracks(play, Object.fromEntries(tracks.map(([name, value]) => [name, String(value)])), siteId);
      this.events.trigger(constants.UPDATE_TOC_EVENT, data, siteId);
    }
  }
}
