/*
 * Presents one course with its progress and download state, opens it on a tap, and carries out
 * what the user picks in the options menu. The inputs decide between a compact and a full card,
 * and the getters derive further details from the course record. The download object belongs to
 * the card: it follows the course when the input changes and ends with the card. Hiding and
 * starring go through one guarded method, so that one of them runs at a time.
 */
import {
  Component,
  Input,
  type OnChanges,
  type OnDestroy,
  type OnInit,
  type SimpleChanges,
  inject,
} from '@angular/core';
import { IonSpinner } from '@ionic/angular/ion-spinner';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { flag } from '@classes/flag';
import { CoreCourseDownload } from '@core/course/classes/course-download';
import { CoreCourseFormatDelegate } from '@core/course/providers/format-delegate';
import { CoreCoursesProvider } from '@providers/courses';
import { CoreEventsProvider } from '@providers/events';
import { CoreNavController } from '@providers/nav/nav-controller';
import { type CoreModalResult, CoreNavigatorProvider } from '@providers/nav/navigator';
import { CoreSitesProvider } from '@providers/sites';
import { CoreDomUtilsProvider } from '@providers/utils/dom';

import { CoreCoursesHelperProvider } from '../../providers/helper';
import type { CoreCourseRecord } from '../../server';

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

  readonly download = new CoreCourseDownload();
  /**
   * The options menu gets this object as `prefetch`.
   */
  readonly prefetchCourseData = this.download.data;
  downloadCourseEnabled = false;
  /** An action of the options menu is on its way to the site. */
  showSpinner = false;
  /**
   * Belongs to the picture of one course, so ngOnChanges resets it when another course comes in.
   */
  imageFailed = false;

  private readonly coursesHelper = inject(CoreCoursesHelperProvider);
  private readonly coursesProvider = inject(CoreCoursesProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly formats = inject(CoreCourseFormatDelegate);
  private readonly nav = inject(CoreNavController, { optional: true });
  private readonly navigator = inject(CoreNavigatorProvider);
  /**
   * Keeps downloadCourseEnabled in step with the settings of the site that is current when the
   * card is made. ngOnDestroy has to end it, or the callback would outlive the card.
   */
  private readonly siteObserver = inject(CoreEventsProvider).on(
    CoreEventsProvider.SITE_UPDATED,
    () => this.readSite(),
    inject(CoreSitesProvider).getCurrentSiteId(),
  );
  private opening = false;

  /** Inside a timeline the card is only the head of the course's events. */
  get isCompact(): boolean {
    // A `showDownload` of false gives no compact card; leaving it out does, if showAll is off too.
    return !this.showAll && this.showDownload === undefined;
  }

  /** Full cards have the download in their options menu. */
  get showDownloadControl(): boolean {
    return !!this.showDownload && this.downloadCourseEnabled;
  }

  get showShortName(): boolean {
    const { displayname, fullname, shortname } = this.course;

    // With the display name `BIO Cell biology` and the full name `Cell biology` the short name
    // shows; with equal names it doesn't.
    return !!displayname && !!shortname && fullname !== displayname;
  }

  get hasProgress(): boolean {
    const { completionusertracked, progress } = this.course;

    // 0 counts as progress, while null and negative numbers don't. A missing completionusertracked
    // passes; an explicit false doesn't.
    return typeof progress === 'number' && progress >= 0 && completionusertracked !== false;
  }

  /** A course keeps its colour everywhere. */
  get hue(): number {
    return this.coursesHelper.getHue(this.course);
  }

  ngOnInit(): void {
    this.readSite();
  }

  ngOnChanges({ course }: SimpleChanges): void {
    // On the first change there is no previous value, so the status is asked for. A fresh record
    // of the same course, with the same id, leaves the picture and the download as they are.
    if (course && course.previousValue?.id !== this.course.id) {
      this.imageFailed = false;
      void this.download.showStatusOf(this.course.id);
    }
  }

  ngOnDestroy(): void {
    this.download.destroy();
    this.siteObserver.off();
  }

  async openCourse(): Promise<void> {
    if (this.opening) {
      return;
    }
    this.opening = true;
    try {
      await this.formats.openCourse(this.nav ?? this.navigator.getRoot().getInnerStack(), this.course);
    } finally {
      this.opening = false;
    }
  }

  /**
   * Keeps a tap from also acting on the elements around the control. The options menu calls it
   * without an event.
   */
  prefetchCourse(event?: Event): Promise<void> {
    event?.preventDefault();
    event?.stopPropagation();

    return this.download.start(this.course);
  }

  async showCourseOptionsMenu(event: Event): Promise<void> {
    event.preventDefault();
    event.stopPropagation();

    const { data }: CoreModalResult<CoreCourseOptionsAction> = await this.navigator.openPopover(
      'CoreCoursesCourseOptionsMenuComponent',
      { course: this.course, prefetch: this.prefetchCourseData, downloadCourseEnabled: this.downloadCourseEnabled },
      event,
    );

    // Without a name in `data` no case fits and nothing happens.
    switch (data) {
      case 'download':
        return this.prefetchCourse();
      case 'hide':
      case 'show':
        // `hide` sends true and `show` sends false; the favourite pair below works the same way.
        return this.change(() => this.coursesProvider.setHiddenCourse(this.course, data === 'hide'));
      case 'favourite':
      case 'unfavourite':
        return this.change(() => this.coursesProvider.setFavouriteCourse(this.course, data === 'favourite'));
    }
  }

  /**
   * Drops a second action while one is running. A failure ends in a dialog and is not thrown on,
   * so callers can't tell it from success.
   */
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
}
