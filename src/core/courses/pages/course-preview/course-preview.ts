/*
 * Shows one course and lets the user enter it, enrol in it, pay for it or download it. The loader
 * fetches the record and the access together, and its onShown merges them into the shared course
 * object and the access field that the template reads. Enrolling runs beside that: isJoining
 * shields the access from older answers until the user's list holds the course, then a refresh
 * takes over. The dataLoaded flag both tells what can be shown and keeps reloads from overlapping.
 */
import { Component, type ElementRef, type OnDestroy, type OnInit, inject, viewChild } from '@angular/core';
import { IonButton } from '@ionic/angular/ion-button';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';
import { IonSpinner } from '@ionic/angular/ion-spinner';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';
import { Platform } from '@ionic/angular/platform';
import type { Subscription } from 'rxjs';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreUserComponentsModule } from '.@core/user/components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreCourseDownload } from '@core/course/classes/course-download';
import { CoreCourseProvider } from '@core/course/providers/course';
import { CoreCourseFormatDelegate } from '@core/course/providers/format-delegate';
import { CoreCourseOptionsDelegate } from '@core/course/providers/options-delegate';
import { CoreAppProvider } from '@providers/app';
import { CoreCoursesProvider } from '@providers/courses';
import { CoreEventsProvider } from '@providers/events';
import { type CoreLoad, CoreLoader } from '@providers/loader/loader';
import { CoreAnnouncer } from '@providers/nav/announcer';
import { CoreNavController } from '@providers/nav/nav-controller';
import { type CoreModalResult, CoreNavigatorProvider } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { CoreCoursesHelperProvider } from '../../providers/helper';
import type { CoreCourseEnrolmentMethodRecord, CoreCourseRecord } from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    CoreCoursesCoursePreviewPage: { course: CoreCourseRecord; avoidOpenCourse?: boolean };
  }
}

/** How long a new enrolment may take to show in the user's list, and how often the site is asked. */
const ENROLMENT_LIMIT = 20000;
/**
 * In milliseconds, like the limit. If the answers took no time, the site would be asked at 0, 1500
 * and so on up to 19500, which makes 14 times; slow answers make it fewer.
 */
const ENROLMENT_INTERVAL = 1500;

/** What the user may do with the course. */
interface CourseAccess {
  isEnrolled: boolean;
  canAccessCourse: boolean;
  selfEnrolInstances: CoreCourseEnrolmentMethodRecord[];
  paypalEnabled: boolean;
  enrolUrl?: string;
  paypalReturnUrl?: string;
  courseUrl?: string;
  /**
   * Kept from the last answer because the invalidation needs it to reach the guest information.
   */
  guestInstanceId?: number;
}

