import { Component, Input, type OnInit, inject } from '@angular/core';
import { IonFab } from '@ionic/angular/ion-fab';
import { IonFabButton } from '@ionic/angular/ion-fab-button';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreOfflineItemComponent } from '@components/offline-item/offline-item';
import { CoreCourseActivityIndexBaseComponent } from '@core/course/classes/activity-index';
import { CoreCourseComponentsModule } from '.@core/course/components/components.module';
import { CoreTagComponentsModule } from '.@core/tag/components/components.module';
import { CoreTagProvider } from '@core/tag/providers/tag';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreLoader } from '@providers/loader/loader';
import { CoreNavigatorProvider, SIDE_MODAL } from '@providers/nav/navigator';
import { type CoreOfflineItem, isWaiting } from '@providers/offline/item';

import { AddonModWikiOfflineProvider, type AddonModWikiWork } from '../../providers/offline';
import { AddonModWikiSyncProvider } from '../../providers/sync';
import { AddonModWikiProvider, isSameTitle } from '../../providers/wiki';
import type {
  AddonModWikiPageContents,
  AddonModWikiPageRecord,
  AddonModWikiRecord,
  AddonModWikiSubwikiInfo,
} from '../../server';
import type { AddonModWikiMapResult } from '../../pages/map/map';

/** A subwiki to choose. */
export interface AddonModWikiSubwikiRecord extends AddonModWikiSubwikiInfo {
  name: string;
}

export interface AddonModWikiSubwikiGroupRecord {
  label: string;
  subwikis: AddonModWikiSubwikiRecord[];
}

interface Choice {
  subwiki?: { groupid: number; userid: number };
  pageId?: number | null;
  pageTitle?: string;
}

interface Answer {
  wiki: AddonModWikiRecord;
  subwiki?: AddonModWikiSubwikiInfo;
  pages: AddonModWikiPageRecord[];
  contents?: AddonModWikiPageContents;
  /** Of a page that was looked for, and that the site doesn't have. */
  missing?: string;
}

interface Content extends Answer {
  /** A page that the site doesn't have yet. */
  item?: CoreOfflineItem<AddonModWikiWork>;
  refused: CoreOfflineItem<AddonModWikiWork>[];
  /** Changes of this page that wait for the site. */
  changes?: CoreOfflineItem<AddonModWikiWork>[];
}

