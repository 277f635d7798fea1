import { Injectable, inject } from '@angular/core';

import { CoreError, CoreNetworkError } from '@classes/errors';
import type { CoreSiteWSPreSets } from '@classes/site';
import { CoreConstants } from '@core/constants';
import { CoreCourseProvider } from '@core/course/providers/course';
import { CoreCourseHelperProvider } from '@core/course/providers/helper';
import { CoreCoursesProvider } from '@providers/courses';
import { CoreFilterProvider } from '@providers/filter/filter';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { toPlainText } from '@providers/utils/html';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

import type { CoreCourseRecord } from '../server';

/** A part of the user's courses. Only "allincludinghidden" and "hidden" hold those taken out of the lists. */
export type CoreCoursesGroup = 'allincludinghidden' | 'all' | 'inprogress' | 'future' | 'past' | 'favourite' | 'hidden';

export type CoreCoursesSort = 'fullname' | 'lastaccess';

/** How a control that downloads several courses looks. */
export interface CoreCoursesPrefetchData {
  /** "spinner" while the download runs. */
  icon: string;
  /** How far it has come, as in "2 / 5". */
  badge: string;
}

export function newPrefetchData(): CoreCoursesPrefetchData {
  return { icon: 'cloud-download', badge: '' };
}

/** What screens do with the user's list of courses. */
@Injectable({ providedIn: 'root' })
export class CoreCoursesHelperProvider {
  private readonly course = inject(CoreCourseProvider);
  private readonly time = inject(CoreTimeUtilsProvider);
  private readonly courseHelper = inject(CoreCourseHelperProvider);
  private readonly courses = inject(CoreCoursesProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly filters = inject(CoreFilterProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly translate = inject(CoreTranslateProvider);

  /** The user's courses of one group, in order. */
  async getUserCourses(
    group: CoreCoursesGroup = 'all',
    sort: CoreCoursesSort = 'fullname',
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<CoreCourseRecord[]> {
    const site = await this.sites.getSite(siteId);
    const courses = await this.courses.getUserCourses(site.getId(), preSets);

    return this.sortCourses(this.filterByGroup(courses, group, site), sort);
  }

  /**
   * Downloads courses one after another, so that the first of them can soon be used. When some can't be downloaded, the
   * user is told and the others are kept. Those whose turn has not come when the connection, the session or the
   * application ends are downloaded later.
   *
   * @param state Of the control that the user has tapped, which follows the download.
   */
  async prefetchCourses(
    courses: CoreCourseRecord[],
    state: CoreCoursesPrefetchData,
    siteId = this.sites.getCurrentSiteId(),
  ): Promise<void> {
    if (state.icon === 'spinner') {
      return;
    }
    const { icon } = state;
    state.icon = 'spinner';
    const waiting = new Set<number>();

    try {
      await this.domUtils.showConfirm(
        this.translate.instant('core.courses.confirmdownloadcourses', { $a: courses.length }),
        undefined,
        this.translate.instant('core.download'),
      );
      let isDownloading = false;
      for (const { id } of courses) {
        const status = await this.course.getCourseStatus(id, siteId);
        if (status === CoreConstants.DOWNLOADING) {
          isDownloading = true;
        } else if (status !== CoreConstants.DOWNLOADED) {
          waiting.add(id);
          await this.course.setCourseStatus(id, CoreConstants.DOWNLOADING, siteId);
        }
      }
      const errors: unknown[] = [];
      for (const [index, course] of courses.entries()) {
        // A download belongs to the session that it was asked for in.
        if (siteId !== this.sites.getCurrentSiteId()) {
          return;
        }
        state.badge = `${index} / ${courses.length}`;
        if (waiting.has(course.id)) {
          try {
            await this.courseHelper.confirmAndPrefetchCourse(course, undefined, false, siteId);
          } catch (error) {
            if (error instanceof CoreNetworkError) {
              throw this.incompleteDownload(
                errors.length + waiting.size,
                this.translate.instant('core.course.downloadgoeson'),
              );
            }
            if (siteId !== this.sites.getCurrentSiteId()) {
              return;
            }
            errors.push(error);
            await this.course.setCoursePreviousStatus(course.id, siteId);
          }
          waiting.delete(course.id);
        }
      }
      if (errors.length) {
        throw this.incompleteDownload(errors.length, this.domUtils.getErrorMessage(errors[0]));
      }
      // What another control has begun may not be here yet.
      state.icon = isDownloading ? icon : 'cloud-done';
    } catch (error) {
      state.icon = icon;
      this.domUtils.showErrorModalDefault(error, 'core.courses.errordownload', true);
    } finally {
      state.badge = '';
      for (const id of waiting) {
        // The account may be gone.
        await this.course.interruptDownload(id, siteId).catch(() => undefined);
      }
    }
  }

  /**
   * Takes what the user has changed about a course into a list with a record of its own for it. False when the list
   * lacks the course.
   */
  takeOver(changed: CoreCourseRecord, courses: CoreCourseRecord[]): boolean {
    const own = courses.find(({ id }) => id === changed.id);
    if (own) {
      own.completed = changed.completed ?? own.completed;
      own.hidden = changed.hidden ?? own.hidden;
      own.isfavourite = changed.isfavourite ?? own.isfavourite;
      own.lastaccess = changed.lastaccess ?? own.lastaccess;
      own.progress = changed.progress ?? own.progress;
    }

    return !!own;
  }

  filterByGroup(
    courses: CoreCourseRecord[],
    group: CoreCoursesGroup,
    site = this.sites.getCurrentSite(),
  ): CoreCourseRecord[] {
    const now = this.time.timestamp(site);

    return courses.filter((course) => {
      const ended = !!course.completed || (!!course.enddate && course.enddate < now);
      const begun = !course.startdate || course.startdate <= now;

      switch (group) {
        case 'allincludinghidden':
          return true;
        case 'hidden':
          return !!course.hidden;
        case 'favourite':
          return !course.hidden && !!course.isfavourite;
        case 'past':
          return !course.hidden && ended;
        case 'future':
          return !course.hidden && !ended && !begun;
        case 'inprogress':
          return !course.hidden && !ended && begun;
        default:
          return !course.hidden;
      }
    });
  }

  /** A new list: by name, or the latest visited first. */
  sortCourses(courses: CoreCourseRecord[], sort: CoreCoursesSort): CoreCourseRecord[] {
    const names = new Map(courses.map((course) => [course, this.filters.plain(course.displayname || course.fullname)]));
    const { compare } = new Intl.Collator(this.translate.language, { numeric: true, sensitivity: 'base' });
    const byName = (a: CoreCourseRecord, b: CoreCourseRecord): number => compare(names.get(a)!, names.get(b)!);

    return [...courses].sort((a, b) =>
      sort === 'lastaccess' ? (b.lastaccess ?? 0) - (a.lastaccess ?? 0) || byName(a, b) : byName(a, b),
    );
  }

  /** The courses whose names hold every word of the text, whatever its case and accents. */
  filterByText(courses: CoreCourseRecord[], text: string): CoreCourseRecord[] {
    const words = comparable(text).split(/\s+/).filter(Boolean);

    return words.length
      ? courses.filter((course) => {
          const names = comparable(`${course.displayname ?? ''} ${course.fullname ?? ''} ${course.shortname ?? ''}`);

          return words.every((word) => names.includes(word));
        })
      : courses;
  }

  /** Of the colour that stands for a course without a picture, the same everywhere. */
  getHue({ id }: CoreCourseRecord): number {
    return HUES[id % HUES.length];
  }

  private incompleteDownload(missing: number, reason?: string): CoreError {
    const text = this.translate.instant('core.courses.errordownloadcourses', { $a: missing });

    return new CoreError(reason ? `${text}\n\n${reason}` : text);
  }
}

const HUES = [262, 24, 172, 214, 330, 140, 196];

/** In all its languages. */
function comparable(text: string): string {
  return toPlainText(text).normalize('NFD').replace(/\p{M}/gu, '').toLowerCase();
}
