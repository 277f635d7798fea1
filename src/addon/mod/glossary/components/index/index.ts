import { Component, ViewChild, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonFab } from '@ionic/angular/ion-fab';
import { IonFabButton } from '@ionic/angular/ion-fab-button';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreSplitViewComponent } from '@components/split-view/split-view';
import { CoreCourseActivityIndexBaseComponent } from '@core/course/classes/activity-index';
import { CoreCourseComponentsModule } from '.@core/course/components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreFilterHelperProvider } from '@providers/filter/helper';
import { CoreListLoader, type CoreListPart } from '@providers/loader/list-loader';
import { CoreNavigatorProvider } from '@providers/nav/navigator';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTimeUtilsProvider } from '@providers/utils/time';

import { AddonModGlossaryProvider } from '../../providers/glossary';
import { type AddonModGlossaryOfflineEntryRecord, AddonModGlossaryOfflineProvider } from '../../providers/offline';
import { AddonModGlossarySyncProvider } from '../../providers/sync';
import type {
  AddonModGlossaryAnswer,
  AddonModGlossaryListedEntry,
  AddonModGlossaryMode,
  AddonModGlossaryRecord,
} from '../../server';
import type { AddonModGlossaryBrowseMode } from '../mode-picker/mode-picker';

interface Answer extends CoreListPart<AddonModGlossaryListedEntry> {
  answer: AddonModGlossaryAnswer;
}

interface Part extends Answer {
  unsent: AddonModGlossaryOfflineEntryRecord[];
}

interface Choice {
  mode: AddonModGlossaryMode;
  query: string;
}

const MODES: AddonModGlossaryMode[] = ['letter', 'category', 'newest', 'updated', 'author', 'search'];

/** The entries of a glossary, with the open one beside them. */
@Component({
  selector: 'addon-mod-glossary-index',
  imports: [
    CoreComponentsModule,
    CoreCourseComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    IonContent,
    IonFab,
    IonFabButton,
    IonItem,
    IonLabel,
    IonList,
  ],
  templateUrl: 'index.html',
})
export class AddonModGlossaryIndexComponent extends CoreCourseActivityIndexBaseComponent<AddonModGlossaryRecord> {
  @ViewChild(CoreSplitViewComponent) private splitView!: CoreSplitViewComponent;

  readonly component = AddonModGlossaryProvider.COMPONENT;
  override readonly syncPriority = 650;
  glossary?: AddonModGlossaryRecord;
  offlineEntries: AddonModGlossaryOfflineEntryRecord[] = [];
  canAdd = false;
  selectedEntry?: number;

  protected override readonly sync = inject(AddonModGlossarySyncProvider);
  protected override readonly hasRatedItems = true;
  private readonly filters = inject(CoreFilterHelperProvider);
  private readonly glossaries = inject(AddonModGlossaryProvider);
  private readonly navigator = inject(CoreNavigatorProvider);
  private readonly offline = inject(AddonModGlossaryOfflineProvider);
  private readonly user = inject(CoreSitesProvider).getCurrentSite()?.getInfo();
  private readonly timeUtils = inject(CoreTimeUtilsProvider);

  readonly content = new CoreListLoader<AddonModGlossaryListedEntry, Part, Choice, Answer>({
    choices: { mode: 'letter', query: '' },
    fetch: async ({ siteId, preSets, unchosen, from, count, choices: { mode, query } }) => {
      const { id: cmid, instance: id } = this.module;
      // Nothing has been looked for yet.
      const isIdle = mode === 'search' && !query;
      const [answer, { entries, total }] = await Promise.all([
        this.glossaries.getGlossary(cmid, siteId, unchosen),
        isIdle
          ? { entries: [], total: 0 }
          : this.glossaries.getEntries({ id, cmid }, mode, query, from, count, siteId, preSets),
      ]);

      return { items: entries, canLoadMore: from + entries.length < total, total, answer };
    },
    addOwnWork: async (part, { getItems, choices: { mode } }) => {
      const known = new Set(part.items.map(({ id }) => id));
      const all = await getItems(this.offline, this.module.instance);
      // The user may be changing one that the site has already.
      const items = all.filter(({ isTaken, answer }) => !isTaken || !known.has(answer.entryid));
      // Only the site knows their places, and whether a search finds them.
      const sent = mode === 'search' ? [] : items.filter(({ isTaken }) => isTaken);
      const listed = await Promise.all(sent.map((item) => this.toListed(item, part.answer, mode)));

      return {
        ...part,
        items: listed.reduce((entries, entry) => this.addBelowHeading(entries, entry), part.items),
        unsent: items.filter(({ isTaken }) => !isTaken),
      };
    },
    invalidate: (siteId) => this.glossaries.invalidateGlossary(this.module.id, siteId),
    onShown: ({ answer, unsent }) => {
      this.glossary = answer.glossary;
      this.canAdd = answer.canaddentry;
      this.offlineEntries = unsent;
      this.dataRetrieved.emit(answer.glossary);
    },
    // In more than one category an entry stands more than once.
    id: ({ id, heading }) => `${id} ${heading ?? ''}`,
    pageSize: AddonModGlossaryProvider.ENTRIES_PER_PAGE,
    errorMessage: 'core.course.erroropenmodule',
  });

