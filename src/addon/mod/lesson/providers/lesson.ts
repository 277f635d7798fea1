import { Injectable, inject } from '@angular/core';

import type { CoreSiteWSPreSets } from '@classes/site';
import { CoreCoursePreflightProvider } from '@core/course/providers/preflight';
import type { CoreCourseActivityUnderWay } from '@core/course/providers/under-way';
import { CoreSitesProvider } from '@providers/sites';

import { findOpen } from '../classes/access';
import { AddonModLessonContents, LESSON_EOL } from '../classes/retake';
import type {
  AddonModLessonAccess,
  AddonModLessonDownload,
  AddonModLessonMenuPage,
  AddonModLessonReportRecord,
  AddonModLessonRetakeRecord,
  AddonModLessonReviewPage,
  AddonModLessonUserRetake,
} from '../server';

/** How long a learner waits for the site, in milliseconds. */
export const PATIENCE = 2000;
/** The same when an attempt is to end: more time may have been given, and there is nothing else to do meanwhile. */
const PATIENCE_AT_END = 10000;

/** What the site knows of lessons. */
@Injectable({ providedIn: 'root' })
export class AddonModLessonProvider {
  static readonly COMPONENT = 'AddonModLesson';
  /** Stands for the end of the lesson where a page is named. */
  static readonly LESSON_EOL = LESSON_EOL;

  private readonly preflight = inject(CoreCoursePreflightProvider);
  private readonly sites = inject(CoreSitesProvider);

  async getAccess(lessonId: number, siteId?: string, preSets: CoreSiteWSPreSets = {}): Promise<AddonModLessonAccess> {
    const site = await this.sites.getSite(siteId);

    return site.read(
      'mod_lesson_get_lesson',
      { lessonid: lessonId },
      {
        unstored: await this.getPassword(lessonId, site.getId()),
        ...preSets,
      },
    );
  }

  /**
   * What the site says now, when the time of an attempt is up: a teacher may have given more. Nothing when it doesn't answer.
   */
  async getAccessAtEnd(lessonId: number, siteId: string): Promise<AddonModLessonAccess | undefined> {
    const preSets = { getFromCache: false, emergencyCache: false, timeout: PATIENCE_AT_END };

    return this.getAccess(lessonId, siteId, preSets).catch(() => undefined);
  }

  /** @returns Whether the password is the right one. It is remembered then. */
  async enter(lessonId: number, password: string, siteId = this.sites.getCurrentSiteId()): Promise<boolean> {
    const site = await this.sites.getSite(siteId);
    const { askpassword } = await site.read(
      'mod_lesson_get_lesson',
      { lessonid: lessonId },
      { getFromCache: false, emergencyCache: false, unstored: { password } },
    );
    if (!askpassword) {
      await this.preflight.set(AddonModLessonProvider.COMPONENT, lessonId, { password }, siteId);
    }

    return !askpassword;
  }

  getPassword(lessonId: number, siteId?: string): Promise<{ password?: string }> {
    return this.preflight.get(AddonModLessonProvider.COMPONENT, lessonId, siteId);
  }

  /** Stores all that is needed to take the lesson without a connection. */
  async download(lessonId: number, siteId: string, preSets: CoreSiteWSPreSets): Promise<AddonModLessonDownload> {
    const site = await this.sites.getSite(siteId);
    const params = { lessonid: lessonId };
    const unstored = await this.getPassword(lessonId, siteId);
    const download = await site.read('mod_lesson_download', params, { ...preSets, unstored });
    const { access, retake } = download;
    await site.storeInWsCache('mod_lesson_get_lesson', params, access);
    if (retake) {
      await site.storeInWsCache('mod_lesson_get_retake', { ...params, retakeid: retake.retake.id }, retake);
    }

    return download;
  }

  /** The pages as they were downloaded; nothing when they were not. */
  async getContents(
    { lesson }: AddonModLessonAccess,
    version: number,
    siteId?: string,
  ): Promise<AddonModLessonContents | undefined> {
    const found = (await this.getDownloaded(lesson.id, siteId)).find((candidate) => candidate.version === version);

    return found && new AddonModLessonContents(lesson, found.pages);
  }