/** Presents one course, and the ways into it. */
@Component({
  selector: 'page-core-courses-course-preview',
  imports: [
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    CoreUserComponentsModule,
    IonButton,
    IonContent,
    IonHeader,
    IonItem,
    IonLabel,
    IonList,
    IonSpinner,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'course-preview.html',
  styleUrl: 'course-preview.scss',
  host: { '(window:focus)': 'cameBack()' },
})
export class CoreCoursesCoursePreviewPage implements OnInit, OnDestroy {
  /**
   * Undefined while the template doesn't render the element, so it is read at the moment when the
   * focus moves.
   */
  private readonly way = viewChild<ElementRef<HTMLElement>>('way');
  private readonly announcer = inject(CoreAnnouncer);
  private readonly app = inject(CoreAppProvider);
  private readonly courseOptions = inject(CoreCourseOptionsDelegate);
  private readonly courseProvider = inject(CoreCourseProvider);
  private readonly courses = inject(CoreCoursesProvider);
  private readonly coursesHelper = inject(CoreCoursesHelperProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly formats = inject(CoreCourseFormatDelegate);
  private readonly nav = inject(CoreNavController);
  private readonly navigator = inject(CoreNavigatorProvider);
  private readonly params = inject(CoreNavParams<'CoreCoursesCoursePreviewPage'>);
  private readonly platform = inject(Platform);
  private readonly sites = inject(CoreSitesProvider);
  private readonly translate = inject(CoreTranslateProvider);

  readonly component = 'CoreCoursesCoursePreview';
  readonly course: CoreCourseRecord = this.params.get('course');
  readonly avoidOpenCourse = !!this.params.get('avoidOpenCourse');
  readonly isMobile = this.app.isMobile();
  readonly isDesktop = this.app.isDesktop();
  readonly downloadCourseEnabled = !this.courses.isDownloadCourseDisabledInSite();
  readonly hue = this.coursesHelper.getHue(this.course);

  /** While this page was open: the way in then stands where the way to join stood. */
  hasJoined = false;
  /**
   * Access is assumed until the first answer says otherwise.
   */
  access: CourseAccess = { isEnrolled: false, canAccessCourse: true, selfEnrolInstances: [], paypalEnabled: false };
  currentInstanceId?: number;
  dataLoaded = false;
  imageFailed = false;

  readonly content = new CoreLoader<{ record: CoreCourseRecord; access: Partial<CourseAccess> }>({
    fetch: async (load) => {
      const [record, access] = await Promise.all([
        this.courses.getCourse(this.course.id, load.siteId, load.preSets),
        this.getAccess(load),
      ]);

      return { record, access };
    },
    invalidate: (siteId) => this.invalidate(siteId),
    onShown: ({ record, access }) => {
      // The record belongs to whoever opened the page, and goes on to the course's own page.
      Object.assign(this.course, record);
      // A site may take a moment to know of an enrolment.
      if (!this.isJoining) {
        // An answer for an enrolled user has just two keys, so the enrolment methods and addresses
        // of an earlier answer stay. A full answer overwrites them, even with undefined.
        this.access = { ...this.access, ...access };
      }
      // Set after the record was copied, so that the shared course agrees with the access shown
      // here, also while an enrolment is still being awaited.
      this.course.isEnrolled = this.access.isEnrolled;
    },
    errorMessage: 'core.courses.errorloadcourse',
  });

  /**
   * Undefined when the site has course downloads disabled, which is why its uses are optional
   * calls.
   */
  private readonly download = this.downloadCourseEnabled ? new CoreCourseDownload() : undefined;
  private waitStart = 0;
  private pageDestroyed = false;
  /** The site has accepted an enrolment that the user's list may not hold yet. */
  private isJoining = false;
  private enrolling = false;
  private opening = false;
  /**
   * Not reset once a tab was opened: coming back to the window asks again until the enrolment
   * shows.
   */
  private isPayingElsewhere = false;

  get isOnline(): boolean {
    return this.app.isOnline();
  }

  get prefetchCourseData() {
    return this.download?.data;
  }

  get customFields() {
    return this.course.customfields?.filter(({ value }) => value) ?? [];
  }

  async ngOnInit(): Promise<void> {
    void this.download?.showStatusOf(this.course.id);
    await this.content.load();
    // A load that ends during an enrolment must not reveal the page, as finishEnrolment does that
    // itself. A page that is already shown stays so.
    this.dataLoaded ||= !this.isJoining;
  }

  ngOnDestroy(): void {
    // The wait for the enrolment, the key dialog and reload look at this flag, since destroying
    // the page doesn't stop what they have begun.
    this.pageDestroyed = true;
    this.download?.destroy();
  }

  async openCourse(): Promise<void> {
    if (this.access.canAccessCourse && !this.avoidOpenCourse && !this.opening) {
      this.opening = true;
      await this.formats.openCourse(this.nav, this.course).finally(() => (this.opening = false));
    }
  }

  async prefetchCourse(): Promise<void> {
    await this.download?.start(this.course);
  }

  async openInBrowser(): Promise<void> {
    const site = this.sites.getCurrentSite();
    await site?.openInBrowserWithAutoLogin(this.course.url || site.getURL());
  }

  async selfEnrolClicked(instanceId: number): Promise<void> {
    // The dialog needs a moment to appear, and the button takes taps until then.
    if (this.enrolling) {
      return;
    }
    this.enrolling = true;
    try {
      await this.domUtils.showConfirm(this.translate.instant('core.courses.confirmselfenrol'));
      await this.selfEnrolInCourse('', instanceId);
    } catch {
      // Declined.
    } finally {
      this.enrolling = false;
    }
  }

  /**
   * Called with an empty key at first. If the site wants one, the error opens the key dialog,
   * which calls this method again with what was typed, and so on until a key fits or the dialog is
   * left empty. Other errors are shown and end the attempt.
   */
  async selfEnrolInCourse(password: string, instanceId: number): Promise<void> {
    const loading = this.domUtils.showModalLoading('core.loading', true);
    try {
      await this.courses.selfEnrol(this.course.id, password, instanceId);
      // These are set in one go after the site has accepted, before another answer can come in. An
      // earlier load that ends from now on finds isJoining set and leaves the access alone.
      this.isJoining = true;
      this.access.isEnrolled = true;
      this.dataLoaded = false;
      // Not awaited, so that the loading window closes now and not after a wait of up to 20
      // seconds.
      void this.finishEnrolment();
    } catch (error) {
      if ((error as { code?: string })?.code === CoreCoursesProvider.ENROL_INVALID_KEY) {
        this.currentInstanceId = instanceId;
        // Without a key typed yet there is nothing wrong to report, so the dialog opens without an
        // error the first time.
        void this.askForKey(password, password ? this.domUtils.getErrorMessage(error) : undefined);
      } else {
        this.domUtils.showErrorModalDefault(error, 'core.courses.errorselfenrol', true);
      }
    } finally {
      loading.dismiss();
    }
  }

  /**
   * Opens the payment and finds out when it is over. In the apps the window's events tell; in a
   * plain browser the return of the focus has to do. If no window could be opened, nothing
   * changes.
   */
  async paypalEnrol(): Promise<void> {
    const browser = await this.sites
      .getCurrentSite()
      ?.openInAppWithAutoLogin(this.access.enrolUrl!)
      .catch(() => undefined);
    if (!browser) {
      return;
    }
    const subscriptions: (Subscription | undefined)[] = [];
    let hasPaid = false;

    const closed = (): void => {
      // Emptying the list while unsubscribing makes a second call find nothing left to
      // unsubscribe.
      subscriptions.splice(0).forEach((subscription) => subscription?.unsubscribe());
      this.reload();
    };
    // The payment counts as done in two steps: first the return address, then the course address.
    // The course address alone proves nothing, as the user may get there without paying. The
    // return address is tested first because it may carry the course address in its query.
    const checkAddress = ({ url }: { url: string }): void => {
      if (this.access.paypalReturnUrl && url.includes(this.access.paypalReturnUrl)) {
        hasPaid = true;
      } else if (hasPaid && this.access.courseUrl && url.includes(this.access.courseUrl)) {
        // The listeners go before the window closes, or its exit event would run closed a second
        // time.
        closed();
        browser.close();
      }
    };

    // The last two entries are undefined on mobile, which closed allows for. Coming back to a
    // desktop app reloads but keeps the listeners, because the payment window may still be open.
    if (this.isMobile || this.isDesktop) {
      subscriptions.push(
        browser.on('loadstart').subscribe(checkAddress),
        browser.on('exit').subscribe(closed),
        // On a desktop some pages never say that they start, and the user may come back without closing the window.
        this.isDesktop ? browser.on('loadstop').subscribe(checkAddress) : undefined,
        this.isDesktop ? this.platform.resume.subscribe(() => this.reload()) : undefined,
      );
    } else {
      this.isPayingElsewhere = true;
    }
  }

  /** The tab that a browser has opened for the payment can't be watched, and nobody should pay twice. */
  cameBack(): void {
    if (this.isPayingElsewhere && !this.access.isEnrolled) {
      this.reload();
    }
  }

  async refreshData(refresher?: { complete(): void }): Promise<void> {
    // Not awaited, so the download status doesn't hold up the content.
    void this.download?.showStatusOf(this.course.id);
    await this.content.refresh(refresher);
    this.dataLoaded = true;
  }

  private async invalidate(siteId: string): Promise<void> {
    const { id } = this.course;
    // One failure rejects the whole. Without a guest method the last entry is just undefined,
    // which Promise.all accepts.
    await Promise.all([
      this.courses.invalidateUserCourses(siteId),
      this.courses.invalidateCourse(id, siteId),
      this.courseProvider.invalidateSections(id, siteId),
      this.courses.invalidateCourseEnrolmentMethods(id, siteId),
      this.courseOptions.clearAndInvalidateCoursesOptions(id),
      this.access.guestInstanceId &&
        this.courses.invalidateCourseGuestEnrolmentInfo(this.access.guestInstanceId, siteId),
    ]);
  }

  /** Whether the user may enter the course, and how to enrol where not. */
  private async getAccess({ siteId, preSets }: CoreLoad): Promise<Partial<CourseAccess>> {
    const { id } = this.course;
    if (await this.isInUserCourses(siteId, preSets)) {
      return { isEnrolled: true, canAccessCourse: true };
    }
    const [all, canEnter] = await Promise.all([
      this.courses.getCourseEnrolmentMethods(id, siteId, preSets),
      this.courseProvider.canEnter(id, siteId, preSets),
    ]);
    // The first list may have been a stored one. What the site says now has come meanwhile.
    if (await this.isInUserCourses(siteId, { lastKnown: true })) {
      return { isEnrolled: true, canAccessCourse: true };
    }
    const methods = all.filter(({ enabled }) => enabled);
    // A method without an address to pay at can't be offered, so it counts as missing.
    const paypal = methods.find(({ type, enrolurl }) => type === 'paypal' && enrolurl);
    const guestInstanceId = methods.find(({ type }) => type === 'guest')?.id;
    const guest = guestInstanceId && (await this.courses.getCourseGuestEnrolmentInfo(guestInstanceId, siteId, preSets));
    // Guest access with a password doesn't open the course here. A guest method that is enabled
    // and asks for none does, even when canEnter is false.
    const isGuestEnabled = !!guest && guest.enabled && !guest.passwordrequired;

    return {
      isEnrolled: false,
      canAccessCourse: canEnter || isGuestEnabled || !!this.sites.getCurrentSite()?.getInfo()?.userissiteadmin,
      selfEnrolInstances: methods.filter(({ type }) => type === 'self'),
      paypalEnabled: !!paypal,
      enrolUrl: paypal?.enrolurl,
      paypalReturnUrl: paypal?.returnurl,
      courseUrl: paypal?.courseurl,
      guestInstanceId,
    };
  }

  private async isInUserCourses(siteId: string, preSets?: CoreLoad['preSets']): Promise<boolean> {
    return (await this.courses.getUserCourses(siteId, preSets)).some(({ id }) => id === this.course.id);
  }

  /** A key that was wrong stays in the field, so that a slip of the finger can be put right. */
  private async askForKey(password: string, error?: string): Promise<void> {
    // Closing the dialog without a key gives no data and ends the attempt. The method to enrol
    // with was stored by selfEnrolInCourse before it came here.
    const { data }: CoreModalResult<string> = await this.navigator.openModal('CoreCoursesSelfEnrolPasswordPage', {
      password,
      error,
    });
    if (data && !this.pageDestroyed) {
      await this.selfEnrolInCourse(data, this.currentInstanceId!);
    }
  }

  /**
   * Runs on after selfEnrolInCourse has returned. When the course appears in time, the page opens
   * at once and the refresh follows behind it. When the limit passes or the page is destroyed, the
   * refresh and the event still come, and the site's answer decides what the access is.
   */
  private async finishEnrolment(): Promise<void> {
    if (await this.waitForEnrolled(true)) {
      // The way in is open, and the rest may take its time.
      this.access.canAccessCourse = this.hasJoined = true;
      this.dataLoaded = true;
      void this.announcer.moveFocusTo(() => this.way()?.nativeElement);
    }
    // This has to come before the refresh, or onShown would throw away the access that it brings.
    this.isJoining = false;
    await this.refreshData();
    // Sent after the refresh, so that listeners get the course with what the refresh has merged
    // into it.
    this.events.trigger(CoreCoursesProvider.EVENT_MY_COURSES_UPDATED, { course: this.course }, this.content.siteId);
  }

  /** A site may take a moment until the user's list holds the new course. */
  private async waitForEnrolled(first = false): Promise<boolean> {
    const { siteId } = this.content;
    if (first) {
      this.waitStart = performance.now();
    }
    while (!this.pageDestroyed && performance.now() - this.waitStart < ENROLMENT_LIMIT) {
      // Without this a stored list from before the enrolment could answer each time. A failure
      // here or in the question counts as not yet, and the loop goes on.
      await this.courses.invalidateUserCourses(siteId).catch(() => undefined);
      if (await this.isInUserCourses(siteId).catch(() => false)) {
        return true;
      }
      await new Promise((resolve) => setTimeout(resolve, ENROLMENT_INTERVAL));
    }

    return false;
  }

  private reload(): void {
    // Clearing the flag works as a lock: a second call, say a focus right after a resume, does
    // nothing until refreshData has set it again.
    if (this.dataLoaded && !this.pageDestroyed) {
      this.dataLoaded = false;
      void this.refreshData();
    }
  }
}
