import { Component, inject } from '@angular/core';
import { IonFab } from '@ionic/angular/ion-fab';
import { IonFabButton } from '@ionic/angular/ion-fab-button';
import { IonList } from '@ionic/angular/ion-list';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreCourseActivityIndexBaseComponent } from '@core/course/classes/activity-index';
import { CoreCourseComponentsModule } from '.@core/course/components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { type CoreGroupInfoRecord, CoreGroupsProvider } from '@providers/groups';
import { CoreLoader } from '@providers/loader/loader';
import { CoreNavigatorProvider } from '@providers/nav/navigator';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

import { AddonModDataProvider, type AddonModDataSearchState, NO_SEARCH } from '../../providers/data';
import { AddonModDataHelperProvider, type AddonModDataShownEntry } from '../../providers/helper';
import { AddonModDataOfflineProvider } from '../../providers/offline';
import { AddonModDataSyncProvider } from '../../providers/sync';
import type {
  AddonModDataAccessInfoRecord,
  AddonModDataDatabaseRecord,
  AddonModDataEntryRecord,
  AddonModDataFieldRecord,
} from '../../server';
import { AddonModDataTemplateComponent } from '../template/template';

interface Answer {
  database: AddonModDataDatabaseRecord;
  fields: AddonModDataFieldRecord[];
  groupInfo: CoreGroupInfoRecord;
  selectedGroup: number;
  access: AddonModDataAccessInfoRecord;
  entries: AddonModDataEntryRecord[];
  total: number;
  all: number;
}

interface Content extends Answer {
  entries: AddonModDataShownEntry[];
}

interface Choice {
  groupId: number;
  search: AddonModDataSearchState;
}

/** The entries of a database, page by page. */
@Component({
  selector: 'addon-mod-data-index',
  imports: [
    AddonModDataTemplateComponent,
    CoreComponentsModule,
    CoreCourseComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    IonFab,
    IonFabButton,
    IonList,
  ],
  templateUrl: 'index.html',
  styleUrl: 'index.scss',
})
export class AddonModDataIndexComponent extends CoreCourseActivityIndexBaseComponent<AddonModDataDatabaseRecord> {
  readonly component = AddonModDataProvider.COMPONENT;
  override readonly downloadPriority = 300;
  override readonly removeFilesPriority = 200;
  /** What there is to look for: it stays while other entries come. */
  searched?: Pick<Content, 'database' | 'fields'>;
  /** Of the opening in the future, and of the closing that has passed. */
  timeAvailableFromReadable = '';
  timeAvailableToReadable = '';

  protected override readonly sync = inject(AddonModDataSyncProvider);
  protected override readonly hasRatedItems = true;
  private readonly databases = inject(AddonModDataProvider);
  private readonly groups = inject(CoreGroupsProvider);
  private readonly helper = inject(AddonModDataHelperProvider);
  private readonly navigator = inject(CoreNavigatorProvider);
  private readonly offline = inject(AddonModDataOfflineProvider);
  private readonly timeUtils = inject(CoreTimeUtilsProvider);

  readonly content = new CoreLoader<Content, Choice, Answer>({
    choices: { groupId: 0, search: NO_SEARCH },
    fetch: async ({ siteId, preSets, unchosen, choices: { groupId, search } }) => {
      const dataId = this.module.instance;
      const [database, fields, groupInfo] = await Promise.all([
        this.databases.getDatabase(this.courseId, this.module.id, siteId, unchosen),
        this.databases.getFields(dataId, siteId, unchosen),
        this.groups.getActivityGroupInfo(this.module.id, siteId, unchosen),
      ]);
      const selectedGroup = this.groups.validateGroupId(groupId, groupInfo);
      const answer = await this.databases.getEntries(dataId, selectedGroup, search, siteId, preSets);

      return { ...answer, database, fields, groupInfo, selectedGroup };
    },
    addOwnWork: async (answer, { siteId, getItems, choices: { search } }) => {
      const { entries, fields, selectedGroup: groupId } = answer;
      const items = await getItems(this.offline, this.module.instance);
      // Nobody on the device knows whether a new one would be found.
      const addsNew = !search.searching && !search.page;

      return {
        ...answer,
        entries: await this.helper.joinEntries(entries, items, fields, { groupId, siteId, addsNew }),
      };
    },
    invalidate: (siteId) =>
      Promise.all([
        this.databases.invalidateDatabaseData(this.courseId, siteId),
        this.databases.invalidateFieldsData(this.module.instance, siteId),
        this.databases.invalidateEntriesData(this.module.instance, siteId),
        this.groups.invalidateActivityGroupInfo(this.module.id, siteId),
      ]),
    onShown: ({ database, fields }) => {
      this.searched = { database, fields };
      const { timeavailablefrom, timeavailableto } = database;
      const now = this.timeUtils.timestamp();
      const format = (time: number, isMeant: boolean): string =>
        time && isMeant ? this.timeUtils.formatDate(time * 1000) : '';
      this.timeAvailableFromReadable = format(timeavailablefrom, timeavailablefrom > now);
      this.timeAvailableToReadable = format(timeavailableto, timeavailableto <= now);
      this.dataRetrieved.emit(database);
    },
    changesAt: ({ database: { timeavailablefrom, timeavailableto } }) => [timeavailablefrom, timeavailableto],
    errorMessage: 'core.course.erroropenmodule',
  });

  get search(): AddonModDataSearchState {
    return this.content.choices.search;
  }

  get isEmpty(): boolean {
    return !this.content.value?.entries.length;
  }

  get hasNextPage(): boolean {
    return (this.search.page + 1) * AddonModDataProvider.ENTRIES_PER_PAGE < (this.content.value?.total ?? 0);
  }

  get firstEntry(): number | undefined {
    return this.content.value?.entries[0]?.id;
  }

  get canAdd(): boolean {
    const { value } = this.content;

    return !!value?.access.canaddentry && !this.helper.hasClosedSince(value, value.database);
  }

  get foundRecordsData(): { num: number; max: number } {
    return { num: this.content.value?.total ?? 0, max: this.content.value?.all ?? 0 };
  }

  async showSearch(_event?: Event): Promise<void> {
    const { database, fields } = this.searched!;
    const { data } = await this.navigator.openModal('AddonModDataSearchPage', {
      search: this.search,
      data: database,
      fields,
    });
    if (data) {
      await this.content.choose({ search: { ...(data as AddonModDataSearchState), page: 0 } });
    }
  }

  searchReset(): void {
    const { sortBy, sortDirection } = this.search;
    void this.content.choose({ search: { ...NO_SEARCH, sortBy, sortDirection } });
  }

  searchEntries(page: number): void {
    void this.content.choose({ search: { ...this.search, page } });
  }

  setGroup(groupId: number): void {
    void this.content.choose({ groupId, search: { ...this.search, page: 0 } });
  }

  gotoAddEntries(_event?: Event): void {
    const { module, courseId } = this;
    void this.navCtrl?.push('AddonModDataEditPage', { module, courseId, group: this.content.value?.selectedGroup });
  }

  gotoEntry(entryId: number): void {
    const { module, courseId } = this;
    const group = this.content.value?.selectedGroup;
    void this.navCtrl?.push('AddonModDataEntryPage', { module, courseId, entryId, group });
  }
}
