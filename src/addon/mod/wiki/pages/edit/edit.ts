import { Component, NgZone, type OnDestroy, type OnInit, inject } from '@angular/core';
import { FormsModule } from '@angular/forms';
import { IonContent } from '@ionic/angular/ion-content';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreForm } from '@components/form/core-form';
import { CoreCourseProvider } from '@core/course/providers/course';
import type { CoreCourseModuleRecord } from '@core/course/server';
import { CoreFilterProvider } from '@providers/filter/filter';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreLoader } from '@providers/loader/loader';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavParams } from '@providers/nav/page-view';
import { PATIENCE } from '@providers/offline/queue';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';

import { AddonModWikiOfflineProvider, type AddonModWikiWork } from '../../providers/offline';
import { AddonModWikiProvider, isSameTitle } from '../../providers/wiki';
import type { AddonModWikiPageContents } from '../../server';

/** A page of a wiki, or where a new one will stand. */
export interface AddonModWikiPlaceParams {
  /** Without an id it is found by `wikiId`. */
  module: CoreCourseModuleRecord;
  courseId: number;
  wikiId: number;
  /** Below 0 while it has no page. A link doesn't know it. */
  subwikiId?: number;
  userId: number;
  groupId: number;
  pageId?: number | null;
  pageTitle?: string;
}

declare module '@classes/pages' {
  interface CorePageParams {
    AddonModWikiIndexPage: AddonModWikiPlaceParams;
    AddonModWikiEditPage: AddonModWikiPlaceParams & {
      section?: string;
      /** Of an unsent page. */
      localId?: number;
    };
  }
}

/**
 * How long the editor of a page that the site has waits for the answer, in milliseconds. It doesn't close without one, so on
 * a slow site it would stay open.
 */
const LONGEST_SAVING = 10000;

interface Start {
  title: string;
  content: string;
  version?: number;
  localId?: number;
}

