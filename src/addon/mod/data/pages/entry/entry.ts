import { Component, ElementRef, type OnInit, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonFooter } from '@ionic/angular/ion-footer';
import { IonHeader } from '@ionic/angular/ion-header';
import { IonList } from '@ionic/angular/ion-list';
import { IonTitle } from '@ionic/angular/ion-title';
import { IonToolbar } from '@ionic/angular/ion-toolbar';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreCommentsComponentsModule } from '.@core/comments/components/components.module';
import { CoreCommentsProvider } from '@core/comments/providers/comments';
import { CoreCourseProvider } from '@core/course/providers/course';
import type { CoreCourseModuleRecord } from '@core/course/server';
import { CoreRatingComponentsModule } from '.@core/rating/components/components.module';
import { addTakenRatings } from '@core/rating/place';
import { CoreRatingOfflineProvider } from '@core/rating/providers/offline';
import type { CoreRatingInfoRecord } from '@core/rating/server';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { type CoreGroupInfoRecord, CoreGroupsProvider } from '@providers/groups';
import { type CoreLoad, CoreLoader, type CoreOwnWorkAccess } from '@providers/loader/loader';
import { CoreAnnouncer } from '@providers/nav/announcer';
import { CoreNavController } from '@providers/nav/nav-controller';
import { CoreNavParams } from '@providers/nav/page-view';

import { AddonModDataTemplateComponent } from '../../components/template/template';
import { AddonModDataProvider, NO_SEARCH } from '../../providers/data';
import { AddonModDataHelperProvider, type AddonModDataShownEntry } from '../../providers/helper';
import { AddonModDataOfflineProvider } from '../../providers/offline';
import type { AddonModDataDatabaseRecord, AddonModDataEntryAnswer, AddonModDataFieldRecord } from '../../server';

declare module '@classes/pages' {
  interface CorePageParams {
    AddonModDataEntryPage: {
      /** Of one that the site doesn't have yet: its `localId`. */
      entryId: number;
      courseId?: number;
      module?: CoreCourseModuleRecord;
      group?: number;
    };
  }
}

interface Answer {
  data: AddonModDataDatabaseRecord;
  fields: AddonModDataFieldRecord[];
  groupInfo: CoreGroupInfoRecord;
  selectedGroup: number;
  /** Nothing for one that the site doesn't have. */
  found?: AddonModDataEntryAnswer;
  /** Of the site, where the user looks at its first one or at one before it. */
  first?: number;
}

interface Content extends Answer {
  /** Nothing when the group has none. */
  entry?: AddonModDataShownEntry;
  ratingInfo?: CoreRatingInfoRecord;
  canApprove: boolean;
  previousEntry?: number;
  nextEntry?: number;
}

interface Choice {
  entryId: number;
  groupId: number;
}

/** One entry of a database, with what others say to it, and the way to its neighbours. */
@Component({
  selector: 'page-addon-mod-data-entry',
  imports: [
    AddonModDataTemplateComponent,
    CoreCommentsComponentsModule,
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    CoreRatingComponentsModule,
    IonContent,
    IonFooter,
    IonHeader,
    IonList,
    IonTitle,
    IonToolbar,
  ],
  templateUrl: 'entry.html',
})
export class AddonModDataEntryPage implements OnInit {
  private readonly params = inject(CoreNavParams<'AddonModDataEntryPage'>).data;
  readonly module = this.params.module;
  readonly commentsEnabled = inject(CoreCommentsProvider).areCommentsEnabledInSite();

  private readonly announcer = inject(CoreAnnouncer);
  private readonly course = inject(CoreCourseProvider);
  private readonly databases = inject(AddonModDataProvider);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly nav = inject(CoreNavController, { optional: true });
  private readonly groups = inject(CoreGroupsProvider);
  private readonly helper = inject(AddonModDataHelperProvider);
  private readonly offline = inject(AddonModDataOfflineProvider);
  private readonly ratings = inject(CoreRatingOfflineProvider);

  readonly content = new CoreLoader<Content, Choice, Answer>({
    choices: { entryId: this.params.entryId, groupId: this.params.group ?? 0 },
    fetch: (load) => this.fetchEntryData(load),
    invalidate: async (siteId) => {
      const { data, entry } = this.content.value ?? {};
      await Promise.all(
        data
          ? [
              this.databases.invalidateDatabaseData(data.course, siteId),
              this.databases.invalidateFieldsData(data.id, siteId),
              this.databases.invalidateEntriesData(data.id, siteId),
              this.databases.invalidateEntryData(data.id, entry?.id ?? 0, siteId),
              this.groups.invalidateActivityGroupInfo(data.coursemodule, siteId),
            ]
          : [],
      );
    },
    addOwnWork: (answer, work) => this.addOwnWork(answer, work),
    onShown: ({ entry }) => this.leaveDeleted(entry?.id),
    errorMessage: 'addon.mod_data.errorloadingentry',
  });

