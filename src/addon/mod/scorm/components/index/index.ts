import { Component, inject } from '@angular/core';
import { FormsModule } from '@angular/forms';
import { IonSpinner } from '@ionic/angular/ion-spinner';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreConstants } from '@core/constants';
import { CoreCourseActivityIndexBaseComponent } from '@core/course/classes/activity-index';
import { CoreCourseComponentsModule } from '.@core/course/components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreLoader } from '@providers/loader/loader';
import type { CoreOfflineItem } from '@providers/offline/item';
import { CorePackagesProvider } from '@providers/packages/packages';
import { type CorePackageOwner, CorePackageStore } from '@providers/packages/store';
import { CoreSitesProvider } from '@providers/sites';

import { type AddonModScormScoRecord, makeToc } from '../../classes/contents';
import { type AddonModScormDescription, AddonModScormHelperProvider } from '../../providers/helper';
import { AddonModScormOfflineProvider, type AddonModScormWork } from '../../providers/offline';
import { AddonModScormProvider } from '../../providers/scorm';
import { AddonModScormSyncProvider } from '../../providers/sync';
import type {
  AddonModScormAttemptsRecord,
  AddonModScormOrganization,
  AddonModScormPackageRecord,
  AddonModScormRecord,
} from '../../server';
import { AddonModScormContentsComponent } from '../contents/contents';

/** Of somebody who sees no progress, in milliseconds. */
const PATIENCE = 10000;

interface Answer {
  content: AddonModScormPackageRecord;
  attempts: AddonModScormAttemptsRecord;
}

interface ScormContent extends AddonModScormDescription {
  syncTime: string;
  /** The package is on the device, or can come there. */
  isWithinReach: boolean;
  refused: CoreOfflineItem<AddonModScormWork>[];
}

/** What became of the attempts, what the package holds, and the way in. */
@Component({
  selector: 'addon-mod-scorm-index',
  imports: [
    AddonModScormContentsComponent,
    CoreComponentsModule,
    CoreCourseComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    FormsModule,
    IonSpinner,
  ],
  templateUrl: 'index.html',
  styleUrl: 'index.scss',
})
export class AddonModScormIndexComponent extends CoreCourseActivityIndexBaseComponent<AddonModScormRecord> {
  readonly component = AddonModScormProvider.COMPONENT;
  readonly modeNormal = AddonModScormProvider.MODENORMAL;
  readonly modeBrowser = AddonModScormProvider.MODEBROWSE;
  readonly scormOptions: { mode: string; newAttempt: boolean } = { mode: this.modeNormal, newAttempt: false };

  currentOrganization?: AddonModScormOrganization;
  toc: AddonModScormScoRecord[] = [];
  /** Translation key of what keeps the package from being played here. */
  errorMessage = '';
  downloading = false;
  /** Nothing has arrived for a while. */
  isStuck = false;
  /** The package opens by itself. */
  skip = false;

  protected override readonly sync = inject(AddonModScormSyncProvider);
  private readonly helper = inject(AddonModScormHelperProvider);
  private readonly offline = inject(AddonModScormOfflineProvider);
  private readonly packages = inject(CorePackagesProvider);
  private readonly site = inject(CoreSitesProvider).getCurrentSite();
  private readonly store = inject(CorePackageStore);
  private readonly scorms = inject(AddonModScormProvider);
  /** It opens by itself once, and the learner finds the screen when coming back. */
  private wasShown = false;

  readonly content = new CoreLoader<ScormContent, unknown, Answer>({
    fetch: async ({ siteId, preSets }) => {
      const content = await this.scorms.getScorm(this.module.id, siteId, preSets);

      return { content, attempts: await this.scorms.readAttempts(content.scorm.id, siteId, preSets) };
    },
    addOwnWork: async ({ content, attempts }, { siteId, getItems }) => {
      const { id } = content.scorm;
      const [items, syncTime] = await Promise.all([
        getItems(this.offline, id),
        this.sync.getReadableSyncTime(id, siteId),
      ]);

      return {
        ...(await this.helper.describe(content, this.scorms.joinAttempts(attempts, items), siteId)),
        syncTime,
        isWithinReach: this.canDownload || !!(await this.store.find(this.owner)),
        refused: items.filter(({ isRefused }) => isRefused),
      };
    },
    invalidate: (siteId) => this.scorms.invalidateAllScormData(this.module.id, this.getSyncId(), siteId),
    onShown: (content) => this.show(content),
    changesAt: ({ scorm: { timeopen, timeclose } }) => [timeopen, timeclose],
    errorMessage: 'addon.mod_scorm.errorgetscorm',
  });

  get scorm(): AddonModScormRecord | undefined {
    return this.content.value?.scorm;
  }

  /** Whoever has begun the last attempt may finish it. */
  get canEnter(): boolean {
    const { lastattemptlock, attemptsLeft, incomplete } = this.scorm!;

    return !this.errorMessage && (!lastattemptlock || attemptsLeft! > 0 || !!incomplete);
  }

