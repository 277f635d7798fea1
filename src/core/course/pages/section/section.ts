/*
 * Runs the page of a course with three loaders: one for the contents, one for the tabs and menu
 * items of other features, and one for the user's progress. At the start it waits for the contents
 * and only briefly for the options. Then it reports the visit, loads the progress, looks for
 * updates and sends waiting work, while the user can already read. Changed completions and sent
 * work lead back to the loaders. They all work on one course record, which is updated in place
 * when the progress changes.
 */
import { Component, Injector, type OnDestroy, type OnInit, ViewChild, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import type { CoreRefresherComponent } from '@components/refresher/refresher';
import { CoreTabsComponent } from '@components/tabs/tabs';
import { CoreCourseDownload } from '@core/course/classes/course-download';
import type { CoreCourseRecord } from '@core/courses/server';
import { CoreCoursesProvider } from '@providers/courses';
import { CoreEventsProvider } from '@providers/events';
import { CoreLoader } from '@providers/loader/loader';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavParams } from '@providers/nav/page-view';
import { afterSending } from '@providers/offline/after-sending';
import { CoreOfflineQueue } from '@providers/offline/queue';
import { CoreSitesProvider } from '@providers/sites';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { untilNobodyTypes } from '@providers/utils/typing';

import { CoreCourseFormatComponent } from '../../components/format/format';
import { type CoreCourseCompletionChange, CoreCourseProvider } from '../../providers/course';
import { CoreCourseFormatDelegate } from '../../providers/format-delegate';
import { CoreCourseHelperProvider } from '../../providers/helper';
import { CoreCourseModulePrefetchDelegate } from '../../providers/module-prefetch-delegate';
import { CoreCourseOfflineProvider } from '../../providers/offline';
import {
  CoreCourseOptionsDelegate,
  type CoreCourseOptionsMenuItem,
  type CoreCourseOptionsTab,
} from '../../providers/options-delegate';
import { CoreCourseSyncProvider } from '../../providers/sync';
import type { CoreCourseSectionRecord } from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    /**
     * Only the course is required, and a record with just its id will do. The other three are
     * optional.
     */
    CoreCourseSectionPage: { course: CoreCourseRecord; sectionId?: number; sectionNumber?: number; moduleId?: number };
  }
}

/** In milliseconds. */
const OPTIONS_PATIENCE = 300;