  /** The entry that was shown last, and for which choice. */
  private last?: { id?: number; choices: Choice };

  get title(): string {
    return this.content.value?.data.name ?? this.module?.name ?? '';
  }

  ngOnInit(): void {
    void this.content.load();
  }

  async gotoEntry(entryId: number): Promise<void> {
    await this.content.choose({ entryId });
    const { entry, data } = this.content.value ?? {};
    if (entry?.id === entryId) {
      void this.announcer.moveFocusTo(() => this.element.querySelector<HTMLElement>('.addon-data-contents'));
      await this.course
        .viewModule(
          this.module ?? ({ id: data!.coursemodule } as CoreCourseModuleRecord),
          data!.course,
          this.content.siteId,
        )
        .catch(() => undefined);
    }
  }

  /** Begins with the first entry of the group. */
  async setGroup(groupId: number): Promise<void> {
    await this.content.choose({ entryId: 0, groupId });
  }

  ratingUpdated(): void {
    const { data, entry } = this.content.value!;
    void this.databases.invalidateEntryData(data.id, entry!.id, this.content.siteId);
  }

  /** An entry that the user has deleted leaves nothing to show. */
  private leaveDeleted(id?: number): void {
    const { choices } = this.content;
    if (!id && this.last?.id && this.last.choices === choices) {
      void this.nav?.remove(this);
    }
    this.last = { id, choices };
  }

  private async fetchEntryData({ siteId, preSets, unchosen, choices }: CoreLoad<Choice>): Promise<Answer> {
    // 0 stands for the first entry of the group.
    const { entryId, groupId } = choices;
    // One that has waited may have got there.
    const known = entryId < 0 ? ((await this.offline.getSentId(entryId, siteId)) ?? entryId) : entryId;
    let found = known > 0 ? await this.databases.getEntry(known, groupId, siteId, preSets) : undefined;
    const [courseId, cmId] = [found?.courseid ?? this.params.courseId!, found?.cmid ?? this.module!.id];
    const data = await this.databases.getDatabase(courseId, cmId, siteId, unchosen);
    const [fields, groupInfo] = await Promise.all([
      this.databases.getFields(data.id, siteId, unchosen),
      this.groups.getActivityGroupInfo(cmId, siteId, unchosen),
    ]);
    let first: number | undefined;
    if (!found) {
      first = (await this.databases.getEntries(data.id, groupId, NO_SEARCH, siteId, preSets)).entries[0]?.id;
      // Another one in the place of an entry that was taken back would be changed or deleted by mistake.
      found = !known && first ? await this.databases.getEntry(first, groupId, siteId, preSets) : undefined;
    }
    const selectedGroup = this.groups.validateGroupId(groupId, groupInfo);

    return { data, fields, groupInfo, selectedGroup, found, first };
  }

  private async addOwnWork(
    answer: Answer,
    { siteId, getItems, choices: { entryId, groupId } }: CoreOwnWorkAccess<Choice>,
  ): Promise<Content> {
    const { data, fields, found, first } = answer;
    const owner = { contextlevel: 'module', instanceid: data.coursemodule };
    const [items, ratings] = await Promise.all([
      getItems(this.offline, data.id),
      getItems(this.ratings, this.ratings.syncIdOf(owner)),
    ]);
    const entries = found ? [found.entry] : [];
    const joined = await this.helper.joinEntries(entries, items, fields, { groupId, siteId, addsNew: true });
    const id = entryId < 0 ? ((await this.offline.getSentId(entryId, siteId)) ?? entryId) : entryId;
    const place = id ? joined.findIndex((entry) => [id, entryId].includes(entry.id)) : Math.min(0, joined.length - 1);
    const entry = joined[place];
    // New ones stand before those of the site, as in the list.
    const isFound = !!found && entry?.id === found.entry.id;

    return {
      ...answer,
      entry,
      ratingInfo: isFound ? addTakenRatings(found.ratinginfo, ratings) : undefined,
      canApprove: isFound && found.canapprove,
      previousEntry: (isFound && found.previousid) || joined[place - 1]?.id,
      nextEntry: isFound ? found.nextid : (joined[place + 1]?.id ?? first),
    };
  }
}
