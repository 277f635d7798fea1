import { Component, Input, type OnInit, inject } from '@angular/core';
import { FormsModule } from '@angular/forms';
import { IonContent } from '@ionic/angular/ion-content';
import { IonFab } from '@ionic/angular/ion-fab';
import { IonFabButton } from '@ionic/angular/ion-fab-button';
import { IonItem } from '@ionic/angular/ion-item';
import { IonList } from '@ionic/angular/ion-list';
import { IonSelect } from '@ionic/angular/ion-select';
import { IonSelectOption } from '@ionic/angular/ion-select-option';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreUserComponentsModule } from '.@core/user/components/components.module';
import { CoreUserProvider } from '@core/user/providers/user';
import type { CoreUserRecord } from '@core/user/server';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreLoader } from '@providers/loader/loader';
import { CoreNavigatorProvider } from '@providers/nav/navigator';
import { type CoreOfflineItem, CoreOfflineQueue } from '@providers/offline/queue';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreDomUtilsProvider } from '@providers/utils/dom';
import { CoreTextUtilsProvider } from '@providers/utils/text';

import { AddonNotesProvider } from '../../providers/notes';
import { AddonNotesOfflineProvider, type AddonNotesWork } from '../../providers/offline';
import { AddonNotesSyncProvider } from '../../providers/sync';
import type { AddonNotesNoteRecord, AddonNotesType } from '../../server';

interface Notes {
  notes: AddonNotesNoteRecord[];
  candelete: boolean;
  waiting: CoreOfflineItem<AddonNotesWork>[];
  /** The people whom new notes are about. */
  people: Map<number, CoreUserRecord>;
}

/** Notes about the people in a course, or about one of them. */
@Component({
  selector: 'addon-notes-list',
  imports: [
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    CoreUserComponentsModule,
    FormsModule,
    IonContent,
    IonFab,
    IonFabButton,
    IonItem,
    IonList,
    IonSelect,
    IonSelectOption,
  ],
  templateUrl: 'list.html',
})
export class AddonNotesListComponent implements OnInit {
  @Input() courseId!: number;
  @Input() userId?: number;

  type: AddonNotesType = 'course';
  showDelete = false;
  isSyncing = false;

  private readonly domUtils = inject(CoreDomUtilsProvider);
  private readonly navigator = inject(CoreNavigatorProvider);
  private readonly notes = inject(AddonNotesProvider);
  private readonly offline = inject(AddonNotesOfflineProvider);
  private readonly sync = inject(AddonNotesSyncProvider);
  protected readonly textUtils = inject(CoreTextUtilsProvider);
  private readonly translate = inject(CoreTranslateProvider);
  private readonly users = inject(CoreUserProvider);
  readonly currentUserId = inject(CoreSitesProvider).getCurrentSiteUserId();
  /** In the middle of a sentence, where German keeps its capitals. */
  protected readonly listName = this.translate.inSentence('addon.notes.notes');

  readonly content = new CoreLoader<Notes>({
    fetch: async ({ siteId, preSets }) => {
      const { type, userId } = this;
      const [answer, items] = await Promise.all([
        this.notes.getNotes(this.courseId, type, userId, siteId, preSets),
        this.offline.getItems(this.courseId, siteId),
      ]);
      const waiting = items.filter(({ work }) => work.publishstate === type && (!userId || work.userid === userId));
      const ids = [...new Set(waiting.map(({ work }) => work.userid)), ...(userId ? [userId] : [])];
      const people = await Promise.all(
        ids.map((id) => this.users.getProfile(id, this.courseId, true, siteId, preSets).catch(() => undefined)),
      );

      return {
        ...answer,
        waiting,
        people: new Map(ids.flatMap((id, place) => (people[place] ? [[id, people[place]]] : []))),
      };
    },
    invalidate: (siteId) => this.notes.invalidateNotes(this.courseId, siteId),
    isEmpty: ({ notes, waiting }) => !notes.length && !waiting.length,
    reloadOn: [CoreOfflineQueue.CHANGED],
    errorMessage: 'addon.notes.errorload',
  });

  get user(): CoreUserRecord | undefined {
    return this.content.value?.people.get(this.userId!);
  }

  /** New notes that the site doesn't have yet. */
  get pending(): CoreOfflineItem<AddonNotesWork>[] {
    return this.content.value?.waiting.filter(({ work }) => !work.noteid) ?? [];
  }

  get hasOffline(): boolean {
    return !!this.content.value?.waiting.length;
  }

  ngOnInit(): void {
    void this.content.load();
  }

  typeChanged(type: AddonNotesType): void {
    this.type = type;
    void this.content.restart();
  }

  toggleDelete(): void {
    this.showDelete = !this.showDelete;
  }

  protected deletionOf({ id }: AddonNotesNoteRecord): CoreOfflineItem<AddonNotesWork> | undefined {
    return this.content.value?.waiting.find(({ work }) => work.noteid === id);
  }

  /** Personal notes belong to their author. */
  protected mayDelete({ usermodified }: AddonNotesNoteRecord): boolean {
    return this.type !== 'personal' || usermodified === this.currentUserId;
  }

  /** @param done Closes the page's menu. */
  async synchronise(done?: () => void): Promise<void> {
    this.isSyncing = true;
    try {
      const { warnings } = await this.sync.sync(this.courseId, this.content.siteId);
      const message = this.textUtils.buildMessage(warnings);
      if (message) {
        this.domUtils.showErrorModal(message);
      }
    } catch (error) {
      this.domUtils.showErrorModalDefault(error, 'core.errorsync', true);
    }
    this.isSyncing = false;
    done?.();
  }

  /** @param item A waiting note, to change it. */
  async addNote(item?: CoreOfflineItem<AddonNotesWork>): Promise<void> {
    const { data } = await this.navigator.openModal('AddonNotesAddPage', {
      userId: item?.work.userid ?? this.userId!,
      courseId: this.courseId,
      type: this.type,
      text: item?.work.text,
      localId: item?.localId,
    });
    if (data?.sent && data.type !== this.type) {
      this.typeChanged(data.type);
    }
  }

  async deleteNote({ id, userid, content }: AddonNotesNoteRecord): Promise<void> {
    await this.confirmAnd(() =>
      this.offline.save(
        {
          courseid: this.courseId,
          userid,
          publishstate: this.type,
          text: this.textUtils.cleanTags(content),
          noteid: id,
        },
        {},
        this.content.siteId,
      ),
    );
  }

  async discard(item: CoreOfflineItem<AddonNotesWork>): Promise<void> {
    await this.confirmAnd(() => this.undoDeleteNote(item));
  }

  /** Takes back what waits. */
  async undoDeleteNote(item: CoreOfflineItem<AddonNotesWork>): Promise<void> {
    if (!(await this.offline.remove(item))) {
      this.domUtils.showErrorModal('core.offline.sentmeanwhile', true);
    }
  }

  private async confirmAnd(work: () => Promise<unknown>): Promise<void> {
    try {
      await this.domUtils.showConfirm(
        this.translate.instant('addon.notes.confirmdelete'),
        undefined,
        this.translate.instant('core.delete'),
      );
      await work();
    } catch (error) {
      // Nothing when the user has thought better of it.
      this.domUtils.showErrorModal(error);
    }
  }
}
