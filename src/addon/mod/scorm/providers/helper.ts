import { Injectable, inject } from '@angular/core';

import type { CoreSiteWSPreSets } from '@classes/site';
import { CorePackageStore, type CoreStoredPackage } from '@providers/packages/store';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

import { type AddonModScormScoRecord, gradeOf, isComplete, statusOf } from '../classes/contents';
import type { AddonModScormScoData } from '../classes/data-model-12';
import type { AddonModScormPackageRecord, AddonModScormSco } from '../server';
import { AddonModScormOfflineProvider } from './offline';
import { type AddonModScormAttempt, type AddonModScormAttempts, AddonModScormProvider } from './scorm';

/** A package as it is for this user. */
export interface AddonModScormDescription extends AddonModScormPackageRecord {
  attempts: AddonModScormAttempt[];
  /** The last one that counts, whose data is shown. */
  current?: AddonModScormAttempt;
  /** Number of the current one, if the last is another. */
  attemptToContinue?: number;
}

/** What the learner has chosen. */
export interface AddonModScormChoice {
  mode: string;
  newAttempt?: boolean;
}

/** What is going to be played. */
export interface AddonModScormOpening extends AddonModScormDescription {
  /** The version on the device. */
  stored?: CoreStoredPackage;
  attempt: AddonModScormAttempt;
  isNew: boolean;
  /** Nothing is stored: the attempt is over, or the user is no learner here. */
  isReview: boolean;
  mode: string;
}

/** What is stored stands in for a site that takes longer, in milliseconds. */
const PATIENCE = 3000;
const GRADE_METHODS = ['highestattempt', 'averageattempt', 'firstattempt', 'lastattempt'];