/** A course: its contents in the first tab, and what other features add to it in the others. */
@Component({
  selector: 'page-core-course-section',
  imports: [
    CoreComponentsModule,
    CoreCourseFormatComponent,
    CoreDirectivesModule,
    CorePipesModule,
    IonContent,
    IonHeader,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'section.html',
})
export class CoreCourseSectionPage implements OnInit, OnDestroy {
  @ViewChild(CoreTabsComponent) tabsComponent?: CoreTabsComponent;
  @ViewChild(CoreCourseFormatComponent) formatComponent?: CoreCourseFormatComponent;

  private readonly params = inject(CoreNavParams<'CoreCourseSectionPage'>);
  /**
   * This object is kept for the life of the page. New progress is written into it, so whoever
   * holds the same record sees it too.
   */
  readonly course: CoreCourseRecord = this.params.get('course');
  readonly sectionId: number | undefined = this.params.get('sectionId');
  readonly sectionNumber: number | undefined = this.params.get('sectionNumber');
  readonly moduleId: number | undefined = this.params.get('moduleId');

  /**
   * A course that comes with only its id has neither name, and the title stays empty.
   */
  title = this.course.displayname || this.course.fullname || '';
  courseHandlers: CoreCourseOptionsTab[] = [];
  courseMenuHandlers: CoreCourseOptionsMenuItem[] = [];
  /**
   * Tells that the first attempt is over, not that it went well. An error is found in contents.
   */
  dataLoaded = false;
  readonly displayRefresher = true;
  displayEnableDownload = false;
  downloadEnabled = false;
  downloadEnabledIcon = 'square-outline';
  /**
   * Injects the provider by itself, because the field courses is set further down and is still
   * undefined here.
   */
  readonly downloadCourseEnabled = !inject(CoreCoursesProvider).isDownloadCourseDisabledInSite();
  /**
   * Holds the state of the course download for this page, and has to be destroyed together with
   * it.
   */
  private readonly download = new CoreCourseDownload();
  readonly prefetchCourseData = this.download.data;

  private readonly courseProvider = inject(CoreCourseProvider);
  private readonly courses = inject(CoreCoursesProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly formats = inject(CoreCourseFormatDelegate);
  private readonly helper = inject(CoreCourseHelperProvider);
  private readonly injector = inject(Injector);
  private readonly navCtrl = inject(CoreNavController);
  private readonly offline = inject(CoreCourseOfflineProvider);
  private readonly options = inject(CoreCourseOptionsDelegate);
  private readonly prefetchDelegate = inject(CoreCourseModulePrefetchDelegate);
  private readonly queue = inject(CoreOfflineQueue);
  /**
   * Read once, so that events, visits and sending stay with the site on which the page was opened.
   */
  private readonly siteId = inject(CoreSitesProvider).getCurrentSiteId();
  private readonly sync = inject(CoreCourseSyncProvider);

  /**
   * Keeps what the site answers apart from what the user has done meanwhile. fetch gets the
   * answer, addOwnWork lays the waiting marks over it, and onShown completes the result for
   * display.
   */
  readonly contents = new CoreLoader<CoreCourseSectionRecord[], unknown, CoreCourseSectionRecord[]>({
    fetch: async ({ siteId, preSets }) => {
      // The handlers are awaited along with the sections, because onShown needs them. Only the
      // first result is used, but a failure of any of the three makes the whole load fail.
      const [sections] = await Promise.all([
        this.courseProvider.readSections(this.course.id, siteId, preSets),
        this.formats.handlersLoaded(),
        this.helper.handlersLoaded(),
      ]);

      return sections;
    },
    // An activity that the site still calls open appears as done when the user has marked it
    // offline.
    addOwnWork: async (sections, { getItems }) =>
      this.courseProvider.withMarks(sections, await getItems(this.offline, this.course.id)),
    invalidate: (siteId) => this.courseProvider.invalidateSections(this.course.id, siteId),
    onShown: (sections) => {
      this.helper.addHandlerDataForModules(sections, this.course.id);
      this.displayEnableDownload = this.formats.displayEnableDownload(this.course);
    },
    // What the user has done in one activity may have opened another.
    reloadOnReturn: true,
    errorMessage: 'core.course.errorloadcontents',
  });
  /**
   * Tabs and menu items are loaded as a pair, in the order in which onShown takes them apart. If
   * one of the two fails, neither is shown.
   */
  private readonly optionsOfCourse = new CoreLoader<[CoreCourseOptionsTab[], CoreCourseOptionsMenuItem[]]>({
    fetch: () =>
      Promise.all([
        this.options.getTabsForCourse(this.injector, this.course),
        this.options.getMenuItemsForCourse(this.injector, this.course),
      ]),
    invalidate: () => this.options.clearAndInvalidateCoursesOptions(this.course.id),
    reloadOn: [CoreCourseOptionsDelegate.CHANGED],
    onShown: ([tabs, items]) => {
      this.courseHandlers = tabs;
      this.courseMenuHandlers = items;
    },
    errorMessage: 'core.course.errorloadcontents',
  });
  /**
   * Takes the progress from the list of the user's courses. The result is undefined when this
   * course isn't on that list.
   */
  private readonly progress = new CoreLoader<CoreCourseRecord | undefined>({
    fetch: async ({ siteId, preSets }) =>
      (await this.courses.getUserCourses(siteId, preSets)).find(({ id }) => id === this.course.id),
    invalidate: (siteId) => this.courses.invalidateUserCourses(siteId),
    // When the course wasn't found, the default compares the record with itself, so nothing
    // changes and no event goes out.
    onShown: ({ progress, completed, completionusertracked } = this.course) => {
      // A progress of 0 counts, so only null and undefined are excluded. From 40 to 60 the record
      // is updated and the event triggered; when 40 stays 40 and completed is the same, neither
      // happens.
      if (progress != null && (progress !== this.course.progress || completed !== this.course.completed)) {
        Object.assign(this.course, { progress, completed, completionusertracked });
        this.events.trigger(CoreCoursesProvider.EVENT_MY_COURSES_UPDATED, { course: this.course }, this.siteId);
      }
    },
    reloadOnReturn: true,
    errorMessage: 'core.course.errorloadcontents',
  });

  /**
   * Kept so that ngOnDestroy can switch them off. The second one acts only when the settled work
   * belongs to this course and to the component of the course sync, and then reads the progress
   * alone.
   */
  private readonly observers = [
    this.events.on(CoreCourseProvider.COMPLETION_CHANGED, (change) => this.completionChanged(change), this.siteId),
    this.events.on(
      CoreOfflineQueue.SETTLED,
      ({ component, syncId }) =>
        component === this.sync.component && syncId === this.course.id && void this.progress.reload(true),
      this.siteId,
    ),
  ];

  constructor() {
    const readAgain = (): void => {
      void this.contents.reload(true);
      void this.progress.reload(true);
    };
    // Limited to what the course sync sends on this site, since other work says nothing about
    // these contents.
    afterSending(this.siteId, readAgain, this.sync.component);
  }

  /**
   * The promise lasts until the waiting work has been sent and its warnings are shown. Whoever
   * needs to know when the page can be used has to look at dataLoaded, which is set much earlier.
   */
  async ngOnInit(): Promise<void> {
    if (this.downloadCourseEnabled) {
      // Later it could hide that the user has begun to download the course.
      void this.download.showStatusOf(this.course.id);
    }
    // Tabs that come late must not keep the contents waiting, but those that come soon come together with them.
    const options = Promise.race([
      this.optionsOfCourse.load(),
      new Promise((resolve) => setTimeout(resolve, OPTIONS_PATIENCE)),
    ]);
    // When the contents take 100 ms and the tabs 2 seconds, the page is ready after 300 ms and the
    // tabs follow through onShown. When the tabs take 50 ms, both appear after 100 ms.
    await Promise.all([this.contents.load(), options]);
    this.dataLoaded = true;
    // A course that couldn't be loaded isn't reported as visited. A failed visit is passed over,
    // so that the progress is loaded in any case.
    const visit = this.contents.value && this.courses.visitCourse(this.course, this.siteId).catch(() => undefined);
    // A record from elsewhere than the user's own list knows nothing of the progress. The visit comes first, because it
    // makes answers stale that are under way.
    void Promise.resolve(visit).then(() => this.progress.load());
    // Not awaited, because the page is complete without it.
    void this.checkUpdates();
    // Work that had to wait is sent while the user reads.
    const result = await this.sync.sync(this.course.id).catch(() => undefined);
    // A message that opens now would take the focus from a field in which the user is writing. If
    // the sending failed there is no result, and nothing is shown.
    await untilNobodyTypes();
    result?.warnings.forEach((warning) => this.domUtils.showErrorModal(warning));
  }

  /**
   * The tabs and the format are parts of the page and don't get Ionic's calls themselves. Either
   * may not exist yet when the page is entered.
   */
  ionViewDidEnter(): void {
    this.tabsComponent?.viewDidEnter();
    this.formatComponent?.ionViewDidEnter();
  }

  ionViewDidLeave(): void {
    this.tabsComponent?.viewDidLeave();
    this.formatComponent?.ionViewDidLeave();
  }

  /**
   * Without this the listeners would go on calling a page that is gone.
   */
  ngOnDestroy(): void {
    this.observers.forEach((observer) => observer.off());
    this.download.destroy();
  }

  toggleDownload(): void {
    // The icon follows from this value, so both have to change together.
    this.downloadEnabled = !this.downloadEnabled;
    this.downloadEnabledIcon = this.downloadEnabled ? 'checkbox-outline' : 'square-outline';
  }

  openMenuItem({ data }: CoreCourseOptionsMenuItem): void {
    void this.navCtrl.pushByName(data.page, data.pageParams);
  }

  openCourseSummary(): void {
    void this.navCtrl.push('CoreCoursesCoursePreviewPage', { course: this.course, avoidOpenCourse: true });
  }

  /** @param done Closes the menu, which stays open to show the progress. */
  async prefetchCourse(done?: () => void): Promise<void> {
    // Comes before the question to the user. Whether the download then succeeds, fails or is
    // refused, the finally block below reads the true status again.
    this.download.prepare();
    try {
      // Hands over the sections that are already loaded. Without them the value is undefined.
      await this.helper.confirmAndPrefetchCourse(this.course, this.contents.value);
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'core.errordownloading', true);
    } finally {
      void this.download.showStatusOf(this.course.id);
      // Also called after an error, so the menu doesn't stay open.
      done?.();
    }
  }

  /**
   * Waits for all four whether they succeed or not, so a single failure can't leave the refresher
   * turning. It is completed before the check for updates, for which the user needn't wait.
   */
  async refresh(refresher: CoreRefresherComponent): Promise<void> {
    await Promise.allSettled([
      this.contents.refresh(),
      this.progress.reload(true),
      this.optionsOfCourse.reload(true),
      this.formatComponent?.doRefresh(),
    ]);
    refresher.complete();
    await this.checkUpdates(true);
  }

  /** Finds out which of the stored activities the site has changed. */
  private async checkUpdates(force = false): Promise<void> {
    // Contents that failed to load give an empty list here.
    const modules = (this.contents.value ?? []).flatMap((section) => section.modules);
    // A failure is passed over, because the course can be read without knowing about updates.
    await this.prefetchDelegate.checkUpdates(modules, this.course.id, force).catch(() => undefined);
  }

  /**
   * Acts only on marks of this course that have reached the site. The new state goes into the
   * loaded answer at once, so the user sees it before the site has been asked again.
   */
  private completionChanged({ courseId, moduleId, completion }: CoreCourseCompletionChange): void {
    if (courseId !== this.course.id || completion.offline) {
      return;
    }
    this.contents.changeAnswer((sections) => {
      // A section may come without modules, and an unknown id finds nothing and changes nothing.
      const module = sections.flatMap(({ modules }) => modules ?? []).find(({ id }) => id === moduleId);
      if (module?.completiondata) {
        // Fields that the change doesn't name, such as tracking, keep their value. The result is a
        // new object, so the old one isn't altered.
        module.completiondata = { ...module.completiondata, ...completion };
      }
    });
    // Progress and restrictions may have changed too. Of several marks that are being sent, the last one tells that.
    if (!this.queue.isSending(this.siteId, this.sync.component, courseId)) {
      // Without the condition, three marks sent in a row could start three reads of the same
      // course.
      void this.contents.reload();
      void this.progress.reload(true);
    }
  }
}
