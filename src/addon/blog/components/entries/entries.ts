/*
 * Shows a list of blog entries, narrowed by whichever inputs are given. The inputs become one
 * filter, which the list loader uses both to fetch and to invalidate, so a refresh concerns what
 * is on the screen. Loading begins in ngOnInit, because the inputs aren't set any earlier.
 */
import { Component, Input, type OnInit, inject } from '@angular/core';
import { FormsModule } from '@angular/forms';
import { IonContent } from '@ionic/angular/ion-content';
import { IonItem } from '@ionic/angular/ion-item';
import { IonList } from '@ionic/angular/ion-list';
import { IonToggle } from '@ionic/angular/ion-toggle';

import { CoreComponentsModule } from '.@components/components.module';
import { CoreCommentsComponentsModule } from '.@core/comments/components/components.module';
import { CoreCommentsProvider } from '@core/comments/providers/comments';
import { CoreTagComponentsModule } from '.@core/tag/components/components.module';
import { CoreTagProvider } from '@core/tag/providers/tag';
import { CoreUserComponentsModule } from '.@core/user/components/components.module';
import { CoreDirectivesModule } from '.@directives/directives.module';
import { CorePipesModule } from '.@pipes/pipes.module';
import { CoreListLoader, type CoreListPart } from '@providers/loader/list-loader';
import { CoreSitesProvider } from '@providers/sites';

import { type AddonBlogEntryRecord, AddonBlogProvider } from '../../providers/blog';
import type { AddonBlogFilter } from '../../server';

/** Entries of blogs: of a user, a course, an activity or the whole site. */
@Component({
  selector: 'addon-blog-entries',
  imports: [
    CoreCommentsComponentsModule,
    CoreComponentsModule,
    CoreDirectivesModule,
    CorePipesModule,
    CoreTagComponentsModule,
    CoreUserComponentsModule,
    FormsModule,
    IonContent,
    IonItem,
    IonList,
    IonToggle,
  ],
  templateUrl: 'entries.html',
  styleUrl: 'entries.scss',
})
export class AddonBlogEntriesComponent implements OnInit {
  @Input() userId?: number;
  @Input() courseId?: number;
  @Input() cmId?: number;
  @Input() entryId?: number;
  @Input() groupId?: number;
  @Input() tagId?: number;

  readonly component = AddonBlogProvider.COMPONENT;
  readonly commentsEnabled = inject(CoreCommentsProvider).areCommentsEnabledInSite();
  readonly tagsEnabled = inject(CoreTagProvider).areTagsAvailableInSite();
  readonly currentUserId = inject(CoreSitesProvider).getCurrentSiteUserId();
  /** Where the texts belong. */
  contextLevel = 'system';
  contextInstanceId = 0;

  private readonly blog = inject(AddonBlogProvider);

  readonly list = new CoreListLoader<AddonBlogEntryRecord, CoreListPart<AddonBlogEntryRecord>, { onlyMine: boolean }>({
    // The site has many more entries than the user has written, so it is asked for these alone.
    choices: { onlyMine: false },
    // The filter is a getter and read anew at each call, so a changed toggle counts from the next
    // request on.
    fetch: ({ siteId, preSets, from, count }) => this.blog.getEntries(this.filter, from, count, siteId, preSets),
    invalidate: (siteId) => this.blog.invalidateEntries(this.filter, siteId),
    id: ({ id }) => id,
    pageSize: AddonBlogProvider.ENTRIES_PER_PAGE,
    errorMessage: 'addon.blog.errorloadentries',
  });

  get showMyEntriesToggle(): boolean {
    // With a user given, the toggle would replace that user by the current one; with a single
    // entry there is nothing to narrow.
    return !this.userId && !this.entryId;
  }

  private get filter(): AddonBlogFilter {
    const { userId, courseId, cmId, entryId, groupId, tagId } = this;
    const given = {
      userid: this.list.choices.onlyMine ? this.currentUserId : userId,
      courseid: courseId,
      cmid: cmId,
      entryid: entryId,
      groupid: groupId,
      tagid: tagId,
    };

    // Leaves out undefined, 0 and NaN alike and turns digits in a string into a number: {
    // courseid: '5', tagid: NaN } becomes { courseid: 5 }. With nothing left the filter is empty,
    // which means the whole site.
    return Object.fromEntries(Object.entries(given).flatMap(([name, id]) => (Number(id) ? [[name, Number(id)]] : [])));
  }

  ngOnInit(): void {
    const { userId, cmId, courseId } = this;
    // The order decides, as the first place with an id wins. With courseId 5 and userId 7 the
    // level is course and the instance 5; with none of the three it is system and 0.
    const places = { module: cmId, course: courseId, user: userId };
    const [level, id] = Object.entries(places).find(([, instance]) => instance) ?? ['system', 0];
    this.contextLevel = level;
    this.contextInstanceId = Number(id);
    void this.list.load();
  }
}