  get canBeginAnew(): boolean {
    const { forcenewattempt, numAttempts, incomplete, attemptsLeft } = this.scorm!;

    return (
      this.scormOptions.mode === this.modeNormal &&
      !forcenewattempt &&
      numAttempts! > 0 &&
      !incomplete &&
      attemptsLeft! > 0
    );
  }

  /** Translation key of what will happen. */
  get statusMessage(): string {
    const { numAttempts, incomplete, forcenewattempt, attemptsLeft } = this.scorm!;
    if (!numAttempts) {
      return '';
    }
    if (this.scormOptions.mode === this.modeBrowser) {
      return '';
    }
    const isNew = attemptsLeft! > 0 && (forcenewattempt || this.scormOptions.newAttempt);

    return incomplete ? 'addon.mod_scorm.goeson' : isNew ? '' : 'addon.mod_scorm.looksback';
  }

  /** Of the download, in percent. */
  get percentage(): number | undefined {
    const { loaded = 0, total } = this.prefetchDelegate.getProgress(this.module, this.siteId) ?? {};

    return total ? Math.min(100, Math.floor((loaded / total) * 100)) : undefined;
  }

  /** What the player has changed is on the device, and shows at once. */
  ionViewDidEnter(): void {
    if (this.loaded) {
      void this.content.load();
    }
  }

  gradeText(grade: number): string {
    return grade === -1
      ? this.translate.instant('addon.mod_scorm.cannotcalculategrade')
      : grade.toLocaleString(this.translate.locale);
  }

  loadOrganization(): void {
    const { organizations, scoes, current } = this.content.value!;
    // Whoever has begun one goes on with it.
    const begun = scoes.find(({ id }) => current?.scoes[id])?.organization;
    const wanted = this.currentOrganization?.identifier ?? begun;
    const chosen = organizations.find(({ identifier }) => identifier === wanted);
    this.currentOrganization = { ...(chosen ?? organizations[0]) };
    this.toc = makeToc(scoes, this.currentOrganization.identifier, current?.scoes ?? {});
  }

  /** Brings the package to the device where it isn't there yet, and plays it. */
  async open(scoId?: number): Promise<void> {
    if (this.downloading || !this.canEnter) {
      return;
    }
    this.downloading = true;
    const watching = this.watchDownload();
    try {
      await this.download();
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'core.errordownloading', true);

      return;
    } finally {
      clearInterval(watching);
      this.downloading = this.isStuck = false;
    }
    await this.navCtrl?.push('AddonModScormPlayerPage', {
      ...this.scormOptions,
      moduleId: this.module.id,
      courseId: this.courseId,
      organizationId: this.currentOrganization?.identifier,
      scoId,
    });
    this.scormOptions.newAttempt = false;
  }

  protected async stopDownload(): Promise<void> {
    await this.prefetchDelegate.endDownloads([this.module], this.siteId);
  }

  protected override getSyncId(): number {
    return this.scorm?.id ?? this.module.instance;
  }

  private get owner(): CorePackageOwner {
    return { siteId: this.siteId, component: this.component, moduleId: this.module.id };
  }

  private get canDownload(): boolean {
    return this.site?.canDownloadFiles() ?? true;
  }

  private watchDownload(): ReturnType<typeof setInterval> {
    const read = (): number | undefined => this.prefetchDelegate.getProgress(this.module, this.siteId)?.loaded;
    let known = read();
    let changed = performance.now();

    return setInterval(() => {
      const loaded = read();
      // Before it begins, the user may still be asked.
      if (loaded !== known || loaded === undefined) {
        known = loaded;
        changed = performance.now();
      }
      this.isStuck = performance.now() - changed > PATIENCE;
    }, 1000);
  }

  private async download(): Promise<void> {
    if (!this.canDownload) {
      return;
    }
    const status = await this.prefetchDelegate.getModuleStatus(this.module, this.courseId, this.siteId);
    if (status === CoreConstants.DOWNLOADED || (status === CoreConstants.OUTDATED && !this.app.isOnline())) {
      return;
    }
    try {
      await this.courseHelper.confirmAndPrefetchModule(
        this.module,
        this.courseId,
        status !== CoreConstants.NOT_DOWNLOADED,
        this.siteId,
      );
    } catch (error) {
      // The older version on the device will do.
      if (status !== CoreConstants.OUTDATED) {
        throw error;
      }
    }
  }

  private show({ scorm, organizations, scoes, isWithinReach }: ScormContent): void {
    this.description = scorm.intro || this.description;
    this.errorMessage = !/^(SCORM_)?1\.2$/i.test(scorm.version)
      ? 'addon.mod_scorm.errorversion'
      : !organizations.length || !scoes.some(({ launch }) => launch)
        ? 'addon.mod_scorm.errorinvalidpackage'
        : this.packages.runsStored && isWithinReach
          ? ''
          : 'addon.mod_scorm.errornotplayedhere';
    if (organizations.length) {
      this.loadOrganization();
    }
    this.dataRetrieved.emit(scorm);

    const { skipview, numAttempts, warningMessage } = scorm;
    if (!this.wasShown && !warningMessage && (skipview === 2 || (skipview === 1 && !numAttempts)) && this.canEnter) {
      this.skip = true;
      void this.open().finally(() => (this.skip = false));
    }
    this.wasShown = true;
  }
}
