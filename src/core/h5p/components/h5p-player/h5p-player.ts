import { Component, ElementRef, Input, NgZone, type OnChanges, type OnDestroy, inject } from '@angular/core';
import { IonSpinner } from '@ionic/angular/ion-spinner';
import type { Subscription } from 'rxjs';

import { CoreCanceledError, CoreError } from '@classes/errors';
import { CoreConstants, type CoreDownloadStatus } from '@core/constants';
import { CoreComponentsModule } from '.@components/components.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreAppProvider } from '@providers/app';
import { type CoreEventObserver, CoreEventsProvider } from '@providers/events';
import { type CoreComponentId, CoreFilepoolProvider } from '@providers/filepool';
import { CoreLoggerProvider } from '@providers/logger';
import type { CorePackageOptions } from '@providers/packages/frames';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { CoreUrlUtilsProvider } from '@providers/utils/url';

import { CoreH5PProvider } from '../../providers/h5p';
import { CoreH5PStore } from '../../providers/store';
import { FrameHeight } from './frame-height';

declare module '@classes/pages' {
  interface CorePageParams {
    CoreH5PPlayerComponent: Record<string, never>;
  }
}

/** How long the site may take to say anything, in milliseconds. */
const PATIENCE = 5000;

/** Stands in a text in place of a content, and plays it once the user asks for it. */
@Component({
  selector: 'core-h5p-player',
  imports: [CoreComponentsModule, CorePipesModule, IonSpinner],
  templateUrl: 'h5p-player.html',
  styleUrl: 'h5p-player.scss',
  host: { '[class.core-under-way]': 'showPackage' },
})
export class CoreH5PPlayerComponent implements OnChanges, OnDestroy {
  /** The address at which the text embeds the content. */
  @Input() src = '';
  /** Owner of the package on the device. */
  @Input() component?: string;
  @Input() componentId?: CoreComponentId;

  showPackage = false;
  /** Where the content is to be found is being worked out. */
  loading = false;
  /** The state of the package is. */
  calculating = true;
  canDownload = false;
  state?: CoreDownloadStatus;
  playerSrc = '';
  package: CorePackageOptions = {};
  height?: number;