/** Where the user writes a page of a wiki, or one section of it. */
@Component({
  selector: 'page-addon-mod-wiki-edit',
  imports: [
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    FormsModule,
    IonContent,
    IonHeader,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'edit.html',
})
export class AddonModWikiEditPage implements OnDestroy, OnInit {
  private readonly filters = inject(CoreFilterProvider);
  private readonly params = inject(CoreNavParams<'AddonModWikiEditPage'>).data;
  module = this.params.module;
  courseId = this.params.courseId;
  readonly pageId = this.params.pageId ?? undefined;
  readonly section = this.params.section;
  /** The site has the page. */
  readonly editing = !!this.pageId;
  readonly component = AddonModWikiProvider.COMPONENT;
  /** The page was saved elsewhere since the user began. */
  wrongVersionLock = false;

  private readonly course = inject(CoreCourseProvider);
  private readonly nav = inject(CoreNavController);
  private readonly offline = inject(AddonModWikiOfflineProvider);
  private readonly sites = inject(CoreSitesProvider);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly wikis = inject(AddonModWikiProvider);
  private readonly zone = inject(NgZone);
  private version?: number;
  private renewLockInterval?: ReturnType<typeof setInterval>;

  readonly form = new CoreForm<AddonModWikiWork, { page: AddonModWikiPageContents }>({
    offline: this.offline,
    asksBeforeLeaving: true,
    patience: this.editing ? LONGEST_SAVING : undefined,
    canStillSave: async ({ siteId, preSets }) => {
      const { groupId, userId } = this.params;
      const { subwikis } = await this.wikis.getWiki(this.module.id, siteId, preSets);

      return subwikis.some(({ groupid, userid, canedit }) => canedit && groupid === groupId && userid === userId);
    },
    check: ({ title }) => ({ title: !title.trim() && 'core.required' }),
    saved: (answer) => this.leave(answer?.page),
    removed: () => void this.nav.remove(this),
  });

  readonly page = new CoreLoader<Start>({
    fetch: async ({ siteId }) => {
      await this.retrieveModuleInfo(siteId);
      if (this.pageId) {
        return this.getPage(this.pageId, siteId);
      }
      const { pageTitle, localId, wikiId, groupId, userId } = this.params;
      const items = await this.offline.getItems(wikiId, siteId);
      // Each subwiki has a first page, and all of them have the same title.
      const isMeant = ({ pageid, title, groupid, userid }: AddonModWikiWork): boolean =>
        !pageid && !!pageTitle && isSameTitle(title, pageTitle) && groupid === groupId && userid === userId;
      const item = items.find(({ localId: id, work }) => (localId ? id === localId : isMeant(work)));

      return { title: this.filters.plain(pageTitle), content: '', ...item?.work, localId: item?.localId };
    },
    onShown: ({ title, content, version, localId }) => {
      const { wikiId: wikiid, groupId: groupid, userId: userid } = this.params;
      const place = { cmid: this.module.id, wikiid, groupid, userid };
      if (!this.form.isInUse) {
        this.version = version ?? this.version;
        this.wrongVersionLock = false;
      }
      void this.form.begin({
        value: { ...place, pageid: this.pageId, section: this.section, title, content },
        about: [wikiid, groupid, userid],
        localId,
        askedAt: this.editing ? this.page.askedAt : undefined,
      });
      if (this.editing) {
        this.renewLockInterval ??= this.zone.runOutsideAngular(() =>
          setInterval(() => void this.renewLock().catch(() => undefined), AddonModWikiProvider.RENEW_LOCK_TIME),
        );
      }
    },
    // Whoever has changed the page elsewhere must find that here, and not go on from the old text.
    isEdited: () => this.form.isOpen && (!this.editing || this.form.isSaving),
    hasUnsaved: () => this.form.isInUse,
    errorMessage: 'addon.mod_wiki.erroropeneditor',
  });

  get title(): string {
    return this.editing || this.params.pageTitle
      ? this.filters.plain(this.page.value?.title)
      : this.translate.instant('addon.mod_wiki.newpage');
  }

  ngOnInit(): void {
    void this.page.load();
  }

  ngOnDestroy(): void {
    clearInterval(this.renewLockInterval);
  }

  async renewLock(): Promise<void> {
    const { siteId } = this.page;
    const items = await this.offline.getItems(this.params.wikiId, siteId);
    const { version } = await this.wikis.getPageForEditing(this.pageId!, this.section, true, siteId);
    if (items.some(({ work }) => work.pageid === this.pageId)) {
      return;
    }
    this.version ??= version;
    if (version && version !== this.version) {
      this.zone.run(() => (this.wrongVersionLock = true));
    }
  }

  /** Without an answer, or when the section is gone, the writer still gets back to what was written. */
  private async getPage(pageId: number, siteId: string): Promise<Start> {
    const items = await this.offline.getItems(this.params.wikiId, siteId);
    const unsent = items.find(({ work }) => work.pageid === pageId && work.section === this.section)?.work;
    if (unsent && (await this.sites.getSite(siteId)).isSilent) {
      return unsent;
    }
    try {
      const {
        title,
        content = '',
        version,
      } = await this.wikis.getPageForEditing(pageId, this.section, false, siteId, unsent && PATIENCE);

      return { title, content, version };
    } catch (error: any) {
      if (!unsent || error?.errorcode === 'locked') {
        throw error;
      }

      return unsent;
    }
  }

  /** Whoever comes by a link knows the wiki only. */
  private async retrieveModuleInfo(siteId: string): Promise<void> {
    if (!this.module?.id) {
      this.module = await this.course.getModuleBasicInfoByInstance(this.params.wikiId, 'wiki', siteId);
    }
    this.courseId ??= this.module.course;
  }

  /** To the page as it is now, unless it lies below the editor already. */
  private async leave(saved?: AddonModWikiPageContents): Promise<void> {
    const { value } = this.form;
    if (!saved && this.editing) {
      // The text stays in sight until the site has it. What is saved again is still the same version, and the next one
      // on the site is the user's own.
      this.version = undefined;

      return;
    }
    if (!this.isBelow(saved?.id, value.title)) {
      await this.nav.push('AddonModWikiIndexPage', {
        ...this.params,
        module: this.module,
        courseId: this.courseId,
        pageId: saved?.id ?? null,
        pageTitle: value.title,
      });
    }
    await this.nav.remove(this);
  }

  private isBelow(pageId: number | undefined, title: string): boolean {
    const previous = this.nav.getPrevious();
    const params = (previous?.params ?? {}) as Partial<AddonModWikiPlaceParams>;
    if (previous?.name !== 'AddonModWikiIndexPage' || params.module?.id !== this.module.id) {
      return false;
    }

    // Without any page it shows the first, which may have been written just now.
    return pageId && this.editing
      ? (params.pageId ?? pageId) === pageId
      : isSameTitle(params.pageTitle ?? '', title) || (this.params.subwikiId ?? 1) <= 0;
  }
}