  get viewMode(): AddonModGlossaryMode {
    return this.content.choices.mode;
  }

  get entries(): AddonModGlossaryListedEntry[] {
    return this.content.items;
  }

  async openModePicker(event: Event): Promise<void> {
    const modes = MODES.map((key): AddonModGlossaryBrowseMode => ({ key, langkey: `addon.mod_glossary.by${key}` }));
    const { data } = await this.navigator.openPopover(
      'AddonModGlossaryModePickerPopoverComponent',
      { modes, selectedMode: this.viewMode },
      event,
    );
    if (data && data !== this.viewMode) {
      await this.content.choose({ mode: data as AddonModGlossaryMode, query: '' });
    }
  }

  search(query: string): void {
    void this.content.choose({ query });
  }

  async openEntry(entryId: number): Promise<void> {
    // The user may stay with what is being written in another one.
    if (await this.splitView.push('AddonModGlossaryEntryPage', { entryId, courseId: this.courseId })) {
      this.selectedEntry = entryId;
    }
  }

  /** Over the whole screen, so that the open entry stays. */
  openNewEntry(entry?: AddonModGlossaryOfflineEntryRecord): void {
    const { courseId, module, glossary } = this;
    void this.navCtrl?.push('AddonModGlossaryEditPage', { courseId, module, glossary: glossary!, entry });
  }

  showDivider(entry: AddonModGlossaryListedEntry, previous?: AddonModGlossaryListedEntry): boolean {
    const divider = this.getDivider(entry);

    return !!divider && (!previous || divider !== this.getDivider(previous));
  }

  getDivider({ heading, timecreated, timemodified }: AddonModGlossaryListedEntry): string {
    switch (this.viewMode) {
      case 'category':
        return heading || this.translate.instant('addon.mod_glossary.nocategory');
      case 'newest':
        return this.timeUtils.formatDate(timecreated * 1000, 'strftimedate');
      case 'updated':
        return this.timeUtils.formatDate(timemodified * 1000, 'strftimedate');
      default:
        return heading ?? '';
    }
  }

  private async toListed(
    { work, answer, time }: AddonModGlossaryOfflineEntryRecord,
    { categories }: AddonModGlossaryAnswer,
    mode: AddonModGlossaryMode,
  ): Promise<AddonModGlossaryListedEntry> {
    const { userid = 0, fullname: userfullname = '' } = this.user ?? {};
    const category = categories.find(({ id }) => id === work.categories[0])?.name;
    const concept = this.textUtils.escapeHTML(work.concept);
    const [{ letter }] = await this.filters.sortByText([concept], (text) => text, 'module', this.module.id);
    const headings: Partial<Record<AddonModGlossaryMode, string>> = { letter, category, author: userfullname };

    return {
      id: answer.entryid,
      concept,
      userid,
      userfullname,
      timecreated: time / 1000,
      timemodified: time / 1000,
      heading: headings[mode],
    };
  }

  /** It stands there first until the site has said where it belongs among the others. */
  private addBelowHeading(
    entries: AddonModGlossaryListedEntry[],
    entry: AddonModGlossaryListedEntry,
  ): AddonModGlossaryListedEntry[] {
    const { compare } = new Intl.Collator(this.translate.language, { sensitivity: 'base' });
    const { heading = '' } = entry;
    const first = entries.find((other) => !compare(other.heading ?? '', heading));
    // Those without a category are the last.
    const next = first ?? entries.find((other) => heading && (!other.heading || compare(other.heading, heading) > 0));
    const index = next ? entries.indexOf(next) : entries.length;

    return [...entries.slice(0, index), { ...entry, heading: (first ?? entry).heading }, ...entries.slice(index)];
  }

  protected readonly rowOf = ({ id, heading }: AddonModGlossaryListedEntry): string => `${id} ${heading ?? ''}`;
}
