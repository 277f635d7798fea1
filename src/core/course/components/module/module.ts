import {
  Component,
  EventEmitter,
  Input,
  type OnChanges,
  type OnDestroy,
  Output,
  type SimpleChanges,
  ViewEncapsulation,
  inject,
} from '@angular/core';
import { IonSpinner } from '@ionic/angular/ion-spinner';

import { type Flag, flag } from '@classes/flag';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreConstants, type CoreDownloadStatus } from '@core/constants';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreEventsProvider } from '@providers/events';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { CoreTextUtilsProvider } from '@providers/utils/text';

import { sumContentsSize } from '../../classes/contents-size';
import { isShown } from '../../providers/course';
import { CoreCourseHelperProvider } from '../../providers/helper';
import type { CoreCourseModuleHandlerButton } from '../../providers/module-delegate';
import {
  CoreCourseModulePrefetchDelegate,
  type CoreCourseModuleStatusChange,
} from '../../providers/module-prefetch-delegate';
import type { CoreCourseCompletionRecord, CoreCourseModuleRecord } from '../../server';
import { CoreCourseModuleCompletionComponent } from '../module-completion/module-completion';
import { CoreCourseModuleIconComponent } from '../module-icon/module-icon';

/** Colour names as handlers give them, and the state that each stands for. */
const CHIP_COLOURS: Record<string, string> = {
  danger: 'core-bad',
  info: 'core-info',
  primary: 'core-info',
  secondary: 'core-info',
  success: 'core-good',
  warning: 'core-due',
};

/** One activity in a list: what its type's handler gives, and around it completion, download and restrictions. */
@Component({
  selector: 'core-course-module',
  imports: [
    CoreComponentsModule,
    CoreCourseModuleCompletionComponent,
    CoreCourseModuleIconComponent,
    CoreDirectivesModule,
    CorePipesModule,
    IonSpinner,
  ],
  templateUrl: 'module.html',
  styleUrl: 'module.scss',
  encapsulation: ViewEncapsulation.None,
  host: { role: 'listitem' },
})
export class CoreCourseModuleComponent implements OnChanges, OnDestroy {
  @Input() module?: CoreCourseModuleRecord;
  @Input() courseId!: number;
  /** The section that holds the module. */
  @Input() section?: { visible?: number | boolean };
  /** Offers the download of the module. */
  @Input({ alias: 'downloadEnabled', transform: flag }) enabled: Flag = false;

  /** Carries the module's completion after the user has changed it. */
  @Output() readonly completionChanged = new EventEmitter<CoreCourseCompletionRecord>();
  /** The module's download is in another state. */
  @Output() readonly statusChanged = new EventEmitter<CoreCourseModuleStatusChange>();

  /** Unset for what can't be downloaded. */
  downloadStatus?: CoreDownloadStatus;
  /** The row itself is busy with the download. */
  spinner = false;
  canCheckUpdates = false;

  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly events = inject(CoreEventsProvider);
  private readonly helper = inject(CoreCourseHelperProvider);
  private readonly navCtrl = inject(CoreNavController, { optional: true }) ?? undefined;
  private readonly prefetchDelegate = inject(CoreCourseModulePrefetchDelegate);
  private readonly siteId = inject(CoreSitesProvider).getCurrentSiteId();
  private readonly textUtils = inject(CoreTextUtilsProvider);
  private readonly translate = inject(CoreTranslateProvider);
  private opening = false;
  /** Grows with everything that is heard of the download: what was asked before is out of date. */
  private lastLook = 0;

  private readonly statusObserver = this.events.on<CoreCourseModuleStatusChange>(
    CoreCourseModulePrefetchDelegate.MODULE_STATUS_CHANGED,
    (change) => {
      if (change.moduleId === this.module?.id) {
        this.lastLook++;
        this.downloadStatus = change.status;
        this.statusChanged.emit(change);
      }
    },
    this.siteId,
  );

  get isListed(): boolean {
    return isShown(this.module?.visibleoncoursepage);
  }

  get isHidden(): boolean {
    return !isShown(this.module!.visible);
  }

  get showsHiddenBadge(): boolean {
    return this.isHidden && (!this.section || isShown(this.section.visible));
  }

  get canOpen(): boolean {
    return this.module!.uservisible !== false && !!this.module!.handlerData?.action;
  }

  get badgeClass(): string {
    return CHIP_COLOURS[this.module!.handlerData!.extraBadgeColor ?? ''] ?? '';
  }

  /** The state of the download in words. */
  get state(): string {
    const progress =
      this.downloadStatus === CoreConstants.DOWNLOADING && this.prefetchDelegate.getProgress(this.module!);
    if (progress && progress.total) {
      return this.translate.instant('core.course.downloadingpercent', {
        $a: Math.floor((progress.loaded / progress.total) * 100),
      });
    }
    switch (this.downloadStatus) {
      case CoreConstants.DOWNLOADING:
        return this.translate.instant('core.course.downloadingmodule');
      case CoreConstants.DOWNLOADED:
        return this.translate.instant('core.course.onthisdevice');
      case CoreConstants.OUTDATED:
        return this.translate.instant('core.course.outdatedondevice');
      case CoreConstants.NOT_DOWNLOADED:
        return this.enabled ? this.size : '';
      default:
        return '';
    }
  }

  /** The site may have unlocked the activity, or closed it. */
  async ngOnChanges({ module }: SimpleChanges): Promise<void> {
    if (!module || !this.module) {
      return;
    }
    const look = ++this.lastLook;
    this.canCheckUpdates = this.prefetchDelegate.canCheckUpdates();
    const status = await this.prefetchDelegate
      .getModuleStatus(this.module, this.courseId, this.siteId)
      .catch(() => undefined);
    if (look === this.lastLook) {
      this.downloadStatus = status === CoreConstants.NOT_DOWNLOADABLE ? undefined : status;
    }
  }

  ngOnDestroy(): void {
    this.statusObserver.off();
  }

  async moduleClicked(event: Event): Promise<void> {
    if (!this.canOpen || this.opening) {
      return;
    }
    this.opening = true;
    try {
      await this.module!.handlerData!.action!(event, this.navCtrl, this.module!, this.courseId);
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'core.course.erroropenmodule', true);
    } finally {
      this.opening = false;
    }
  }

  buttonClicked(event: Event, button: CoreCourseModuleHandlerButton): void {
    event.preventDefault();
    event.stopPropagation();
    button.action(event, this.navCtrl, this.module!, this.courseId);
  }

  /** @param refresh Replaces a stored copy. */
  async download(refresh: boolean): Promise<void> {
    this.spinner = true;
    try {
      await this.helper.confirmAndPrefetchModule(this.module!, this.courseId, refresh, this.siteId);
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'core.errordownloading', true);
    } finally {
      this.spinner = false;
    }
  }

  private get size(): string {
    const size = sumContentsSize([this.module!]);

    return size ? this.textUtils.bytesToSize(size) : '';
  }
}