  /**
   * The version that can be taken without a connection; nothing when the lesson is not on the device.
   *
   * @param wanted Of an attempt that has begun; otherwise the newest that is there.
   */
  async findVersion(lessonId: number, wanted?: number, siteId?: string): Promise<number | undefined> {
    const versions = (await this.getDownloaded(lessonId, siteId)).map(({ version }) => version);

    return wanted ? versions.find((version) => version === wanted) : versions.sort((a, b) => a - b).at(-1);
  }

  private async getDownloaded(lessonId: number, siteId?: string): Promise<AddonModLessonDownload['contents']> {
    const site = await this.sites.getSite(siteId);

    return (await site.getStoredAnswer('mod_lesson_download', { lessonid: lessonId }))?.contents ?? [];
  }

  /** Gets the pages where they are not on the device, so that it can judge an answer that doesn't get through. */
  async fetchPages(lessonId: number, siteId: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    const unstored = await this.getPassword(lessonId, siteId);
    await site
      .read('mod_lesson_download', { lessonid: lessonId }, { lastKnown: true, timeout: PATIENCE, unstored })
      .catch(() => undefined);
  }

  /** @param retakeId The menu of the version in which this attempt is taken. */
  async getMenu(
    lessonId: number,
    retakeId?: string,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<AddonModLessonMenuPage[]> {
    const site = await this.sites.getSite(siteId);
    const { pages } = await site.read('mod_lesson_get_menu', { lessonid: lessonId, retakeid: retakeId }, preSets);

    return pages;
  }

  async getRetake(
    lessonId: number,
    retakeId: string,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<AddonModLessonRetakeRecord> {
    const site = await this.sites.getSite(siteId);

    return site.read('mod_lesson_get_retake', { lessonid: lessonId, retakeid: retakeId }, preSets);
  }

  async getReviewPage(
    lessonId: number,
    retakeId: string,
    pageId: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<AddonModLessonReviewPage> {
    const site = await this.sites.getSite(siteId);

    return site.read('mod_lesson_get_review_page', { lessonid: lessonId, retakeid: retakeId, pageid: pageId }, preSets);
  }

  /** Nothing when nobody of the group has taken the lesson. */
  async getReport(
    lessonId: number,
    groupId: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<AddonModLessonReportRecord | null | undefined> {
    const site = await this.sites.getSite(siteId);

    return (await site.read('mod_lesson_get_report', { lessonid: lessonId, groupid: groupId }, preSets)).overview;
  }

  async getUserRetakes(lessonId: number, userId: number, siteId?: string, preSets: CoreSiteWSPreSets = {}) {
    const site = await this.sites.getSite(siteId);

    return site.read('mod_lesson_get_user_retakes', { lessonid: lessonId, userid: userId }, preSets);
  }

  async getUserRetake(
    lessonId: number,
    userId: number,
    retake: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<AddonModLessonUserRetake> {
    const site = await this.sites.getSite(siteId);

    return site.read('mod_lesson_get_user_retake', { lessonid: lessonId, userid: userId, retake }, preSets);
  }

  async invalidateLesson(lessonId: number, siteId?: string): Promise<void> {
    await (await this.sites.getSite(siteId)).invalidate('mod_lesson_get_lesson', { lessonid: lessonId });
  }

  async invalidateReport(lessonId: number, siteId?: string): Promise<void> {
    await (await this.sites.getSite(siteId)).invalidate('mod_lesson_get_report', { lessonid: lessonId });
  }

  async invalidateUser(lessonId: number, userId: number, siteId?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    const params = { lessonid: lessonId, userid: userId };
    await Promise.all([
      site.invalidate('mod_lesson_get_user_retakes', params),
      site.invalidate('mod_lesson_get_user_retake', params),
    ]);
  }

  /** Lessons that are being taken from what is stored on the device. */
  async getUnderWay(siteId: string): Promise<CoreCourseActivityUnderWay[]> {
    const site = await this.sites.getSite(siteId);
    const downloads = await site.getStoredAnswers('mod_lesson_download');
    const downloaded = new Set(downloads.map(({ access }) => access.lesson.id));

    return (await site.getStoredAnswers('mod_lesson_get_lesson'))
      .filter(({ lesson, retakes }) => downloaded.has(lesson.id) && findOpen(retakes, site.now() / 1000))
      .map(({ lesson: { coursemodule, name } }) => ({ cmid: coursemodule, name }));
  }
}
