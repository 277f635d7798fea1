import { Component, Input, type OnInit, ViewChild, inject } from '@angular/core';
import { IonContent } from '@ionic/angular/ion-content';
import { IonItem } from '@ionic/angular/ion-item';
import { IonLabel } from '@ionic/angular/ion-label';
import { IonList } from '@ionic/angular/ion-list';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreSplitViewComponent } from '@components/split-view/split-view';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreListLoader, type CoreListPart } from '@providers/loader/list-loader';
import { CoreSitesProvider } from '@providers/sites';
import { CoreTextUtilsProvider } from '@providers/utils/text';

import { CoreUserProvider } from '../../providers/user';
import type { CoreUserParticipantRecord } from '../../server';
import { CoreUserAvatarComponent } from '../user-avatar/user-avatar';

/** The people in a course, and a search among them. */
@Component({
  selector: 'core-user-participants',
  imports: [
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    CoreUserAvatarComponent,
    IonContent,
    IonItem,
    IonLabel,
    IonList,
  ],
  templateUrl: 'participants.html',
})
export class CoreUserParticipantsComponent implements OnInit {
  @Input() courseId!: number;

  @ViewChild(CoreSplitViewComponent) private splitView!: CoreSplitViewComponent;

  private readonly users = inject(CoreUserProvider);
  private readonly textUtils = inject(CoreTextUtilsProvider);

  readonly participants = new CoreListLoader<
    CoreUserParticipantRecord,
    CoreListPart<CoreUserParticipantRecord>,
    { query: string }
  >({
    // Without a query the list shows everybody.
    choices: { query: '' },
    fetch: ({ siteId, preSets, from, count, choices }) =>
      this.users.getParticipants(this.courseId, from, count, choices.query, siteId, preSets),
    invalidate: (siteId) => this.users.invalidateParticipants(this.courseId, siteId),
    id: ({ id }) => id,
    pageSize: CoreUserProvider.PARTICIPANTS_PER_PAGE,
    errorMessage: 'core.user.errorloadparticipants',
  });

  readonly canSearch = this.users.canSearchParticipantsInSite(inject(CoreSitesProvider).getCurrentSite()!);
  showSearchBox = false;
  /** The participant who was opened last. */
  participantId?: number;

  get searchQuery(): string {
    return this.participants.choices.query;
  }

  get displaySearchResults(): boolean {
    return !!this.searchQuery;
  }

  ngOnInit(): void {
    void this.participants.load();
  }

  toggleSearchBox(): void {
    this.showSearchBox = !this.showSearchBox;
    if (!this.showSearchBox) {
      this.clearSearch();
    }
  }

  search(query: string): void {
    void this.participants.choose({ query });
  }

  clearSearch(): void {
    if (this.displaySearchResults) {
      this.search('');
    }
  }

  async gotoParticipant(userId: number): Promise<void> {
    // The user may stay with what is being written in another entry.
    if (await this.splitView.push('CoreUserProfilePage', { userId, courseId: this.courseId })) {
      this.participantId = userId;
    }
  }

  /** In seconds. Somebody who has never been in the course has no time, whatever else they did on the site. */
  protected getLastAccess({ lastaccess, lastcourseaccess }: CoreUserParticipantRecord): number {
    return lastcourseaccess ?? lastaccess ?? 0;
  }

  /** A name is no markup, but what marks the words that were searched for takes it for some. */
  protected getNameAsMarkup({ fullname }: CoreUserParticipantRecord): string {
    return this.textUtils.escapeHTML(fullname);
  }
}
