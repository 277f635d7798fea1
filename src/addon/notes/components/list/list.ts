import { Component, Input, type OnInit, inject } from '@angular/core';
import { FormsModule } from '@angular/forms';
import { IonContent } from '@ionic/angular/ion-content';
import { IonFab } from '@ionic/angular/ion-fab';
import { IonFabButton } from '@ionic/angular/ion-fab-button';

import type { ServerFunctions } from '@classes/server';
import { CoreComponentsModule } from '.@components/components.module';
import { CoreOfflineButtonsComponent } from '@components/offline-menu/offline-buttons';
import { CoreOfflineMenuComponent } from '@components/offline-menu/offline-menu';
import { CoreUserComponentsModule } from '.@core/user/components/components.module';
import { CoreUserProvider } from '@core/user/providers/user';
import type { CoreUserRecord } from '@core/user/server';
import { CoreFilterProvider } from '@providers/filter/filter';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreLoader } from '@providers/loader/loader';
import { CoreNavigatorProvider } from '@providers/nav/navigator';
import { CoreOfflineList } from '@providers/offline/offline-list';
import type { CoreOfflineItem } from '@providers/offline/queue';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTranslateProvider } from '@providers/translate';
import { CoreTextUtilsProvider } from '@providers/utils/text';

import { AddonNotesProvider } from '../../providers/notes';
import { type AddonNotesAnswer, AddonNotesOfflineProvider, type AddonNotesWork } from '../../providers/offline';
import { AddonNotesSyncProvider } from '../../providers/sync';
import type { AddonNotesNoteRecord, AddonNotesType } from '../../server';

type Notes = ServerFunctions['core_notes_get_notes']['answer'];

/** Notes about the people in a course, or about one of them. */
@Component({
  selector: 'addon-notes-list',
  imports: [
    CoreComponentsModule,
    CoreDirectivesModule,
    CoreOfflineButtonsComponent,
    CoreOfflineMenuComponent,
    CorePipesModule,
    CoreUserComponentsModule,
    FormsModule,
    IonContent,
    IonFab,
    IonFabButton,
  ],
  templateUrl: 'list.html',
  styleUrl: 'list.scss',
})
export class AddonNotesListComponent implements OnInit {
  @Input() courseId!: number;
  @Input() userId?: number;

  private readonly filters = inject(CoreFilterProvider);
  private readonly navigator = inject(CoreNavigatorProvider);
  private readonly notes = inject(AddonNotesProvider);
  protected readonly textUtils = inject(CoreTextUtilsProvider);
  private readonly users = inject(CoreUserProvider);
  readonly currentUserId = inject(CoreSitesProvider).getCurrentSiteUserId();
  /** In the middle of a sentence, where German keeps its capitals. */
  protected readonly listName = inject(CoreTranslateProvider).inSentence('addon.notes.notes');

  readonly content = new CoreLoader<Notes, { type: AddonNotesType }>({
    choices: { type: 'course' },
    fetch: ({ siteId, preSets, choices }) =>
      this.notes.getNotes(this.courseId, choices.type, this.userId, siteId, preSets),
    invalidate: (siteId) => this.notes.invalidateNotes(this.courseId, siteId),
    isEmpty: ({ notes }) => !notes.length,
    errorMessage: 'addon.notes.errorload',
  });
  /** What the site doesn't have yet. */
  readonly unsent = new CoreOfflineList<AddonNotesWork>({
    offline: inject(AddonNotesOfflineProvider),
    sync: inject(AddonNotesSyncProvider),
    getSyncId: () => this.courseId,
    getDeletedId: ({ noteid }) => noteid,
    isShown: ({ publishstate, userid }) => publishstate === this.type && (!this.userId || userid === this.userId),
    onLoaded: (items) => items.forEach(({ work }) => void this.loadPerson(work.userid)),
    loader: this.content,
    getEntries: () => this.content.value?.notes ?? [],
    getEntry: ({ note }: AddonNotesAnswer) => note,
    question: 'addon.notes.confirmdelete',
  });
  /** Those whom unsent notes are about, and the one whom all notes are about. */
  protected readonly people = new Map<number, CoreUserRecord>();

  get type(): AddonNotesType {
    return this.content.choices.type;
  }

  get user(): CoreUserRecord | undefined {
    return this.people.get(this.userId!);
  }

  ngOnInit(): void {
    void this.unsent.load();
    void this.content.load();
    if (this.userId) {
      void this.loadPerson(this.userId);
    }
  }

  typeChanged(type: AddonNotesType): void {
    void this.content.choose({ type });
  }

  /** Personal notes belong to their author. */
  protected mayDelete({ usermodified }: AddonNotesNoteRecord): boolean {
    return this.type !== 'personal' || usermodified === this.currentUserId;
  }

  /** @param item A waiting note, to change it. */
  async addNote(item?: CoreOfflineItem<AddonNotesWork>): Promise<void> {
    const { data } = await this.navigator.openModal('AddonNotesAddPage', {
      userId: item?.work.userid ?? this.userId!,
      courseId: this.courseId,
      type: this.type,
      localId: item?.localId,
    });
    if (data?.sent && data.type !== this.type) {
      this.typeChanged(data.type);
    }
  }

  async deleteNote({ id, userid, content }: AddonNotesNoteRecord): Promise<void> {
    const { courseId: courseid, type: publishstate } = this;
    await this.unsent.delete({
      courseid,
      userid,
      publishstate,
      text: this.filters.plain(content, false),
      noteid: id,
    });
  }

  private async loadPerson(id: number): Promise<void> {
    const user = await this.users
      .getProfile(id, this.courseId, true, this.content.siteId)
      // Their notes can be read without it.
      .catch(() => undefined);
    if (user) {
      this.people.set(id, user);
    }
  }
}