@Injectable({ providedIn: 'root' })
export class AddonModScormHelperProvider {
  private readonly offline = inject(AddonModScormOfflineProvider);
  private readonly packages = inject(CorePackageStore);
  private readonly scorms = inject(AddonModScormProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly timeUtils = inject(CoreTimeUtilsProvider);
  private readonly translate = inject(CoreTranslateProvider);

  async getDescription(
    cmid: number,
    siteId = this.sites.getCurrentSiteId(),
    preSets?: CoreSiteWSPreSets,
  ): Promise<AddonModScormDescription> {
    const content = await this.scorms.getScorm(cmid, siteId, preSets);

    return this.describe(content, await this.scorms.getAttempts(content.scorm.id, siteId, preSets), siteId);
  }

  /** Finds out what is played. Another device may have gone on with the attempt, so the site is asked. */
  async getOpening(
    cmid: number,
    { mode, newAttempt }: AddonModScormChoice,
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<AddonModScormOpening> {
    const { scorm } = await this.scorms.getScorm(cmid, siteId, { lastKnown: true });
    const canAsk = await this.offline.settle(scorm.id, siteId);
    const preSets = canAsk ? { getFromCache: false, timeout: PATIENCE } : { lastKnown: true };
    const [content, known, stored] = await Promise.all([
      this.scorms.getScorm(cmid, siteId, { timeout: PATIENCE }),
      this.scorms.getAttempts(scorm.id, siteId, preSets),
      this.packages.find({ siteId, component: AddonModScormProvider.COMPONENT, moduleId: cmid }),
    ]);
    // What is on the device is played, also when the site has a newer version with other pages.
    const description = await this.describe({ ...content, ...stored?.about }, known, siteId);
    const { attempts, current, access } = description;
    const { incomplete, attemptsLeft, forcenewattempt, numAttempts } = description.scorm;
    // Whoever only looks around must neither change an attempt nor use one up.
    const isPreview = !access.cansavetrack || mode === AddonModScormProvider.MODEBROWSE;
    const isNew = !current || (!isPreview && !incomplete && attemptsLeft! > 0 && !!(newAttempt || forcenewattempt));
    const isOver = !isNew && !incomplete;

    return {
      ...description,
      stored,
      isNew,
      isReview: isOver || isPreview,
      mode: isOver ? AddonModScormProvider.MODEREVIEW : isPreview ? AddonModScormProvider.MODEBROWSE : mode,
      attempt: isNew
        ? { key: crypto.randomUUID(), number: (attempts.at(-1)?.number ?? numAttempts!) + 1, grade: -1, scoes: {} }
        : current,
    };
  }

  /** What the content of an entry finds when it begins. */
  async getScoData(
    sco: AddonModScormSco,
    { scoes }: AddonModScormAttempt,
    mode: string,
    siteId?: string,
  ): Promise<AddonModScormScoData> {
    const { userid, fullname, firstname, lastname } = (await this.sites.getSite(siteId)).getInfo()!;
    const userdata = scoes[sco.id]?.tracks ?? {};
    const goesOn = userdata['cmi.core.exit'] === 'suspend' || /^(incomplete|browsed|)$/.test(statusOf(sco, scoes));

    return {
      userdata,
      defaultdata: {
        'cmi.core.student_id': String(userid),
        'cmi.core.student_name': lastname ? `${lastname}, ${firstname ?? ''}` : fullname,
        'cmi.core.credit': mode === AddonModScormProvider.MODENORMAL ? 'credit' : 'no-credit',
        'cmi.core.entry': !userdata['cmi.core.lesson_status'] ? 'ab-initio' : goesOn ? 'resume' : '',
        'cmi.launch_data': sco.datafromlms ?? '',
        'cmi.student_data.mastery_score': sco.masteryscore ?? '',
        'cmi.student_data.max_time_allowed': sco.maxtimeallowed ?? '',
        'cmi.student_data.time_limit_action': sco.timelimitaction ?? '',
      },
    };
  }

  /** Where the learner goes on: at an entry that is begun, or at the next one. */
  getFirstSco(toc: AddonModScormScoRecord[], isReview: boolean): AddonModScormScoRecord | undefined {
    const playable = toc.filter(canPlay);
    const find = (...states: string[]): AddonModScormScoRecord | undefined =>
      isReview ? undefined : playable.find(({ image }) => states.includes(image.status));

    return find('incomplete') ?? find('notattempted', 'browsed') ?? playable[0];
  }

  getPreviousScoFromToc(toc: AddonModScormScoRecord[], scoId: number): AddonModScormScoRecord | undefined {
    return toc.slice(0, placeOf(toc, scoId)).findLast(canPlay);
  }

  getNextScoFromToc(toc: AddonModScormScoRecord[], scoId: number): AddonModScormScoRecord | undefined {
    return toc.slice(placeOf(toc, scoId) + 1).find(canPlay);
  }

  /** The site isn't asked. */
  async describe(
    content: AddonModScormPackageRecord,
    { attempts, grade }: AddonModScormAttempts,
    siteId: string,
  ): Promise<AddonModScormDescription> {
    const now = this.timeUtils.timestamp(await this.sites.getSite(siteId));
    const { scorm, scoes } = content;
    const { maxattempt, grademethod, whatgrade, timeopen, timeclose } = scorm;
    // Fewer may be allowed by now than the learner has used.
    const current = attempts.findLast(
      ({ number, isRefused, isKnown }) => !isRefused && (isKnown || !maxattempt || number <= maxattempt),
    );
    // Whoever only looks around finds every door open.
    const isLearner = content.access.cansavetrack;
    const entries = attempts.map((attempt) => ({
      isOffline: attempt.isOffline,
      number: attempt.number,
      grade: attempt.isOffline ? gradeOf(scoes, attempt.scoes, grademethod) : attempt.grade,
    }));
    const date = (time: number): string => this.timeUtils.formatDate(time * 1000);

    return {
      ...content,
      scoes: isLearner ? scoes : scoes.map((sco) => ({ ...sco, prerequisites: '' })),
      attempts,
      current,
      attemptToContinue: current === attempts.at(-1) ? undefined : current?.number,
      scorm: {
        ...scorm,
        numAttempts: attempts.length,
        attemptsLeft: maxattempt ? maxattempt - attempts.length : Infinity,
        incomplete: !!current && !current.isClosed && !isComplete(scoes, current.scoes),
        onlineAttempts: entries.filter(({ isOffline }) => !isOffline),
        offlineAttempts: entries.filter(({ isOffline }) => isOffline),
        grade,
        gradeMethodReadable: this.translate.instant(`addon.mod_scorm.${GRADE_METHODS[whatgrade] ?? GRADE_METHODS[0]}`),
        warningMessage: !isLearner
          ? ''
          : timeopen > now
            ? this.translate.instant('addon.mod_scorm.notopenyet', { $a: date(timeopen) })
            : timeclose && timeclose <= now
              ? this.translate.instant('addon.mod_scorm.closed', { $a: date(timeclose) })
              : '',
      },
    };
  }
}

export function canPlay({ isvisible, prereq, launch }: AddonModScormScoRecord): boolean {
  return isvisible && prereq && !!launch;
}

function placeOf(toc: AddonModScormScoRecord[], scoId: number): number {
  return toc.findIndex(({ id }) => id === scoId);
}
