import { Injectable, inject } from '@angular/core';

import { CoreError, CoreNetworkError, CoreWSError } from '@classes/errors';
import type { CoreEvent, CoreSiteEvent } from '@classes/events';
import type { ServerFunctionName, ServerParams } from '@classes/server';
import type { CoreSite, CoreSiteWSPreSets } from '@classes/site';
import { CoreEventsProvider } from './events';
import { CoreSitesProvider } from './sites';

import type {
  CoreCourseCategoryRecord,
  CoreCourseEnrolmentMethodRecord,
  CoreCourseGuestInfoRecord,
  CoreCourseRecord,
  CoreCourseUserOptions,
  CoreCourseUserOptionsRecord,
} from '@core/courses/server';

/** The site refused an enrolment. */
export class CoreCoursesEnrolError extends CoreError {
  constructor(
    readonly code: string,
    message: string,
  ) {
    super(message);
  }
}

export interface CoreCoursesSearchResult {
  courses: CoreCourseRecord[];
  /** Number of matches over all pages. */
  total: number;
}

/** Gives the site's courses and categories, and what the user may do with them. */
@Injectable({ providedIn: 'root' })
export class CoreCoursesProvider {
  static readonly SEARCH_PER_PAGE = 20;
  static readonly ENROL_INVALID_KEY = 'enrolinvalidkey';
  /** Something about one of the user's courses is new. */
  static readonly EVENT_MY_COURSES_UPDATED = 'courses_my_courses_updated' as CoreSiteEvent<{
    course: CoreCourseRecord;
  }>;
  /** The user's list has gained or lost courses; `added` are those gained. */
  static readonly EVENT_MY_COURSES_CHANGED = CoreEventsProvider.MY_COURSES_CHANGED;
  /** The dashboard's download options were switched. */
  static readonly EVENT_DASHBOARD_DOWNLOAD_ENABLED_CHANGED = 'courses_dashboard_download_enabled_changed' as CoreEvent<{
    enabled: boolean;
  }>;

  private readonly events = inject(CoreEventsProvider);
  private readonly sites = inject(CoreSitesProvider);
  /** Ids of the courses that each site last gave, to notice when the list changes. */
  private readonly knownCourses = new Map<string, Set<number>>();

  isSearchCoursesDisabledInSite(site = this.sites.getCurrentSite()): boolean {
    return isDisabled('CoreCourses_search', site);
  }

  isDownloadCourseDisabledInSite(site = this.sites.getCurrentSite()): boolean {
    return isDisabled('CoreCourses_downloadCourse', site) || !site?.canDownloadFiles();
  }

  isDownloadCoursesDisabledInSite(site = this.sites.getCurrentSite()): boolean {
    return isDisabled('CoreCourses_downloadCourses', site) || !site?.canDownloadFiles();
  }

  isMyCoursesDisabledInSite(site = this.sites.getCurrentSite()): boolean {
    return isDisabled('CoreCourses_myCourses', site);
  }

  /** The user's courses, as the site orders them. */
  async getUserCourses(siteId?: string, preSets: CoreSiteWSPreSets = {}): Promise<CoreCourseRecord[]> {
    const site = await this.sites.getSite(siteId);
    const { courses } = await site.read('core_courses_get_user_courses', {}, preSets);
    await this.noticeChanges(site, courses);

    return courses.map(withImage);
  }

  /** Whether the user takes part in a course. Long lists ask for every row, so it answers from memory where it can. */
  async isUserEnrolled(courseId: number, siteId = this.sites.getCurrentSiteId()): Promise<boolean> {
    if (!this.knownCourses.has(siteId)) {
      await this.getUserCourses(siteId, { onNewer: () => void this.getUserCourses(siteId).catch(() => undefined) });
    }

    return !!this.knownCourses.get(siteId)?.has(courseId);
  }

  async invalidateUserCourses(siteId?: string): Promise<void> {
    await this.invalidate('core_courses_get_user_courses', {}, siteId);
  }

  /** Rejects when there is no such course, or none that the user may know of. */
  async getCourse(id: number, siteId?: string, preSets?: CoreSiteWSPreSets): Promise<CoreCourseRecord> {
    const [course] = await this.getCoursesByField('id', id, siteId, preSets);
    if (!course) {
      throw new CoreError();
    }

    return course;
  }

  async invalidateCourse(id: number, siteId?: string): Promise<void> {
    await this.invalidateCoursesByField('id', id, siteId);
  }