/** A page of a wiki, and the ways to the others. */
@Component({
  selector: 'addon-mod-wiki-index',
  imports: [
    CoreComponentsModule,
    CoreCourseComponentsModule,
    CoreDirectivesModule,
    CoreOfflineItemComponent,
    CorePipesModule,
    CoreTagComponentsModule,
    IonFab,
    IonFabButton,
  ],
  templateUrl: 'index.html',
  styleUrl: 'index.scss',
})
export class AddonModWikiIndexComponent
  extends CoreCourseActivityIndexBaseComponent<{ name?: string }>
  implements OnInit
{
  /** The page to show; null for one that the site doesn't have yet, which its title names. */
  @Input() pageId?: number | null;
  @Input() pageTitle?: string;
  @Input() wikiId?: number;
  @Input() subwikiId?: number;
  @Input() userId?: number;
  @Input() groupId?: number;

  readonly component = AddonModWikiProvider.COMPONENT;
  subwikiData: { count: number; subwikis: AddonModWikiSubwikiGroupRecord[] } = { count: 0, subwikis: [] };
  /** Whose page is open, where there are several wikis. */
  owner = '';
  currentPageObj?: AddonModWikiPageRecord & Pick<AddonModWikiPageContents, 'tags'>;
  pageContent = '';
  pageIsOffline = false;
  pageStr = '';
  pageWarning = '';
  canEdit = false;
  /** Pages that the site did not take. */
  refused: CoreOfflineItem<AddonModWikiWork>[] = [];
  changes: CoreOfflineItem<AddonModWikiWork>[] = [];
  readonly tagsEnabled = inject(CoreTagProvider).areTagsAvailableInSite();

  protected override readonly sync = inject(AddonModWikiSyncProvider);
  private readonly navigator = inject(CoreNavigatorProvider);
  private readonly offline = inject(AddonModWikiOfflineProvider);
  private readonly wikis = inject(AddonModWikiProvider);

  readonly content = new CoreLoader<Content, Choice, Answer>({
    choices: {},
    fetch: async ({ siteId, preSets, unchosen, choices }) => {
      const wiki = await this.wikis.getWiki(this.module.id, siteId, unchosen);
      const { groupid, userid } = choices.subwiki ?? { groupid: this.groupId, userid: this.userId };
      const subwiki =
        wiki.subwikis.find((other) => other.groupid === groupid && other.userid === userid) ?? wiki.subwikis[0];
      if (!subwiki) {
        return { wiki, pages: [] };
      }

      const place = { wikiid: wiki.id, groupid: subwiki.groupid, userid: subwiki.userid };
      const id = choices.pageId ?? (choices.pageTitle ? undefined : this.pageId);
      const title = choices.pageTitle ?? (choices.pageId ? undefined : this.pageTitle);
      const pages = await this.wikis.getPages(place, siteId, preSets);
      const wanted =
        pages.find((other) => other.id && other.id === id) ??
        pages.find((other) => title && isSameTitle(other.title, title));
      // A page may be newer than the list, or gone, which the site says then.
      const shownId = wanted?.id ?? id ?? (pages.find(({ firstpage }) => firstpage) ?? pages[0])?.id;

      return {
        wiki,
        subwiki,
        pages,
        contents: shownId ? await this.wikis.getPageContents(shownId, siteId, preSets) : undefined,
        missing: wanted || id ? undefined : title,
      };
    },
    addOwnWork: async (answer, { getItems }) => {
      const { wiki, subwiki, pages, contents, missing } = answer;
      const items = (await getItems(this.offline, wiki.id)).filter(
        ({ work }) => work.groupid === subwiki?.groupid && work.userid === subwiki?.userid,
      );
      const taken = items.filter(({ isTaken }) => isTaken).map((item): AddonModWikiPageContents => item.answer.page);
      const known = new Set(pages.map(({ id }) => id));
      // The site may have an older version by now that the list doesn't know.
      const unsent = items.filter((item) => isWaiting(item) && !item.work.pageid && !known.has(item.answer?.page.id));
      const added = taken.filter(({ id }) => !known.has(id));
      const item = unsent.find(({ work }) => (missing ? isSameTitle(work.title, missing) : !contents && !added.length));
      const page =
        taken.findLast((other) => (missing && isSameTitle(other.title, missing)) || other.id === contents?.id) ??
        contents ??
        added[0];
      return {
        ...answer,
        pages: [...pages, ...added, ...unsent.map(({ work: { title } }) => ({ title }))],
        contents: item ? undefined : page,
        item,
        refused: items.filter(({ isRefused }) => isRefused),
        changes: items.filter(
          (other) => isWaiting(other) && !!page && (other.work.pageid ?? other.answer?.page.id) === page.id,
        ),
      };
    },
    invalidate: (siteId) => this.wikis.invalidateWiki(this.module.id, siteId),
    onShown: (value) => this.show(value),
    // From the editor, where the user has written what isn't there yet.
    reloadOnReturn: true,
    errorMessage: 'core.course.erroropenmodule',
  });

  override get showsRefresh(): boolean {
    return super.showsRefresh && !this.pageIsOffline;
  }

  override get showsSync(): boolean {
    return super.showsSync || (this.loaded && this.isOnline && this.pageIsOffline);
  }

  async showSubwikiPicker(event: Event): Promise<void> {
    const { subwikis } = this.subwikiData;
    const { data } = await this.navigator.openPopover(
      'AddonModWikiSubwikiPickerComponent',
      { subwikis, selected: this.content.value?.subwiki },
      event,
    );
    if (data) {
      const { groupid, userid } = data as AddonModWikiSubwikiRecord;
      // Its first page, not one that this screen was opened with.
      this.pageId = this.pageTitle = undefined;
      await this.content.choose({ subwiki: { groupid, userid }, pageId: undefined, pageTitle: undefined });
    }
  }

  async openMap(_event?: Event): Promise<void> {
    const { pages } = this.content.value!;
    const { data } = await this.navigator.openModal(
      'AddonModWikiMapPage',
      {
        pages,
        selected: this.currentPageObj?.id,
        selectedTitle: this.currentPageObj?.title,
        homeView: pages.find(({ firstpage }) => firstpage),
        moduleId: this.module.id,
        courseId: this.courseId,
      },
      SIDE_MODAL,
    );
    const page = (data as AddonModWikiMapResult | undefined)?.goto;
    if (page && (page.id !== this.currentPageObj?.id || page.title !== this.currentPageObj?.title)) {
      await this.openPage(page);
    }
  }

  async goToEditPage(): Promise<void> {
    await this.edit({ pageId: this.currentPageObj?.id, pageTitle: this.currentPageObj?.title });
  }

  async goToNewPage(): Promise<void> {
    const { wiki, pages } = this.content.value!;
    await this.edit({ pageTitle: pages.length ? undefined : wiki.firstpagetitle });
  }

  async editUnsent({ localId, work }: CoreOfflineItem<AddonModWikiWork>): Promise<void> {
    const { pageid: pageId, section, title: pageTitle } = work;
    await this.edit(pageId ? { pageId, section, pageTitle } : { localId });
  }

  /** On top of this one, so that the way back leads through the pages as they were read. */
  private async openPage({ id, title }: AddonModWikiPageRecord): Promise<void> {
    await this.navCtrl?.push('AddonModWikiIndexPage', { ...this.getPlace(), pageId: id ?? null, pageTitle: title });
  }

  private async edit(page: { pageId?: number; section?: string; pageTitle?: string; localId?: number }): Promise<void> {
    await this.navCtrl?.push('AddonModWikiEditPage', { ...this.getPlace(), ...page });
  }

  private getPlace() {
    const { wiki, subwiki } = this.content.value!;

    return {
      module: this.module,
      courseId: this.courseId,
      wikiId: wiki.id,
      subwikiId: subwiki!.id,
      userId: subwiki!.userid,
      groupId: subwiki!.groupid,
    };
  }

  private show({ wiki, subwiki, pages, contents, item, refused, changes = [] }: Content): void {
    const page = contents ?? (item && { title: item.work.title });
    this.subwikiData = { count: wiki.subwikis.length, subwikis: this.groupSubwikis(wiki.subwikis) };
    this.owner = subwiki && wiki.subwikis.length > 1 ? this.describeOwner(subwiki) : '';
    this.currentPageObj = page;
    this.pageContent = contents?.content ?? item?.work.content ?? '';
    this.pageIsOffline = !!item;
    this.pageStr = this.translate.instant('addon.mod_wiki.wikipage');
    this.pageWarning = contents?.lockedby
      ? this.translate.instant('addon.mod_wiki.pagelocked', { $a: contents.lockedby })
      : '';
    this.canEdit = !!subwiki?.canedit && (contents?.caneditpage ?? true);
    this.refused = refused;
    this.changes = changes;
    this.dataRetrieved.emit({ name: pages.length > 1 || !wiki.name ? page?.title : wiki.name });
  }

  /** Nothing rather than something wrong where the site keeps the names to itself. */
  private describeOwner({ groupid, userid, groupname, userfullname }: AddonModWikiSubwikiInfo): string {
    const names = [groupname, userfullname].filter(Boolean).join(this.translate.instant('core.listseparator'));

    return names || (groupid || userid ? '' : this.translate.instant('core.allparticipants'));
  }

  private groupSubwikis(subwikis: AddonModWikiSubwikiInfo[]): AddonModWikiSubwikiGroupRecord[] {
    const all = this.translate.instant('core.allparticipants');
    const groups = new Map<string, AddonModWikiSubwikiRecord[]>();
    for (const subwiki of subwikis) {
      const { groupname, userfullname } = subwiki;
      // Where each member of a group has a wiki, the group stands above its members.
      const label = userfullname ? groupname || this.translate.instant('addon.mod_wiki.everybodysown') : '';
      groups.set(label, [...(groups.get(label) ?? []), { ...subwiki, name: userfullname || groupname || all }]);
    }

    return [...groups].map(([label, entries]) => ({ label, subwikis: entries }));
  }
}