  private readonly app = inject(CoreAppProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly events = inject(CoreEventsProvider);
  private readonly filepool = inject(CoreFilepoolProvider);
  private readonly h5p = inject(CoreH5PProvider);
  private readonly logger = inject(CoreLoggerProvider).getInstance('CoreH5PPlayerComponent');
  private readonly site = inject(CoreSitesProvider).getCurrentSite()!;
  private readonly store = inject(CoreH5PStore);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly urlUtils = inject(CoreUrlUtilsProvider);
  private readonly zone = inject(NgZone);

  private checking: Promise<void> = Promise.resolve();
  /** Of the package's file, whose address the site may not have told yet. */
  private fileUrl?: string;
  private fileObserver?: CoreEventObserver;
  /** Its activity may be downloaded or deleted while the text is on the screen. */
  private readonly ownerObserver = this.events.on(CoreEventsProvider.PACKAGE_STATUS_CHANGED, () => this.check());
  private connection?: Subscription;
  private frame?: FrameHeight;
  private release?: () => void;
  private hasPlayed = false;
  /** The user waits for its download. */
  private isAskedFor = false;
  private isDestroyed = false;

  ngOnChanges(): void {
    this.check();
  }

  ngOnDestroy(): void {
    this.isDestroyed = true;
    this.fileObserver?.off();
    this.ownerObserver.off();
    this.connection?.unsubscribe();
    this.frame?.destroy();
    this.release?.();
  }

  async play(event: Event): Promise<void> {
    event.preventDefault();
    event.stopPropagation();
    this.loading = true;
    // The text stays where it is until the content says how high it is.
    this.height = this.element.clientHeight;
    try {
      await this.checking;
      if (!(await this.playStored())) {
        await this.playOnline();
      }
      this.showPackage = !this.isDestroyed;
    } catch (error) {
      this.domUtils.showErrorModal(error);
    } finally {
      this.loading = false;
    }
    if (this.showPackage) {
      this.zone.runOutsideAngular(() => {
        this.frame = new FrameHeight(this.element, (height) => this.zone.run(() => (this.height = height)));
      });
      this.attemptDownloadInBg().catch((error) => this.logger.error('Error downloading H5P in background', error));
    }
  }

  async download(): Promise<void> {
    if (!this.app.isOnline()) {
      this.domUtils.showErrorModal('core.networkerrormsg', true);

      return;
    }
    this.calculating = true;
    try {
      const siteId = this.site.getId();
      const { fileurl, filesize, timemodified } = await this.h5p.getTrustedH5PFile(this.src, true, siteId);
      await this.domUtils.confirmDownloadSize({ size: filesize ?? 0, total: !!filesize });
      await this.filepool.addToQueueByUrl(siteId, fileurl!, this.component, this.componentId, { timemodified });
      this.isAskedFor = true;
    } catch (error) {
      if (!(error instanceof CoreCanceledError)) {
        this.domUtils.showErrorModalDefault(error, 'core.errordownloading', true);
      }
    }
    this.check();
  }

  protected iframeLoaded(lacksScripts: boolean): void {
    if (lacksScripts && this.hasPlayed) {
      // Where packages share one origin, a content of somebody else has taken its place.
      this.stop();

      return;
    }
    if (lacksScripts) {
      // Nothing of a package runs here, but the site's own page does.
      this.package = {};
      void this.goOnline();
    }
    this.hasPlayed = true;
    this.frame?.ask();
  }

  /** The user can start it again. */
  private stop(): void {
    this.connection?.unsubscribe();
    this.frame?.destroy();
    this.release?.();
    this.release = undefined;
    this.showPackage = this.hasPlayed = false;
    this.package = {};
    this.check();
  }

  private check(): void {
    if (!this.showPackage && !this.isDestroyed) {
      this.checking = this.calculateState();
    }
  }

  /** The site isn't asked: a text may hold dozens of contents that nobody plays. */
  private async calculateState(): Promise<void> {
    const { src } = this;
    const siteId = this.site.getId();
    this.calculating = true;
    try {
      const canDownload = this.store.canRun && this.h5p.canBeStored(src, this.site);
      const file = canDownload ? await this.h5p.getKnownFile(src, siteId) : undefined;
      const state = file
        ? await this.filepool.getFileStateByUrl(siteId, file.fileurl!, file.timemodified)
        : CoreConstants.NOT_DOWNLOADED;
      await this.follow(file?.fileurl);
      // An older copy is replaced anyway.
      const isBroken = state === CoreConstants.DOWNLOADED && !(await this.store.canPlay(file!.fileurl!, siteId));
      if (src === this.src) {
        Object.assign(this, { canDownload: canDownload && !isBroken, state });
        if (isBroken && this.isAskedFor) {
          this.domUtils.showErrorModal('core.h5p.onlyonline', true);
        }
        this.isAskedFor &&= state === CoreConstants.DOWNLOADING;
      }
    } catch {
      this.canDownload = false;
    }
    this.calculating = false;
  }

  private async follow(fileUrl?: string): Promise<void> {
    if (fileUrl === this.fileUrl) {
      return;
    }
    this.fileObserver?.off();
    this.fileObserver = undefined;
    this.fileUrl = fileUrl;
    const name = fileUrl && (await this.filepool.getFileEventNameByUrl(this.site.getId(), fileUrl));
    if (name && fileUrl === this.fileUrl && !this.isDestroyed) {
      this.fileObserver = this.events.on(name, () => this.check());
    }
  }

  /** An older copy is good enough, also while the newer one is on its way. */
  private async playStored(): Promise<boolean> {
    if (!this.canDownload || !this.fileUrl || this.state === CoreConstants.NOT_DOWNLOADED) {
      return false;
    }
    try {
      const content = await this.store.open(this.fileUrl, this.src, this.site.getId());
      if (this.isDestroyed) {
        content.release();
      } else {
        this.release = content.release;
        this.playerSrc = content.src;
        this.package = content.package;
      }

      return true;
    } catch (error) {
      this.logger.error('Error loading downloaded index:', error, this.src);

      return false;
    }
  }

  /** In place of what the frame shows. */
  private async goOnline(): Promise<void> {
    try {
      await this.playOnline();
    } catch (error) {
      // Nobody has asked for it at this moment: whoever has left the page needn't know.
      if (!this.isDestroyed) {
        this.stop();
        this.domUtils.showErrorModal(error);
      }
    }
  }

  private async playOnline(): Promise<void> {
    if (this.app.isOnline()) {
      this.playerSrc = await this.getOnlineAddress();
    } else {
      // The frame says what is missing, until the connection is back.
      this.playerSrc = this.src;
      this.connection = this.app.onlineChanges.subscribe((isOnline) => {
        if (isOnline) {
          this.connection?.unsubscribe();
          void this.goOnline();
        }
      });
    }
  }

  /** The site's own page, with the user signed in. */
  private async getOnlineAddress(): Promise<string> {
    const option = CoreH5PProvider.DISPLAY_OPTION_DOWNLOAD;
    const page = this.src.replace(`${option}=1`, `${option}=0`);
    const address = await this.site.getAutoLoginUrl(page, false);
    if (address === page) {
      await this.checkSite();
    }

    return this.urlUtils.addParamsToUrl(address, { preventredirect: false });
  }

  /** Nobody could be signed in. Of a site that can't be reached the frame would stay empty, with no way to try again. */
  private async checkSite(): Promise<void> {
    try {
      await fetch(this.site.getURL(), { method: 'HEAD', mode: 'no-cors', signal: AbortSignal.timeout(PATIENCE) });
    } catch {
      throw new CoreError(this.translate.instant('core.cannotconnect'));
    }
  }

  /** Once somebody plays a small package, it is there the next time, and as its author has left it. */
  private async attemptDownloadInBg(): Promise<void> {
    const siteId = this.site.getId();
    if (!this.canDownload || !this.app.isOnline()) {
      return;
    }
    const { fileurl, filesize, timemodified } = await this.h5p.getTrustedH5PFile(this.src, true, siteId);
    const state = await this.filepool.getFileStateByUrl(siteId, fileurl!, timemodified);
    const isWanted = state === CoreConstants.NOT_DOWNLOADED || state === CoreConstants.OUTDATED;
    if (isWanted && filesize && this.filepool.shouldDownload(filesize)) {
      await this.filepool.addToQueueByUrl(siteId, fileurl!, this.component, this.componentId, { timemodified });
    }
  }
}