  /** Without a field: every course of the site, the site home included. */
  async getCoursesByField(
    field = '',
    value: string | number = '',
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<CoreCourseRecord[]> {
    const site = await this.sites.getSite(siteId);
    const { courses } = await site.read('core_courses_get_courses', byField(field, value), preSets);

    return courses.map(withImage);
  }

  async invalidateCoursesByField(field = '', value: string | number = '', siteId?: string): Promise<void> {
    await this.invalidate('core_courses_get_courses', byField(field, value), siteId);
  }

  /** @param page Counted from 0. */
  async search(
    text: string,
    page = 0,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
    perPage = CoreCoursesProvider.SEARCH_PER_PAGE,
  ): Promise<CoreCoursesSearchResult> {
    const site = await this.sites.getSite(siteId);
    const { courses, total } = await site.read(
      'core_courses_search_courses',
      { text, page, perpage: perPage },
      preSets,
    );

    return { courses: courses.map(withImage), total };
  }

  /** The category and the ones right below it; with `addSubcategories` those of every level. 0 is the top. */
  async getCategories(
    categoryId: number,
    addSubcategories = false,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<CoreCourseCategoryRecord[]> {
    const site = await this.sites.getSite(siteId);
    const { categories } = await site.read(
      'core_courses_get_categories',
      { categoryid: categoryId, addsubcategories: addSubcategories },
      preSets,
    );

    return categories;
  }

  async invalidateCategories(siteId?: string): Promise<void> {
    await this.invalidate('core_courses_get_categories', {}, siteId);
  }

  async getCourseEnrolmentMethods(
    courseId: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<CoreCourseEnrolmentMethodRecord[]> {
    const site = await this.sites.getSite(siteId);
    const { methods } = await site.read('core_courses_get_enrolment_methods', { courseid: courseId }, preSets);

    return methods;
  }

  async invalidateCourseEnrolmentMethods(courseId: number, siteId?: string): Promise<void> {
    await this.invalidate('core_courses_get_enrolment_methods', { courseid: courseId }, siteId);
  }

  async getCourseGuestEnrolmentInfo(
    instanceId: number,
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<CoreCourseGuestInfoRecord> {
    const site = await this.sites.getSite(siteId);

    return site.read('core_courses_get_guest_info', { instanceid: instanceId }, preSets);
  }

  async invalidateCourseGuestEnrolmentInfo(instanceId: number, siteId?: string): Promise<void> {
    await this.invalidate('core_courses_get_guest_info', { instanceid: instanceId }, siteId);
  }

  /** Rejects with the code `ENROL_INVALID_KEY` when the method wants another key. */
  async selfEnrol(courseId: number, password = '', instanceId = 0, siteId?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    // The site may enrol the user and nobody be here any more for its answer.
    await this.invalidateUserCourses(site.getId());

    try {
      const { enrolled, warnings } = await site.call('core_courses_create_self_enrolment', {
        courseid: courseId,
        instanceid: instanceId,
        password,
      });
      if (!enrolled) {
        throw new CoreCoursesEnrolError(warnings?.[0]?.warningcode ?? '', warnings?.[0]?.message ?? '');
      }
    } catch (error) {
      if (error instanceof CoreWSError && error.errorcode === CoreCoursesProvider.ENROL_INVALID_KEY) {
        throw new CoreCoursesEnrolError(error.errorcode, error.message);
      }
      // The connection may have dropped after the site had done it.
      if (!(error instanceof CoreNetworkError) || !(await this.isEnrolledOnServer(courseId, site.getId()))) {
        throw error;
      }
    }
  }

  /** Features of courses that the user may reach, by course id. */
  getUserNavigationOptions(
    courseIds: number[],
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<Record<number, CoreCourseUserOptions>> {
    return this.getUserOptions('core_courses_get_navigation_options', courseIds, siteId, preSets);
  }

  async invalidateUserNavigationOptions(siteId?: string): Promise<void> {
    await this.invalidate('core_courses_get_navigation_options', {}, siteId);
  }

  /** What the user may do to courses, by course id. */
  getUserAdministrationOptions(
    courseIds: number[],
    siteId?: string,
    preSets: CoreSiteWSPreSets = {},
  ): Promise<Record<number, CoreCourseUserOptions>> {
    return this.getUserOptions('core_courses_get_administration_options', courseIds, siteId, preSets);
  }

  async invalidateUserAdministrationOptions(siteId?: string): Promise<void> {
    await this.invalidate('core_courses_get_administration_options', {}, siteId);
  }

  async setFavouriteCourse(course: CoreCourseRecord, favourite: boolean, siteId?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    await site.call('core_courses_update_favourites', { courses: [{ id: course.id, favourite }] });
    await this.showUpdate(site, course, { isfavourite: favourite });
  }

  /** Takes a course out of the user's own lists, or puts it back. */
  async setHiddenCourse(course: CoreCourseRecord, hidden: boolean, siteId?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    await site.call('core_courses_update_hidden', { courses: [{ id: course.id, hidden }] });
    await this.showUpdate(site, course, { hidden });
  }

  /** The user has opened a course: lists by last visit begin with it at once, also without a connection. */
  async visitCourse(course: CoreCourseRecord, siteId?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    if (await this.isUserEnrolled(course.id, site.getId())) {
      await this.showUpdate(site, course, { lastaccess: Math.floor(site.now() / 1000) });
    }
  }

  /** The user has completed a course: every list shows it at once. */
  async courseCompleted(courseId: number, siteId?: string): Promise<void> {
    const site = await this.sites.getSite(siteId);
    const courses = await this.getUserCourses(site.getId(), { lastKnown: true });
    const course = courses.find(({ id }) => id === courseId);
    if (course && !course.completed) {
      await this.showUpdate(site, course, { completed: true, progress: 100 });
    }
  }

  /** Puts a change into the stored answers, so that it is still there after a reload, with or without a connection. */
  private async showUpdate(site: CoreSite, course: CoreCourseRecord, change: Partial<CoreCourseRecord>): Promise<void> {
    // The user may be on another account by now.
    await this.invalidateUserCourses(site.getId());
    await site.amendWsCache('core_courses_get_user_courses', {}, ({ courses }) =>
      courses.filter(({ id }) => id === course.id).forEach((stored) => Object.assign(stored, change)),
    );
    Object.assign(course, change);
    this.events.trigger(CoreCoursesProvider.EVENT_MY_COURSES_UPDATED, { course }, site.getId());
  }

  private async getUserOptions(
    name: 'core_courses_get_navigation_options' | 'core_courses_get_administration_options',
    courseIds: number[],
    siteId: string | undefined,
    preSets: CoreSiteWSPreSets,
  ): Promise<Record<number, CoreCourseUserOptions>> {
    const site = await this.sites.getSite(siteId);
    const { courses }: { courses: CoreCourseUserOptionsRecord[] } = await site.read(
      name,
      { courseids: [...courseIds].sort((a, b) => a - b) },
      preSets,
    );

    return Object.fromEntries(
      courses.map(({ courseid, options }) => [
        courseid,
        Object.fromEntries(options.map(({ name: option, available }) => [option, available])),
      ]),
    );
  }

  private async isEnrolledOnServer(courseId: number, siteId: string): Promise<boolean> {
    const courses = await this.getUserCourses(siteId, { getFromCache: false, emergencyCache: false }).catch(() => []);

    return courses.some(({ id }) => id === courseId);
  }

  private async noticeChanges(site: CoreSite, courses: CoreCourseRecord[]): Promise<void> {
    const siteId = site.getId();
    const known = this.knownCourses.get(siteId);
    const ids = new Set(courses.map(({ id }) => id));
    this.knownCourses.set(siteId, ids);

    if (known) {
      const added = courses.filter(({ id }) => !known.has(id));
      if (added.length || known.size !== ids.size) {
        // Much else speaks of the user's courses, such as the calendar.
        await site.invalidateWsCache().catch(() => undefined);
        this.events.trigger(CoreCoursesProvider.EVENT_MY_COURSES_CHANGED, { added }, siteId);
      }
    }
  }

  private async invalidate<N extends ServerFunctionName>(
    name: N,
    params: Partial<ServerParams<N>>,
    siteId?: string,
  ): Promise<void> {
    await (await this.sites.getSite(siteId)).invalidate(name, params);
  }
}

function isDisabled(feature: string, site: CoreSite | undefined): boolean {
  return !!site?.isFeatureDisabled(feature);
}

/** Without a field, the parameters of a request for all courses. */
function byField(field: string, value: string | number): { field?: string; value?: string } {
  return field ? { field, value: String(value) } : {};
}

/** The first picture among the files that present a course stands for it. */
function withImage(course: CoreCourseRecord): CoreCourseRecord {
  const image = course.overviewfiles?.find(
    ({ mimetype, filename }) => mimetype?.startsWith('image/') || /\.(png|jpe?g|gif|webp|svg)$/i.test(filename),
  );
  course.courseImage ??= image?.fileurl;
  course.imageThumb ??= image?.fileurl;
  course.imageThumb ??= course.courseImage;

  return course;
}
