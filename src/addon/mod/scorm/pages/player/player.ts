import { Component, ElementRef, type OnDestroy, type OnInit, ViewChild, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreIframeComponent } from '@components/iframe/iframe';
import { CoreMainTabsComponent } from '@components/main-tabs/main-tabs';
import { CoreHeldPackage } from '@core/course/classes/held-package';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CoreFillDirective } from '@directives/fill';
import { CorePipesModule } from '.@pipes/pipes.module';
import { WebDatabases } from '@platform/database/web-databases';
import { CoreAppProvider } from '@providers/app';
import { CoreEventsProvider } from '@providers/events';
import { CoreFilterProvider } from '@providers/filter/filter';
import { CoreLoader } from '@providers/loader/loader';
import { CoreAnnouncer } from '@providers/nav/announcer';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavigatorProvider, SIDE_MODAL } from '@providers/nav/navigator';
import { CoreNavParams } from '@providers/nav/page-view';
import type { CorePackageOptions } from '@providers/packages/frames';
import { CoreSyncProvider } from '@providers/sync';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

import type { AddonModScormEventData } from '../../classes/constants';
import { type AddonModScormScoRecord, makeToc } from '../../classes/contents';
import {
  type AddonModScormChoice,
  AddonModScormHelperProvider,
  type AddonModScormOpening,
} from '../../providers/helper';
import { AddonModScormOfflineProvider } from '../../providers/offline';
import { AddonModScormRunsProvider } from '../../providers/runs';
import { type AddonModScormAttempt, type AddonModScormPlay, AddonModScormProvider } from '../../providers/scorm';
import type { AddonModScormValues } from '../../scorm.package';
import type { AddonModScormRecord } from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonModScormPlayerPage: AddonModScormChoice & {
      moduleId: number;
      courseId: number;
      organizationId?: string;
      /** To start with; otherwise the learner goes on where something is left to do. */
      scoId?: number;
    };
  }
}

