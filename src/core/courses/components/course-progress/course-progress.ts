import { Component, Input, type OnChanges, type OnDestroy, type OnInit, type SimpleChanges, inject } from '@angular/core';
import { IonSpinner } from '@ionic/angular/ion-spinner';

import { flag } from '@classes/flag';
import { CoreComponentsModule } from '@components/components.module';
import { CoreConstants } from '@core/constants';
import { CoreCourseProvider } from '@core/course/providers/course';
import { CoreCourseFormatDelegate } from '@core/course/providers/format-delegate';
import { CoreCourseHelperProvider } from '@core/course/providers/helper';
import { CoreDirectivesModule } from '@directives/directives.module';
import { CorePipesModule } from '@pipes/pipes.module';
import { CoreEventsProvider } from '@providers/events';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavigatorProvider } from '@providers/nav/navigator';
import { CoreSitesProvider } from '@providers/sites';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { CoreCoursesProvider } from '../../providers/courses';
import { CoreCoursesHelperProvider } from '../../providers/helper';
import type { CoreCourseRecord } from '../../server';

/** The state of a course's download. The card and its options menu share one record. */
export interface CoreCoursePrefetchData {
  /** "spinner" while the state is being worked out or a download runs. */
  prefetchCourseIcon: string;
  /** A translation key. */
  title: string;
  downloadSucceeded: boolean;
}

export type CoreCourseOptionsAction = 'download' | 'hide' | 'show' | 'favourite' | 'unfavourite';

/** The card of one of the user's courses. What stands inside its element is shown inside the card. */
@Component({
  selector: 'core-courses-course-progress',
  imports: [CoreComponentsModule, CoreDirectivesModule, CorePipesModule, IonSpinner],
  templateUrl: 'course-progress.html',
  styleUrl: 'course-progress.scss',
})
export class CoreCoursesCourseProgressComponent implements OnInit, OnChanges, OnDestroy {
  @Input({ required: true }) course!: CoreCourseRecord;
  /** Asks for the full card. */
  @Input({ transform: flag }) showAll = false;
  /** The screen wants download controls on its cards. Screens that know no downloads leave it out. */
  @Input() showDownload?: boolean;

  readonly prefetchCourseData: CoreCoursePrefetchData = {
    prefetchCourseIcon: 'spinner',
    title: 'core.course.downloadcourse',
    downloadSucceeded: false,
  };
  downloadCourseEnabled = false;
  /** An action of the options menu is on its way to the site. */
  showSpinner = false;
  isDownloading = false;
  imageFailed = false;

  private readonly courseHelper = inject(CoreCourseHelperProvider);
  private readonly courseProvider = inject(CoreCourseProvider);
  private readonly coursesHelper = inject(CoreCoursesHelperProvider);
  private readonly coursesProvider = inject(CoreCoursesProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly formats = inject(CoreCourseFormatDelegate);
  private readonly nav = inject(CoreNavController, { optional: true });
  private readonly navigator = inject(CoreNavigatorProvider);
  private readonly siteId = inject(CoreSitesProvider).getCurrentSiteId();

  private readonly observers = [
    this.events.on<{ courseId: number; status: string }>(
      CoreEventsProvider.COURSE_STATUS_CHANGED,
      ({ courseId, status }) => {
        if (courseId === this.course.id || courseId === CoreCourseProvider.ALL_COURSES_CLEARED) {
          this.updateCourseStatus(status);
        }
      },
      this.siteId,
    ),
    this.events.on(CoreEventsProvider.SITE_UPDATED, () => this.readSite(), this.siteId),
  ];
  private opening = false;
  private destroyed = false;

  /** Inside a timeline the card is only the head of the course's events. */
  get isCompact(): boolean {
    return !this.showAll && this.showDownload === undefined;
  }

  /** Full cards have the download in their options menu. */
  get showDownloadControl(): boolean {
    return !!this.showDownload && this.downloadCourseEnabled;
  }

  get showShortName(): boolean {
    const { displayname, fullname, shortname } = this.course;

    return !!displayname && !!shortname && fullname !== displayname;
  }

  get hasProgress(): boolean {
    const { completionusertracked, progress } = this.course;

    return typeof progress === 'number' && progress >= 0 && completionusertracked !== false;
  }

  get name(): string {
    return this.coursesHelper.plainName(this.course);
  }

  /** A course keeps its colour everywhere. */
  get hue(): number {
    return HUES[this.course.id % HUES.length];
  }

  ngOnInit(): void {
    this.readSite();
  }

  ngOnChanges({ course }: SimpleChanges): void {
    if (course && course.previousValue?.id !== this.course.id) {
      this.imageFailed = false;
      void this.loadCourseStatus();
    }
  }

  ngOnDestroy(): void {
    this.destroyed = true;
    this.observers.forEach((observer) => observer.off());
  }

  async openCourse(): Promise<void> {
    if (this.opening) {
      return;
    }
    this.opening = true;
    try {
      await this.formats.openCourse(this.nav ?? this.navigator.getRoot(), this.course);
    } finally {
      this.opening = false;
    }
  }

  async prefetchCourse(event?: Event): Promise<void> {
    event?.preventDefault();
    event?.stopPropagation();

    if (this.prefetchCourseData.prefetchCourseIcon === 'spinner') {
      return;
    }
    try {
      await this.courseHelper.confirmAndPrefetchCourse(this.course);
    } catch (error) {
      if (!this.destroyed) {
        this.domUtils.showErrorModalDefault(error, 'core.courses.errordownload', true);
      }
    }
  }

  async showCourseOptionsMenu(event: Event): Promise<void> {
    event.preventDefault();
    event.stopPropagation();

    const { data } = await this.navigator.openPopover<CoreCourseOptionsAction>(
      'CoreCoursesCourseOptionsMenuComponent',
      { course: this.course, prefetch: this.prefetchCourseData, downloadCourseEnabled: this.downloadCourseEnabled },
      event,
    );

    switch (data) {
      case 'download':
        return this.prefetchCourse();
      case 'hide':
      case 'show':
        return this.change(() => this.coursesProvider.setHiddenCourse(this.course, data === 'hide'));
      case 'favourite':
      case 'unfavourite':
        return this.change(() => this.coursesProvider.setFavouriteCourse(this.course, data === 'favourite'));
    }
  }

  private async change(send: () => Promise<void>): Promise<void> {
    if (this.showSpinner) {
      return;
    }
    this.showSpinner = true;
    try {
      await send();
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'core.courses.errorupdatecourse', true);
    } finally {
      this.showSpinner = false;
    }
  }

  private readSite(): void {
    this.downloadCourseEnabled = !this.coursesProvider.isDownloadCourseDisabledInSite();
  }

  private async loadCourseStatus(): Promise<void> {
    const { id } = this.course;
    const status = await this.courseProvider.getCourseStatus(id).catch(() => CoreConstants.NOT_DOWNLOADED);

    if (id === this.course.id) {
      this.updateCourseStatus(status);
    }
  }

  private updateCourseStatus(status: string): void {
    const { icon, title } = this.courseHelper.getCourseStatusIconAndTitleFromStatus(status);
    this.isDownloading = status === CoreConstants.DOWNLOADING;
    this.prefetchCourseData.prefetchCourseIcon = icon;
    this.prefetchCourseData.title = title;

    // While a course is downloaded again, the copy that is there can still be used.
    if (!this.isDownloading) {
      this.prefetchCourseData.downloadSucceeded = status === CoreConstants.DOWNLOADED;
    }
  }
}

const HUES = [262, 24, 172, 214, 330, 140, 196];