/** Plays an attempt at a package, one entry after the other. */
@Component({
  selector: 'page-addon-mod-scorm-player',
  imports: [
    CoreComponentsModule,
    CoreDirectivesModule,
    CoreFillDirective,
    CorePipesModule,
    IonContent,
    IonHeader,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'player.html',
})
export class AddonModScormPlayerPage implements OnInit, OnDestroy {
  @ViewChild(CoreIframeComponent) private readonly frame?: CoreIframeComponent;

  readonly toc: AddonModScormScoRecord[] = [];
  currentSco?: AddonModScormScoRecord;
  previousSco?: AddonModScormScoRecord;
  nextSco?: AddonModScormScoRecord;
  src = '';
  package: CorePackageOptions = {};
  /** Translation key. */
  errorMessage = '';

  private readonly filters = inject(CoreFilterProvider);
  private readonly params = inject(CoreNavParams<'AddonModScormPlayerPage'>).data;
  private readonly announcer = inject(CoreAnnouncer);
  private readonly app = inject(CoreAppProvider);
  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly events = inject(CoreEventsProvider);
  private readonly held = new CoreHeldPackage();
  private readonly helper = inject(AddonModScormHelperProvider);
  private readonly nav = inject(CoreNavController);
  private readonly navigator = inject(CoreNavigatorProvider);
  private readonly offline = inject(AddonModScormOfflineProvider);
  private readonly runs = inject(AddonModScormRunsProvider);
  private readonly scorms = inject(AddonModScormProvider);
  private readonly sync = inject(CoreSyncProvider);
  private readonly tabs = inject(CoreMainTabsComponent, { optional: true });
  private readonly timeUtils = inject(CoreTimeUtilsProvider);

  readonly opening = new CoreLoader<AddonModScormOpening>({
    fetch: ({ siteId }) => this.helper.getOpening(this.params.moduleId, this.params, siteId),
    onShown: (opening) => void this.begin(opening),
    // From now on the attempt is played.
    isEdited: () => true,
    errorMessage: 'addon.mod_scorm.errorgetscorm',
  });
  private readonly siteId = this.opening.siteId;
  private readonly observers = [
    this.events.on(
      AddonModScormProvider.UPDATE_TOC_EVENT,
      (data) => this.isOwn(data) && void this.refreshToc(),
      this.siteId,
    ),
    this.events.on(
      AddonModScormProvider.LAUNCH_NEXT_SCO_EVENT,
      (data) => void this.follow(data, () => this.nextSco),
      this.siteId,
    ),
    this.events.on(
      AddonModScormProvider.LAUNCH_PREV_SCO_EVENT,
      (data) => void this.follow(data, () => this.previousSco),
      this.siteId,
    ),
  ];
  private readonly connection = this.app.onlineChanges.subscribe((isOnline) => {
    if (isOnline && this.scorm) {
      void this.offline.sendNow(this.scorm.id, this.siteId).catch(() => undefined);
    }
  });
  /** Another tab goes on with what the learner was doing, and the content says its last words before that. */
  private readonly databases = inject(WebDatabases).state.subscribe((state) => {
    if (state === 'elsewhere') {
      void this.ionViewCanLeave().then(() => this.nav.remove(this));
    }
  });
  /** Another player of the same package may be open above this one. */
  private readonly run = crypto.randomUUID();
  private attempt!: AddonModScormAttempt;
  /** The learner may choose another entry before this one has come. */
  private lastLaunch = 0;
  /** Id of the entry whose content may say where to go. What it says while it is being closed counts no more. */
  private playing?: number;
  private refreshing?: Promise<void>;

  get scorm(): AddonModScormRecord | undefined {
    return this.opening.value?.scorm;
  }

  get title(): string {
    return this.filters.plain(this.currentSco?.title || this.scorm?.name);
  }

  ngOnInit(): void {
    void this.opening.load();
  }

  /** On a phone the package gets the room of the main menu. */
  ionViewWillEnter(): void {
    this.tabs?.changeVisibility(this.app.isWide());
  }

  ionViewWillLeave(): void {
    this.tabs?.changeVisibility(true);
    void this.navigator.closeModal();
  }

  /** Contents say the most important thing when they end. */
  async ionViewCanLeave(): Promise<boolean> {
    this.lastLaunch++;
    await this.leaveContent();

    return true;
  }

  ngOnDestroy(): void {
    this.lastLaunch++;
    this.playing = undefined;
    this.observers.forEach((observer) => observer.off());
    this.connection.unsubscribe();
    this.databases.unsubscribe();
    if (this.scorm) {
      this.sync.unblockOperation(AddonModScormProvider.COMPONENT, this.scorm.id, `player-${this.run}`, this.siteId);
    }
  }

  async loadSco(sco: AddonModScormScoRecord): Promise<void> {
    const launch = ++this.lastLaunch;
    this.currentSco = sco;
    this.calculateNextAndPreviousSco(sco.id);
    await this.leaveContent();
    if (launch !== this.lastLaunch) {
      return;
    }
    try {
      const played = this.opening.value!.stored;
      const { src, stored } = await this.scorms.getScoSrc(this.scorm!, sco, this.siteId, played);
      if (launch !== this.lastLaunch) {
        return;
      }
      this.held.show(
        { siteId: this.siteId, component: AddonModScormProvider.COMPONENT, moduleId: this.params.moduleId },
        stored,
      );
      const play = this.playOf(sco);
      this.package = { api: { name: 'scorm', context: play, getValues: () => this.getValues(sco, play, launch) } };
      this.src = src;
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'addon.mod_scorm.errorgetscorm');

      return;
    }
    if (sco.scormtype === 'asset') {
      // It has nothing to say itself.
      await this.save(sco, { 'cmi.core.lesson_status': 'completed' });
    }
    void this.scorms.logLaunchSco(this.scorm!.id, sco.id, this.siteId).catch(() => undefined);
  }

  async openToc(): Promise<void> {
    const { attemptToContinue, mode, access } = this.opening.value!;
    const { data } = await this.navigator.openModal(
      'AddonModScormTocPage',
      {
        toc: this.toc,
        attemptToContinue,
        mode,
        selected: this.currentSco?.id,
        moduleId: this.params.moduleId,
        courseId: this.params.courseId,
        accessInfo: access,
      },
      SIDE_MODAL,
    );
    if (data) {
      await this.loadSco(data as AddonModScormScoRecord);
    }
  }

  /** What was just stored may have unlocked other entries. Several reports at once are one change. */
  async refreshToc(): Promise<void> {
    await this.refreshing;
    this.refreshing ??= this.fetchToc()
      .catch((error) => this.domUtils.showErrorModalDefault(error, 'addon.mod_scorm.errorgetscorm'))
      .finally(() => (this.refreshing = undefined));
    await this.refreshing;
  }

  /** Whoever listens to the screen or uses the keyboard goes on in the new content. */
  protected contentShown(): void {
    void this.announcer.moveFocusTo(() => this.element.querySelector('iframe'));
  }

  private async begin(opening: AddonModScormOpening): Promise<void> {
    const { scorm, attempt, isNew, isReview } = opening;
    this.sync.blockOperation(AddonModScormProvider.COMPONENT, scorm.id, `player-${this.run}`, this.siteId);
    this.attempt = attempt;
    this.showToc();
    const wanted = this.toc.find(({ id }) => id === this.params.scoId);
    const first = wanted ?? this.helper.getFirstSco(this.toc, isReview);
    if (!first) {
      this.errorMessage = 'addon.mod_scorm.errorinvalidpackage';

      return;
    }
    const launch = this.lastLaunch;
    if (isNew) {
      await this.setStartTime(first);
    }
    // The learner may have left by now.
    if (launch === this.lastLaunch) {
      await this.loadSco(first);
    }
  }

  /** With it the attempt begins on the site. */
  private async setStartTime(sco: AddonModScormScoRecord): Promise<void> {
    await this.save(sco, { 'x.start.time': String(this.timeUtils.timestamp()) });
  }

  private async save(sco: AddonModScormScoRecord, tracks: Record<string, string>): Promise<void> {
    try {
      await this.scorms.saveTracks(this.playOf(sco), tracks, this.siteId);
      await this.refreshToc();
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'core.error');
    }
  }

  private playOf({ id }: AddonModScormScoRecord): AddonModScormPlay {
    const { scorm, isReview } = this.opening.value!;

    return {
      scormid: scorm.id,
      cmid: scorm.coursemodule,
      name: scorm.name,
      attempt: this.attempt.key,
      number: this.attempt.number,
      run: this.run,
      scoid: id,
      revision: this.attempt.scoes[id]?.revision ?? 0,
      begunWith: this.attempt.scoes[id]?.tracks ?? {},
      isReview,
    };
  }

  /** Asked for once everything is stored that the content before has said. */
  private async getValues(
    sco: AddonModScormScoRecord,
    play: AddonModScormPlay,
    launch: number,
  ): Promise<AddonModScormValues> {
    const { scorm, mode, isReview } = this.opening.value!;
    await this.refreshToc();
    Object.assign(play, this.playOf(sco));
    if (!isReview) {
      await this.runs.begin(play, this.siteId);
    }
    if (launch === this.lastLaunch) {
      this.playing = sco.id;
    }

    return {
      scorm: { id: scorm.id, auto: scorm.auto, autocommit: scorm.autocommit },
      scoId: sco.id,
      attempt: this.attempt.number,
      mode,
      data: await this.helper.getScoData(sco, this.attempt, mode, this.siteId),
    };
  }

  private async leaveContent(): Promise<void> {
    this.playing = undefined;
    if (this.src) {
      await this.frame?.leave();
      // It may have gone without a last word.
      await this.frame?.callPackage('endRun');
      this.src = '';
    }
  }

  private async follow(data: AddonModScormEventData, where: () => AddonModScormScoRecord | undefined): Promise<void> {
    if (!this.isOwn(data) || data.scoId !== this.playing) {
      return;
    }
    const launch = this.lastLaunch;
    await this.refreshToc();
    const sco = where();
    if (sco && launch === this.lastLaunch) {
      await this.loadSco(sco);
    }
  }

  private isOwn({ scormId, attempt }: AddonModScormEventData): boolean {
    return scormId === this.scorm?.id && attempt === this.attempt.number;
  }

  /** Everything that counts is on the device: the site's answers to what was sent come into what is stored. */
  private async fetchToc(): Promise<void> {
    const { id } = this.scorm!;
    const items = await this.offline.getItems(id, this.siteId);
    if (items.some(({ work, isRefused }) => isRefused && work.run === this.run)) {
      // The user knows why, and nothing that is done here would count.
      void this.nav.remove(this);
    }
    const attempt = await this.scorms.getAttempt(id, this.attempt.key, this.siteId);
    if (attempt) {
      this.attempt = { ...attempt, key: this.attempt.key, number: this.attempt.number };
    }
    this.showToc();
  }

  private showToc(): void {
    const { scoes, organizations } = this.opening.value!;
    const begun = scoes.find(({ id }) => this.attempt.scoes[id])?.organization;
    // The screen behind may know a newer version of the package than the one on the device, with other organisations.
    const wanted = [this.params.organizationId, begun].find((id) =>
      organizations.some(({ identifier }) => identifier === id),
    );
    // The open table of contents shows the same list.
    this.toc.splice(0, this.toc.length, ...makeToc(scoes, wanted ?? organizations[0]?.identifier, this.attempt.scoes));
    if (this.currentSco) {
      this.calculateNextAndPreviousSco(this.currentSco.id);
    }
  }

  private calculateNextAndPreviousSco(scoId: number): void {
    this.previousSco = this.helper.getPreviousScoFromToc(this.toc, scoId);
    this.nextSco = this.helper.getNextScoFromToc(this.toc, scoId);
  }
}
